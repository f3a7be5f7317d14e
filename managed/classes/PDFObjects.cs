using System;
using System.Collections;
using System.Collections.Generic;
using System.IO;
using System.Runtime.InteropServices;

namespace Kestrion.Vxkl {

public partial class PDFDict {
  /// <summary>The value of a key; null for an absent one, and to remove it.</summary>
  public PDFObject this[string key] { get { return Get(key); } set { Put(key, value); } }
}

public partial class PDFArray : IEnumerable<PDFObject> {
  public PDFObject this[int index] { get { return Get(index); } set { Put(index, value); } }

  public IEnumerator<PDFObject> GetEnumerator() {
    for (int i = 0; i < Length; i++) yield return Get(i);
  }

  IEnumerator IEnumerable.GetEnumerator() { return GetEnumerator(); }
}

public partial class PDFStream {
  /// <summary>Stores data from a stream's position to its end, encoded as the dictionary's "Filter" asks.</summary>
  public PDFStream(Stream data, Document document, PDFDict dictionary = null, PDFDict filterParameters = null)
      : this(new StreamSource(data), document, dictionary, filterParameters) {}

  /// <summary>Replaces the data in the same way. Entries of the dictionary replace those of the stream. Without one, the
  /// data are stored as they are.</summary>
  public void SetData(Stream data, PDFDict dictionary = null, PDFDict filterParameters = null) {
    SetDataInternal(new StreamSource(data), dictionary, filterParameters);
  }

  /// <summary>The data, to be read from the start. They stay readable after the document has been closed.</summary>
  public Stream OpenData(StreamMode mode = StreamMode.Decoded) { return new NozzleStream(GetOutputNozzle(mode)); }

  sealed class StreamSource : BaseInputNozzle {
    readonly Stream stream;
    readonly ByteVector bytes = new ByteVector();  // the same for every read
    byte[] buffer = new byte[0];

    public StreamSource(Stream stream) { this.stream = stream; }

    public override ByteVector read(int count) {
      if (buffer.Length < count) buffer = new byte[count];
      bytes.Assign(buffer, stream.Read(buffer, 0, count));
      return bytes;
    }
  }

  sealed class NozzleStream : Stream {
    readonly OutputNozzle nozzle;
    public NozzleStream(OutputNozzle nozzle) { this.nozzle = nozzle; }

    public override int Read(byte[] buffer, int offset, int count) {
      using (var bytes = nozzle.read(count)) {
        int delivered = bytes.Count;
        if (delivered > 0) Marshal.Copy(bytes.getBase(), buffer, offset, delivered);
        return delivered;
      }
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

}
