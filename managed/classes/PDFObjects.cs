using System.Collections;
using System.Collections.Generic;
using System.IO;
using System.Linq;
using System.Runtime.InteropServices;

namespace Kestrion.Vxkl {

public partial class PDFObject {
  [DllImport("VXKL")] static extern void VXKLPDFObjectOfItsKind(HandleRef plain);

  static PDFObject OfItsKind(PDFObject plain) {
    using (plain) {
      VXKLPDFObjectOfItsKind(plain.swigCPtr);
      return Native.Made<PDFObject>(System.IntPtr.Zero);
    }
  }
}

public partial class PDFDict : IEnumerable<KeyValuePair<string, PDFObject>> {
  /// <summary>The value of a key; null for an absent one, and to remove it.</summary>
  public PDFObject this[string key] {
    [return: System.Diagnostics.CodeAnalysis.MaybeNull] get { return Get(key); }
    set { Put(key, value); }
  }

  /// <summary>The keys that it has now.</summary>
  public IReadOnlyList<string> Keys { get { return Keys_get().Select(key => ((PDFName)key).Value).ToArray(); } }

  /// <summary>Goes through the keys that there were at the start. The dictionary may be changed on the way.</summary>
  public IEnumerator<KeyValuePair<string, PDFObject>> GetEnumerator() {
    foreach (var key in Keys) {
      var value = Get(key);
      if (value != null) yield return new KeyValuePair<string, PDFObject>(key, value);
    }
  }

  IEnumerator IEnumerable.GetEnumerator() { return GetEnumerator(); }
}

public partial class PDFArray : IEnumerable<PDFObject> {
  /// <summary>The item at an index, counted from 0; null for a PDF null.</summary>
  public PDFObject this[int index] { get { return Get(index); } set { Put(index, value); } }

  /// <summary>Goes through the items; throws when some come or go on the way.</summary>
  public IEnumerator<PDFObject> GetEnumerator() {
    return new ItemList<PDFObject>(() => Length, Get).GetEnumerator();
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
}

}
