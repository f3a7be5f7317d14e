// Documents as C# programs use them: from streams and files, with passwords, followed and stopped.
using System;
using System.Collections.Generic;
using System.IO;
using System.IO.Compression;
using System.Linq;
using System.Threading;
using Kestrion.Vxkl;
using Path = System.IO.Path;
using static Check;

class Monitor : ProgressMonitor {
  public readonly List<int> Values = new List<int>();
  public int Ended;
  public override void SetCurrentValue(int value) { Values.Add(value); }
  public override void EndOperation() { Ended++; }
}

class Cancel : CancelProc {
  public Func<bool> Do = () => false;
  public int Calls;
  public override bool Call() {
    Calls++;
    return Do();
  }
}

// Fails while it is written, once.
class FailingStream : MemoryStream {
  public long FailAt = long.MaxValue;
  public override void Write(byte[] buffer, int offset, int count) {
    if (Position + count > FailAt) {
      FailAt = long.MaxValue;
      throw new IOException("unplugged");
    }
    base.Write(buffer, offset, count);
  }
}

static class Saving {
  const SaveFlags FullAndClose = SaveFlags.Full | SaveFlags.CloseAfterSave;

  static string folder;

  // The page sizes, which tell the pages apart.
  static string Describe(Document document) {
    return string.Join(" ", Enumerable.Range(0, document.NumPages).Select(i => document.GetPage(i).MediaBox));
  }

  static void AddPages(Document document, int count) {
    for (int i = 0; i < count; i++) document.CreatePage(PagePosition.Last, new Rect(0, 0, 100 + i, 200));
  }

  static MemoryStream MakeStream(int pages) {
    var stream = new MemoryStream();
    using (var document = new Document()) {
      AddPages(document, pages);
      document.Save(SaveFlags.Full, stream);
    }
    return stream;
  }

  static void FilesPassThroughStreams(IEnumerable<string> files) {
    int opened = 0;
    foreach (var file in files) {
      var source = new MemoryStream(File.ReadAllBytes(file));
      Document document = null;
      if (ErrorOf(() => document = new Document(source)) != "none") continue;
      opened++;
      var name = Path.GetFileName(file);
      var pages = Describe(document);
      var target = new MemoryStream();
      target.Write(new byte[source.Length * 2], 0, (int)source.Length * 2);  // longer than what comes
      Equal(name + " none", name + " " + ErrorOf(() => document.Save(FullAndClose, target)));
      Equal(name + " none", name + " " + ErrorOf(() => {
              using (var copy = new Document(target)) Equal(name + pages, name + Describe(copy));
            }));
    }
    Equal(true, opened > 0);
  }

  static void ADocumentIsSavedToItsOwnStream() {
    var stream = MakeStream(3);
    using (var document = new Document(stream)) {
      document.DeletePages(0, 0);
      document.Save(SaveFlags.Full, stream);
      document.DeletePages(0, 0);
      GC.Collect();
      Equal("[ LLx=0, LLy=0, URx=102, URy=200 ]", Describe(document));
      Equal(null, document.FileName);
      Equal("LibraryException: Document does not have a saved filename",
            ErrorOf(() => document.Save(SaveFlags.Full)));
      Equal("ArgumentNullException", ErrorOf(() => document.Save(SaveFlags.Full, (Stream)null)).Split(':')[0]);
    }
    using (var document = new Document(stream)) Equal(2, document.NumPages);

    // A call that never came to read it leaves no mark on it.
    Equal("ArgumentNullException", ErrorOf(() => new Document(stream, null)).Split(':')[0]);
    stream.Position = 5;
    using (var document = new Document(MakeStream(1))) document.Save(SaveFlags.Full, stream);
    Equal('%', (char)stream.ToArray()[5]);
    stream = MakeStream(2);

    // Another document may have lost its stream by then, but does not take itself for an empty one.
    var closed = new MemoryStream(stream.ToArray());
    using (var other = new Document(closed))
    using (var document = new Document(stream)) {
      closed.Dispose();
      document.Save(SaveFlags.Full, stream);
      Equal(true, ErrorOf(() => other.Save(SaveFlags.Full, new MemoryStream())).Contains("no longer the one"));
    }

    // Nor does one mix its pages with those of a file that its stream gets later.
    using (var document = new Document(stream)) {
      var page = document.Pages[0];
      var next = MakeStream(7).ToArray();
      stream.SetLength(0);
      stream.Write(next, 0, next.Length);
      Equal(true, ErrorOf(() => page.Content.ToString()).Contains("no longer the one"));
      Equal(true, ErrorOf(() => new Document().InsertPages(PagePosition.Last, document, 0, 1, InsertFlags.None))
                      .Contains("no longer the one"));
    }
  }

  static void StreamsNeedNotGoBack() {
    var compressed = new MemoryStream();
    using (var document = new Document(MakeStream(300)))
    using (var stream = new GZipStream(compressed, CompressionMode.Compress, true)) {
      document.Save(SaveFlags.Full, stream);
    }
    compressed.Position = 0;
    var bytes = new MemoryStream();
    new GZipStream(compressed, CompressionMode.Decompress).CopyTo(bytes);
    using (var document = new Document(bytes)) Equal(300, document.NumPages);
    compressed.Position = 0;
    using (var document = new Document(new GZipStream(compressed, CompressionMode.Decompress))) Equal(300, document.NumPages);
  }

  static void PasswordsOpenStreams() {
    foreach (var type in new[] { EncryptionType.Aes256R5, EncryptionType.Aes256R6 }) {
      var stream = new MemoryStream();
      using (var document = new Document(MakeStream(1))) {
        document.Secure(Permissions.Print, "Владелец", "開けゴマ", type);
        document.Save(SaveFlags.Full, stream);
      }
      Equal("PasswordException", ErrorOf(() => new Document(stream)).Split(':')[0]);
      Equal("PasswordException: Invalid password. Document open request denied!",
            ErrorOf(() => new Document(stream, "владелец", PermOperation.Open, true)));
      Equal("PasswordException: Invalid password. Document open request denied!",
            ErrorOf(() => new Document(stream, "開けゴマ", PermOperation.Modify, true)));
      Equal("ArgumentNullException", ErrorOf(() => new Document(stream, null)).Split(':')[0].Split('\n')[0]);
      using (var document = new Document(stream, "開けゴマ", PermOperation.Print, true)) {
        Equal(false, document.PermRequest(PermOperation.ChangeSecurity));
        Equal(true, document.PermRequest("Владелец", PermOperation.ChangeSecurity));
        Equal(Permissions.Open | Permissions.Print | Permissions.Reserved, document.PermissionFlags);
      }
    }
  }

  static void FailuresNameTheSystemsReason() {
    try {
      using (var document = new Document()) document.Save(SaveFlags.Full, Path.Combine(folder, "none", "file.pdf"));
      Equal("an error", "none");
    } catch (LibraryException error) {
      Equal(EngineError.WriteFailed, error.Code);
      Equal(true, error.Message.EndsWith("(No such file or directory)"));
    }
  }

  static void DatesAreKeptOnRequest() {
    var path = Path.Combine(folder, "dates.pdf");
    using (var document = new Document()) {
      document.SetInfo("ModDate", "D:2001");
      document.Save(SaveFlags.Full | SaveFlags.KeepDates, path);
      using (var copy = new Document(path)) Equal("D:2001", copy.GetInfo("ModDate"));
      document.Save(SaveFlags.Full, path);
      using (var copy = new Document(path)) Equal(false, copy.GetInfo("ModDate") == "D:2001");
    }
    File.Delete(path);
  }

  // Whichever way a save ends early, nothing has changed, and the document can be saved afterwards.
  static void StoppedSavesChangeNothing() {
    var path = Path.Combine(folder, "stopped.pdf");
    using (var document = new Document()) {
      AddPages(document, 500);
      for (int i = 0; i < 5; i++) document.InsertPages(PagePosition.Last, document, 0, PagePosition.All, 0);
      document.Save(SaveFlags.Full, path);
      document.DeletePages(0, 0);
      var before = File.ReadAllBytes(path);
      var monitor = new Monitor();
      var cancel = new Cancel();
      document.Save(SaveFlags.Full | SaveFlags.Copy, Path.Combine(folder, "whole.pdf"), monitor, cancel);
      Equal(true, monitor.Values.SequenceEqual(monitor.Values.OrderBy(value => value)));
      Equal(true, cancel.Calls > 5);
      Equal(1, monitor.Ended);
      File.Delete(Path.Combine(folder, "whole.pdf"));

      int calls = cancel.Calls;
      var stream = new MemoryStream(before.ToArray());
      for (int call = 0; call < calls; call++) {
        foreach (var throws in new[] { false, true }) {
          int left = call;
          cancel.Do = () => {
            if (left-- > 0) return false;
            if (throws) throw new InvalidOperationException("enough");
            return true;
          };
          var expected = throws ? "InvalidOperationException: enough" : "LibraryException";
          Func<System.Action, string> stopped = save => throws ? ErrorOf(save) : ErrorOf(save).Split(':')[0];
          Equal(expected, stopped(() => document.Save(SaveFlags.Full, null, cancel)));
          Equal(expected, stopped(() => document.Save(SaveFlags.Full, stream, null, cancel)));
          Equal(true, File.ReadAllBytes(path).SequenceEqual(before));
          Equal(true, stream.ToArray().SequenceEqual(before));
          Equal(1, Directory.GetFileSystemEntries(folder).Length);
        }
      }
      document.Save(SaveFlags.None);
    }
    using (var document = new Document(path)) Equal(15999, document.NumPages);
    File.Delete(path);
  }

  // One that a procedure of the caller closes or disposes of is saved all the same, also when it moves from a stream to a file.
  static void ADocumentMayCloseDuringItsSave() {
    var path = Path.Combine(folder, "closed.pdf");
    foreach (bool disposes in new[] { false, true }) {
      var cancel = new Cancel();
      var monitor = new Monitor();
      using (var document = new Document(MakeStream(3))) {
        cancel.Do = () => {
          if (cancel.Calls == 1 && !disposes) document.Close();
          foreach (var used in new IDisposable[] { document, cancel, monitor }) if (disposes) used.Dispose();
          return false;
        };
        document.Save(SaveFlags.Full, path, monitor, cancel);
        Equal(disposes ? "ObjectDisposedException" : "LibraryException", ErrorOf(() => Describe(document)).Split(':')[0]);
      }
      using (var document = new Document(path)) Equal(3, document.NumPages);
      File.Delete(path);
    }
  }

  static void AStreamThatFailsGetsItsOldContentBack() {
    foreach (bool isItsOwn in new[] { true, false }) {
      var stream = new FailingStream();
      using (var document = new Document()) {
        AddPages(document, 200);
        document.Title = new string('a', 1000000);  // several pieces to write
        document.Save(SaveFlags.Full, stream);
      }
      var before = stream.ToArray();
      using (var document = new Document(isItsOwn ? stream : new MemoryStream(before))) {
        document.DeletePages(0, 99);
        stream.Position = 0;
        foreach (int share in new[] { 8, 2 }) {
          stream.FailAt = before.Length / share;
          Equal("IOException: unplugged", ErrorOf(() => document.Save(SaveFlags.Full, stream)));
          Equal(true, stream.ToArray().SequenceEqual(before));
          Equal(100, document.NumPages);
        }
        document.Save(SaveFlags.Full, stream);
      }
      using (var document = new Document(stream)) Equal(100, document.NumPages);
    }
  }

  // Streams of the very file that the document reads from the disk; the second one cannot be read.
  static void AFileIsSavedThroughAStream() {
    var path = Path.Combine(folder, "own.pdf");
    File.WriteAllBytes(path, MakeStream(50).ToArray());
    using (var document = new Document(path)) {
      foreach (var access in new[] { FileAccess.ReadWrite, FileAccess.Write }) {
        document.DeletePages(0, 9);
        using (var stream = new FileStream(path, FileMode.Open, access, FileShare.ReadWrite)) {
          document.Save(SaveFlags.Full, stream);
        }
        using (var saved = new Document(path)) Equal(Describe(document), Describe(saved));
      }
      Equal(30, document.NumPages);
    }
    File.Delete(path);
  }

  static void ThreadsHaveDocumentsOfTheirOwn() {
    var bytes = MakeStream(50).ToArray();
    int finished = 0;
    var threads = Enumerable.Range(0, 8).Select(number => new Thread(() => {
      using (new Library()) {
        for (int round = 0; round < 5; round++) {
          var stream = new MemoryStream();
          using (var document = new Document(new MemoryStream(bytes))) {
            document.DeletePages(0, number);
            foreach (var i in Enumerable.Range(0, document.NumPages)) document.GetPage(i).Rotation = 90;
            document.Save(SaveFlags.Full, stream);
          }
          using (var document = new Document(stream)) {
            if (document.NumPages == 49 - number && document.GetPage(0).Rotation == 90) Interlocked.Increment(ref finished);
          }
        }
      }
    })).ToList();
    threads.ForEach(thread => thread.Start());
    threads.ForEach(thread => thread.Join());
    Equal(40, finished);
  }

  public static void Test(IEnumerable<string> files) {
    folder = Path.Combine(Path.GetTempPath(), "documents." + Guid.NewGuid());
    Directory.CreateDirectory(folder);
    FilesPassThroughStreams(files);
    ADocumentIsSavedToItsOwnStream();
    StreamsNeedNotGoBack();
    PasswordsOpenStreams();
    FailuresNameTheSystemsReason();
    DatesAreKeptOnRequest();
    StoppedSavesChangeNothing();
    ADocumentMayCloseDuringItsSave();
    AStreamThatFailsGetsItsOldContentBack();
    AFileIsSavedThroughAStream();
    ThreadsHaveDocumentsOfTheirOwn();
    Directory.Delete(folder, true);
  }
}
