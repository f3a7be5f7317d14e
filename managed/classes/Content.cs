using System.Collections.Generic;
using System.IO;

namespace Kestrion.Vxkl {

public partial class Content {
  /// <summary>The elements, from the lowest up. A foreach throws when one is added or removed during it.</summary>
  public IReadOnlyList<Element> Elements { get { return new ItemList<Element>(() => NumElements, GetElement); } }
}

public partial class PostScript {
  /// <summary>Creates an element with the code from a stream's position to its end.</summary>
  /// <param name="code">A stream with the code, from its position to its end.</param>
  public PostScript(Stream code) : this(new StreamSource(code)) {}
}

}
