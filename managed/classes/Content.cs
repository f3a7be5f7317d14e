using System.Collections.Generic;
using System.IO;

namespace Kestrion.Vxkl {

public partial class Content {
  /// <summary>Its elements, from the lowest up. A foreach throws when some come or go on the way.</summary>
  public IReadOnlyList<Element> Elements { get { return new ItemList<Element>(() => NumElements, GetElement); } }
}

public partial class PostScript {
  /// <summary>Takes the code from a stream's position to its end.</summary>
  /// <param name="code">The code.</param>
  public PostScript(Stream code) : this(new StreamSource(code)) {}
}

}
