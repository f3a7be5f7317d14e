using System;
using System.Collections.Generic;
using System.IO;
using System.Runtime.InteropServices;

namespace Kestrion.Vxkl {

// A .NET stream as the native library reads and writes it. It lives until the call that it was made for has returned
// and the library has closed it: a document reads its stream for as long as it is open.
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
  readonly ByteVector bytes = new ByteVector();  // the same for every read
  byte[] buffer = new byte[0];
  long written;
  int users;

  StreamFile(Stream stream) { this.stream = stream; }

  public static StreamFile Of(Stream stream) {
    if (stream == null) return null;
    var file = new StreamFile(stream);
    lock (used) used.Add(file.swigCPtr.Handle, file);
    file.Count(1);
    return file;
  }

  public static void LetGo(StreamFile file) {
    if (file == null || !file.Count(-1)) return;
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

  public override ByteVector read(int count) {
    if (!stream.CanRead) count = 0;  // one that is only saved to
    if (buffer.Length < count) buffer = new byte[count];
    int total = 0;
    for (int got = 1; total < count && got > 0; total += got) got = stream.Read(buffer, total, count - total);
    bytes.Assign(buffer, total);
    return bytes;
  }

  public override void write(ByteVector given) {
    int count = given.Count;
    if (buffer.Length < count) buffer = new byte[count];
    Marshal.Copy(given.getBase(), buffer, 0, count);
    stream.Write(buffer, 0, count);
    written += count;
  }

  // A response to a browser, or a compressing stream: files are written to it from start to end.
  bool TakesOnly { get { return stream.CanWrite && !stream.CanRead && !stream.CanSeek; } }

  public override uint endOfFile() { return TakesOnly ? 0 : checked((uint)stream.Length); }
  public override void seek(uint offset) {
    if (!TakesOnly || offset != written) stream.Position = offset;
  }
  public override uint position() { return checked((uint)stream.Position); }
}

}
