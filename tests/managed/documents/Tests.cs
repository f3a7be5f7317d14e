// The library as programs use it, on whole documents:
//   documents.exe CORPUS FILE [FILE …]    where the files of other programs lie, and a file of many pages
using System;
using System.Collections.Generic;
using System.IO;
using System.Linq;
using System.Text;
using System.Threading;
using Kestrion.Vxkl;
using static Check;
using Action = System.Action;

// Notes the numbers of all objects, and keeps the dictionaries of pages.
class PageFinder : PDFObjectEnumProc {
  public readonly HashSet<int> Numbers = new HashSet<int>();
  public readonly List<PDFDict> Pages = new List<PDFDict>();
  public int FailAt = -1;

  public override bool Call(PDFObject key, PDFObject value) {
    if (key.ID == FailAt) throw new InvalidOperationException("stop here");
    Numbers.Add(key.ID);
    var dictionary = key as PDFDict;
    if (dictionary != null && dictionary["Type"] is PDFName && ((PDFName)dictionary["Type"]).Value == "Page") {
      Pages.Add(dictionary);
    }
    return true;
  }
}

static class Tests {
  static void ObjectsAreWhatOthersRead(string file) {
    using (var document = new Document(file)) {
      var comparison = new Comparison(document, file);
      foreach (var difference in comparison.Differences) Equal("none", file + " " + difference);
      var finder = new PageFinder();
      Equal(true, document.EnumIndirectPDFObjects(finder));
      Equal("", string.Join(" ", comparison.Numbers.Except(finder.Numbers)));
      Equal("", string.Join(" ", finder.Numbers.Except(comparison.Numbers)));
      Equal(500, finder.Pages.Count);
      finder.FailAt = 100;
      Equal("InvalidOperationException: stop here", ErrorOf(() => document.EnumIndirectPDFObjects(finder)));
      document.Close();
      Equal("LibraryException", ErrorOf(() => finder.Pages[0].Get("Type")).Split(':')[0]);
    }
  }

  // Also when pages of it are still about, which would keep it open.
  static void ADocumentClosesWithItsUsingBlock(string file) {
    Page page;
    using (var document = new Document(file)) {
      page = document.GetPage(1);
      using (var view = document.Root.Document) Equal(500, view.NumPages);
      Equal(1, page.PageNumber);
    }
    Equal("LibraryException: Object is no longer valid (perhaps a parent object was already destroyed)",
          ErrorOf(() => page.PageNumber.ToString()));
  }

  static void ProtectedObjectsToo(string folder) {
    // Nobody gets the encryption dictionary, which may be an object of its own: changes would lock everybody out.
    foreach (var row in new[] {
                 new[] { "encrypted-r2-libreoffice", "baz", "" },
                 new[] { "encrypted-r3-v1-qpdf", "623", "obj:7 0 R: a dictionary is " },
                 new[] { "encrypted-r4-rc4-clear-metadata", "apples", "obj:14 0 R: a dictionary is " },
                 new[] { "encrypted-r4-aes-libreoffice", "foo", "" },
                 new[] { "encrypted-r5-libreoffice", "baz", "" },
                 new[] { "encrypted-r6-xetex", "password", "obj:22 0 R: a dictionary is " },
             }) {
      string file = folder + "/" + row[0] + ".pdf";
      using (var document = new Document(File.OpenRead(file), row[1], PermOperation.Open, true)) {
        Equal(row[2], string.Join("; ", new Comparison(document, file, row[1]).Differences));
      }
      Equal("PasswordException: " + file + ": Invalid password. Document open request denied!",
            ErrorOf(() => new Document(file, "?", PermOperation.Open, true)));
    }
  }

  static void StreamsTakeDataOfCallers() {
    using (var document = new Document()) {
      var dictionary = new PDFDict(document, false);
      dictionary["Filter"] = new PDFName("FlateDecode", document, false);
      var lines = new MemoryStream(Encoding.ASCII.GetBytes(string.Concat(Enumerable.Repeat("0 0 m 100 100 l S\n", 1000))));
      var stream = new PDFStream(lines, document, dictionary);
      Equal(18000, stream.Length);
      Equal("0 0 m 100 100 l S", new StreamReader(stream.OpenData()).ReadLine());
      Equal(true, stream.OpenData(StreamMode.Stored).ReadByte() != '0');

      var data = new byte[100000];
      new Random(1).NextBytes(data);
      stream.SetData(new MemoryStream(data));
      var read = new MemoryStream();
      stream.OpenData().CopyTo(read);
      Equal(true, data.SequenceEqual(read.ToArray()));

      var array = new PDFArray(document, true) { [0] = stream, [2] = stream.Dict };
      Equal("PDFStream null PDFDict", string.Join(" ", array.Select(o => o == null ? "null" : o.GetType().Name)));
      Equal(stream, array[0]);
      Equal(stream.GetHashCode(), array[0].GetHashCode());
    }
  }

  // A program that never disposes of anything reads one entry again and again.
  static void ObjectsAreLeftToTheCollector() {
    using (var document = new Document()) {
      var root = document.Root;
      root["Here"] = new PDFArray(document, false);
      for (int i = 0; i < 100000; i++) {
        if (((PDFArray)root["Here"]).Length != 0) Equal(0, i);
      }
    }
  }

  // Also those that cannot lie there, where they are present. Not the one that opens without its password, and asks for
  // it when it is saved, since its attachments are encrypted.
  static IEnumerable<string> FilesOfOthers(string folder, string more) {
    var others = Directory.Exists(more) ? Directory.GetFiles(more, "*.pdf") : new string[0];
    return Directory.GetFiles(folder, "*.pdf").Concat(others.Where(
        path => !File.Exists(System.IO.Path.Combine(folder, System.IO.Path.GetFileName(path)))))
        .Where(path => !path.Contains("encrypted-attachments"));
  }

  // As services do, with the library started on each thread.
  static Thread Start(Action test, Action end = null) {
    var thread = new Thread(() => {
      Equal("none", ErrorOf(() => {
              using (new Library()) test();
            }));
      if (end != null) end();
    });
    thread.Start();
    return thread;
  }

  static int Main(string[] arguments) {
    // Copies, so that nothing that is written there spoils other tests.
    var folder = System.IO.Path.Combine(System.IO.Path.GetTempPath(), "files." + Guid.NewGuid());
    OutputOf("mkdir " + folder + " && cp -r '" + arguments[0] + "' '" + arguments[0] + "/../data' " + folder);
    var corpus = folder + "/corpus";
    var files = FilesOfOthers(corpus, arguments[0] + "/../../../shared/corpus").ToArray();
    var tests = new Action[] {
      Documentation.IsComplete,
      () => Everything.Test(corpus),
      () => {
        foreach (var file in arguments.Skip(1)) ObjectsAreWhatOthersRead(file);
      },
      () => ADocumentClosesWithItsUsingBlock(arguments[1]),
      () => ProtectedObjectsToo(corpus),
      StreamsTakeDataOfCallers,
      ObjectsAreLeftToTheCollector,
      () => Saving.Test(files),
      () => Navigation.Test(files),
      () => Attachments.Test(corpus),
      () => Layers.Test(corpus),
      Colors.Test,
      Contents.Test,
      () => Images.Test(corpus),
      () => Changes.Test(corpus),
      Drawings.Test,
      Members.Test,
      () => Services.Test(corpus),
      () => Recognition.Test(corpus),
    };
    Start(Programs.Test).Join();  // which looks at the memory and the files of the whole process
    foreach (var test in tests) Start(test).Join();
    using (var places = new SemaphoreSlim(8)) {
      var threads = tests.Select(test => {
        places.Wait();
        return Start(test, () => places.Release());
      }).ToList();
      foreach (var thread in threads) thread.Join();
    }
    Directory.Delete(folder, true);
    return Failures == 0 ? 0 : 1;
  }
}
