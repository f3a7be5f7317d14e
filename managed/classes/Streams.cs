using System;
using System.IO;
using System.Runtime.InteropServices;

namespace Kestrion.Vxkl {

// What a stream of the caller delivers to the native library, from its position on.
sealed class StreamSource : BaseInputNozzle {
  readonly Stream stream;
  readonly ByteVector bytes = new ByteVector();  // the same for every read
  byte[] buffer = new byte[0];

  public StreamSource(Stream stream) { this.stream = Native.Required(stream, "data"); }

  public override ByteVector read(int count) {
    if (buffer.Length < count) buffer = new byte[count];
    bytes.Assign(buffer, stream.Read(buffer, 0, count));
    return bytes;
  }
}

// Data of the native library as a stream.
sealed class NozzleStream : Stream {
  readonly OutputNozzle nozzle;
  public NozzleStream(OutputNozzle nozzle) { this.nozzle = nozzle; }

  public override int Read(byte[] buffer, int offset, int count) {
    int total = 0;
    for (int got = 1; total < count && got > 0; total += got) {
      using (var bytes = nozzle.read(Math.Min(count - total, 100000))) {
        got = bytes.Count;
        if (got > 0) Marshal.Copy(bytes.getBase(), buffer, offset + total, got);
      }
    }
    return total;
  }

  protected override void Dispose(bool disposing) {
    if (disposing) nozzle.Dispose();
    base.Dispose(disposing);
  }

  public override bool CanRead { get { return true; } }
  public override bool CanSeek { get { return false; } }
  public override bool CanWrite { get { return false; } }
  public override void Flush() {}
  public override long Length { get { throw new NotSupportedException(); } }
  public override long Position {
    get { throw new NotSupportedException(); }
    set { throw new NotSupportedException(); }
  }
  public override long Seek(long offset, SeekOrigin origin) { throw new NotSupportedException(); }
  public override void SetLength(long value) { throw new NotSupportedException(); }
  public override void Write(byte[] buffer, int offset, int count) { throw new NotSupportedException(); }
}

}
