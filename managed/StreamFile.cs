using System;
using System.Collections.Generic;
using System.IO;
using System.Linq;
using System.Runtime.InteropServices;

namespace Kestrion.Vxkl {

// A .NET stream as the native library reads and writes it. It lives until the call that it was made for has returned
// and the library has closed it: a document reads its stream for as long as it is open. Others may do so on other threads,
// so each goes to its own place before it reads or writes.
sealed class StreamFile : CDotNetStreamFile {
  delegate void OpenedProc(IntPtr stream, byte opened);
  [DllImport("VXKL")] static extern void VXKLRegisterStreamOpened(OpenedProc proc);

  static readonly Dictionary<IntPtr, StreamFile> used = new Dictionary<IntPtr, StreamFile>();
  static readonly OpenedProc opened = (pointer, open) => {
    StreamFile file;
    lock (used) used.TryGetValue(pointer, out file);
    if (file != null) file.Count(open != 0 ? 1 : -1);
  };

  static StreamFile() { VXKLRegisterStreamOpened(opened); }

  readonly Stream stream;
  readonly long start;  // where the file begins in it
  readonly ByteVector bytes = new ByteVector();  // the same for every read
  byte[] buffer = new byte[0];
  long place;  // of the next read or write, counted from the start
  long end;  // of what was written
  bool hasFailed;
  int users;

  StreamFile(Stream stream, long start) {
    this.stream = stream;
    this.start = start;
  }

  // One to read, always from its beginning. One that cannot go back is read at once.
  public static StreamFile Of(Stream stream) {
    if (!stream.CanRead) throw new ArgumentException("The stream is closed, or can only be written to.");
    if (!stream.CanSeek) {
      var copy = new MemoryStream();
      stream.CopyTo(copy);
      stream = copy;
    }
    return new StreamFile(stream, 0);
  }

  // One to write to, from its position on. Only what an open document reads is replaced as a whole.
  public static StreamFile To(Stream stream) {
    bool isRead;
    lock (used) isRead = used.Values.Any(file => file.stream == stream);
    return new StreamFile(stream, isRead || !stream.CanSeek ? 0 : stream.Position);
  }

  // Its pointer for the call, which another argument may still keep from being made.
  public HandleRef Lend() {
    lock (used) used.Add(swigCPtr.Handle, this);
    Count(1);
    return swigCPtr;
  }

  public static void LetGo(StreamFile file) {
    // After a failure it holds what it held before, and is ready for another try.
    lock (file.stream) {
      if (file.end > 0 && file.stream.CanSeek) file.stream.Position = file.start + (file.hasFailed ? 0 : file.end);
    }
    if (file.users > 0 && !file.Count(-1)) return;
    file.bytes.Dispose();
    file.Dispose();
  }

  // Whether nobody uses it any more.
  bool Count(int change) {
    lock (used) {
      users += change;
      return users == 0 && used.Remove(swigCPtr.Handle);
    }
  }

  // Then it is a file that cannot be read, and no reason for documents to fail when they close after it.
  bool IsClosed { get { return !stream.CanRead && !stream.CanWrite; } }

  public override ByteVector read(int count) {
    if (!stream.CanRead) count = 0;  // one that is only saved to, too
    if (buffer.Length < count) buffer = new byte[count];
    int total = 0;
    lock (stream) {
      GoToPlace(true);
      for (int got = 1; total < count && got > 0; total += got) got = stream.Read(buffer, total, count - total);
    }
    place += total;
    bytes.Assign(buffer, total);
    return bytes;
  }

  public override void write(ByteVector given) {
    int count = given.Count;
    if (buffer.Length < count) buffer = new byte[count];
    Marshal.Copy(given.getBase(), buffer, 0, count);
    bool failedBefore = hasFailed;
    hasFailed = true;
    lock (stream) {
      GoToPlace(false);
      stream.Write(buffer, 0, count);
    }
    hasFailed = failedBefore;
    place += count;
    end = Math.Max(end, place);
  }

  // A response to a browser, or a compressing stream, takes a file from start to end.
  void GoToPlace(bool toRead) {
    if (IsClosed || (!stream.CanSeek && place == end)) return;
    // Damaged documents point behind their end, where an uploaded file cannot go, nor far ones a stream in memory.
    long position = start + place;
    stream.Position = toRead || position > int.MaxValue ? Math.Min(position, stream.Length) : position;
  }

  public override uint endOfFile() {
    lock (stream) return stream.CanSeek ? Size(stream.Length) : 0;
  }
  public override void seek(uint offset) { place = offset; }
  public override uint position() { return (uint)place; }

  uint Size(long position) {
    long size = Math.Max(0, position - start);
    if (size > uint.MaxValue) throw new LibraryException("A document in a stream may have 4 GB at most.");
    return (uint)size;
  }
}

}
