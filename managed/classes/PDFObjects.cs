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
  /// <param name="key">The key, without a slash.</param>
  public PDFObject this[string key] {
    [return: System.Diagnostics.CodeAnalysis.MaybeNull] get { return Get(key); }
    set { Put(key, value); }
  }

  /// <summary>The keys that the dictionary has now.</summary>
  public IReadOnlyList<string> Keys { get { return Keys_get().Select(key => ((PDFName)key).Value).ToArray(); } }

  /// <summary>Goes through the keys that there were at the start. The dictionary may be changed during a foreach.</summary>
  public IEnumerator<KeyValuePair<string, PDFObject>> GetEnumerator() {
    foreach (var key in Keys) {
      var value = Get(key);
      if (value != null) yield return new KeyValuePair<string, PDFObject>(key, value);
    }
  }

  IEnumerator IEnumerable.GetEnumerator() { return GetEnumerator(); }
}

public partial class PDFArray : IEnumerable<PDFObject> {
  /// <summary>An item; null for a PDF null.</summary>
  /// <param name="index">The number of the item, counted from 0.</param>
  public PDFObject this[int index] { get { return Get(index); } set { Put(index, value); } }

  /// <summary>Goes through the items. A foreach throws when one is added or removed during it.</summary>
  public IEnumerator<PDFObject> GetEnumerator() {
    return new ItemList<PDFObject>(() => Length, Get).GetEnumerator();
  }

  IEnumerator IEnumerable.GetEnumerator() { return GetEnumerator(); }
}

public partial class PDFStream {
  /// <summary>Creates a stream with the data from the position of another one to its end, encoded as the
  /// dictionary's "Filter" says.</summary>
  /// <param name="data">A stream with the data, from its position to its end.</param>
  /// <param name="document">The document that gets the new stream.</param>
  /// <param name="dictionary">Entries for its dictionary; null for none.</param>
  /// <param name="filterParameters">The parameters of the filters; null for none.</param>
  public PDFStream(Stream data, Document document, PDFDict dictionary = null, PDFDict filterParameters = null)
      : this(new StreamSource(data), document, dictionary, filterParameters) {}

  /// <summary>Replaces the data. Entries of the dictionary replace those of the stream, and its "Filter" says how plain
  /// data get encoded: what is compressed already would be so twice. Without one, they are stored as they are.</summary>
  /// <param name="data">The data, from the position of the stream to its end.</param>
  /// <param name="dictionary">Entries for its dictionary; null for none.</param>
  /// <param name="filterParameters">The parameters of the filters; null for none.</param>
  public void SetData(Stream data, PDFDict dictionary = null, PDFDict filterParameters = null) {
    SetDataInternal(new StreamSource(data), dictionary, filterParameters);
  }

  /// <summary>Opens the data for reading from the start. They stay readable after the document has been closed.</summary>
  /// <param name="mode">How much of the data is decoded.</param>
  public Stream OpenData(StreamMode mode = StreamMode.Decoded) { return new NozzleStream(GetOutputNozzle(mode)); }
}

}
