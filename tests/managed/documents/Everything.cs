// Every class, option and list, found by reflection: what callers can make is made, what they set is read back and changes
// nothing else, lists hold what they are given, and ending twice does no harm.
using System;
using System.Collections;
using System.Collections.Generic;
using System.IO;
using System.Linq;
using System.Reflection;
using Kestrion.Vxkl;
using static Check;
using Action = System.Action;
using Path = System.IO.Path;

static class Everything {
  const BindingFlags Any = BindingFlags.Public | BindingFlags.NonPublic | BindingFlags.Instance | BindingFlags.Static;

  static readonly Type[] types = typeof(Document).Assembly.GetTypes();

  static Document document, sample;
  static Choice special;

  // ---- Values ------------------------------------------------------------------------------------------------------

  class Choice : Dictionary<string, object[]> {
    public Choice() : base(StringComparer.OrdinalIgnoreCase) {}
    public new void Add(string name, params object[] values) { base.Add(name, values); }
  }

  // Those for all arguments and options of a type or a name, or for one of a class. Others take what their type allows.
  static Choice Special(string folder) {
    var gray = NamedColorSpace.MakeDeviceGray();
    var tint = new ExponentialFunction(new double[] { 0, 1 }, 1, new double[] { 0 }, new double[] { 1 }, 1);
    var ends = new[] { new Point(0, 0), new Point(9, 9) };
    var path = new Kestrion.Vxkl.Path { PaintOp = PaintOp.Stroke };
    path.MoveTo(ends[0]);
    path.AddLine(ends[1]);
    var words = new WordFinder(sample).GetWordList(0);
    var pdf = Path.Combine(folder, "page-labels-latex.pdf");
    var png = Path.Combine(folder, "png-rgb-8-bit.png");
    var profile = AppDomain.CurrentDomain.BaseDirectory + "/Resources/Color/Profiles/sRGB.icc";
    return new Choice {
      { "Bookmark", document.BookmarkRoot.CreateNewChild("title") },
      { "ColorSpace", gray, NamedColorSpace.MakeDeviceRGB() },
      { "Document", document },
      { "Element", path },
      { "Function", tint },
      { "Ink", sample.Pages[0].ListInks().ToArray<object>() },
      { "Page", document.Pages[0] },
      { "Pattern", new AxialShadingPattern(gray, ends, new[] { tint }) },
      { "PDFObject", document.Root },
      { "Segment", new MoveTo(1, 2), new LineTo(3, 4), new ClosePath() },
      { "Stream", new MemoryStream(new byte[] { 32 }) },
      { "StyleTransition", words[0].StyleTransitions.ToArray<object>() },
      { "Word", words.ToArray<object>() },

      { "after", PagePosition.Last },
      { "blackPoint", new double[] { 0, 0, 0 } },
      { "BlendMode", BlendMode.Multiply, BlendMode.Screen },
      { "Bottom", 3.0, 77.0 },
      { "c0", new double[] { 0 } },
      { "c1", new double[] { 1 } },
      { "coordinates", (object)ends },
      { "defaultAppearance", "/Helv 12 Tf 0 g" },
      { "domain", new double[] { 0, 1 } },
      { "FitType", "FitR" },
      { "FontFace", "Courier", "Helvetica" },
      { "index", 0 },
      { "Left", 3.0, 77.0 },
      { "outputCount", 1 },
      { "pageNumber", 0, 1 },
      { "position", 0 },
      { "profile", new PDFStream(File.OpenRead(profile), document, null) },
      { "Rect", new Rect(1, 2, 30, 40), new Rect(0, 0, 77, 77) },
      { "Right", 3.0, 77.0 },
      { "Rotation", 90, 180 },
      { "Top", 3.0, 77.0 },
      { "whitePoint", new double[] { 0.95, 1, 1.09 } },
      { "XMPMetadata", "<a/>" },

      { "CalRGBColorSpace.gamma", new double[] { 2, 2, 2 } },
      { "CalRGBColorSpace.matrix", new double[] { 1, 0, 0, 0, 1, 0, 0, 0, 1 } },
      { "Color.values", new double[] { 0.5 } },
      { "DeviceNColorSpace.names", (object)new[] { "Gold" } },
      { "Document.path", pdf },
      { "Document.stream", File.OpenRead(pdf) },
      { "FileAttachment.path", pdf },
      { "Font.name", "Courier", "Helvetica" },
      { "ICCBasedColorSpace.componentCount", 3 },
      { "Image.Compression", ImageCompression.Flate, ImageCompression.DCT },
      { "Image.path", png },
      { "Image.stream", File.OpenRead(png) },
      { "ImageCollection.path", png },
      { "IndexedColorSpace.highest", 1 },
      { "LabColorSpace.range", new double[] { -9, 9, -9, 9 } },
      { "NamedColorSpace.name", "DeviceRGB" },
      { "NamedFunction.name", "Identity" },
      { "PostScriptCalculatorFunction.code", "{ dup mul }" },
      { "PostScriptCalculatorFunction.range", new double[] { 0, 1 } },
      { "TextRun.text", "Größe" },
    };
  }

  static IEnumerable<object> ValuesOf(Type type, string name, Type owner) {
    var inner = Nullable.GetUnderlyingType(type);
    if (inner != null) return ValuesOf(inner, name, owner).Concat(new object[] { null });
    object[] values;
    foreach (var key in new[] { owner.Name + "." + name, name, type.Name }) {
      if (special.TryGetValue(key, out values) && type.IsInstanceOfType(values[0])) return values;
    }
    if (type.IsEnum) return Enum.GetValues(type).Cast<object>();
    if (type == typeof(bool)) return new object[] { true, false };
    if (type == typeof(string)) return new object[] { "Größe 漢字", "abc" };
    if (type == typeof(float) || type == typeof(double)) return new[] { 0.25, 0.75 }.Select(n => Convert.ChangeType(n, type));
    if (type.IsPrimitive) return new[] { 3, 77 }.Select(n => Convert.ChangeType(n, type));
    if (type.IsArray) return ListsOf(type.GetElementType(), name, owner);
    if (type.IsGenericType) return ListsOf(type.GetGenericArguments()[0], name, owner);
    return Made(type);
  }

  static IEnumerable<object> ListsOf(Type item, string name, Type owner) {
    var items = ValuesOf(item, name, owner).Take(3).ToArray();
    for (int count = items.Length; count > 0; count--) {
      var list = Array.CreateInstance(item, count);
      Array.Copy(items, list, count);
      yield return list;
    }
  }

  static string FailureOf(Action action) {
    return ErrorOf(() => {
      try {
        action();
      } catch (TargetInvocationException error) {
        throw error.InnerException;
      }
    });
  }

  // One by each constructor.
  static IEnumerable<object> Made(Type type) {
    foreach (var constructor in type.GetConstructors()) {
      var parameters = constructor.GetParameters();
      if (parameters.Any(p => p.ParameterType == typeof(XPSConvertParams))) continue;  // for files of another kind
      var arguments = parameters.Select(p => ValuesOf(p.ParameterType, p.Name, type).FirstOrDefault());
      object made = null;
      var given = arguments.ToArray();
      var error = FailureOf(() => made = constructor.Invoke(given));
      if (made != null) yield return made;
      else Equal("made", type.Name + "(" + string.Join(", ", given.Select(Show)) + "): " + error);
    }
  }

  static string Show(object value) {
    if (value is string || value == null) return "\"" + value + "\"";
    var list = value as IEnumerable;
    if (list != null) return "[" + string.Join(", ", list.Cast<object>().Select(Show)) + "]";
    var font = value as Font;
    return font == null ? value.ToString() : font.Name;
  }

  // ---- Options -----------------------------------------------------------------------------------------------------

  // Which change with each other.
  static readonly string[][] related = {
    new[] { "Action", "Destination" },
    new[] { "BackgroundColor", "ColorSpace" },
    new[] { "BorderColor", "Color", "DrawBorder", "FillRedacted", "InteriorColor", "InternalColor" },
    new[] { "Quads", "Rect" },
  };

  // Which tell of others, count when the document is saved, add to what was set, or are refused for some.
  static readonly HashSet<string> apart = new HashSet<string> {
    "AnnotationFeatureLevel", "Domain", "MinorVersion", "MustMatchAllAttrs", "MustMatchAllCSAttrs", "MustMatchAnyAttrs",
    "MustMatchAnyCSAttrs", "NeedsSave", "NewWindow", "NInputs", "NOutputs", "PageLabels", "PageNo", "Range",
    "RequiresFullSave", "Zoom",
    "Bookmark.Color", "Bookmark.Open", "LinkAnnotation.Opacity", "Text.Matrix",
  };

  static bool IsApart(PropertyInfo property, Type type) {
    return apart.Contains(property.Name) || apart.Contains(type.Name + "." + property.Name);
  }

  static string Read(PropertyInfo property, object owner) {
    string text = "";
    var error = FailureOf(() => text = Show(property.GetValue(owner)));
    return error == "none" ? text : "throws " + error;
  }

  static void OptionsAreKept(object owner) {
    var type = owner.GetType();
    var properties = type.GetProperties().Where(p => p.GetIndexParameters().Length == 0).ToArray();
    foreach (var property in properties.Where(p => !IsApart(p, type))) {
      var text = Read(property, owner);
      if (text.StartsWith("throws")) Equal("read", type.Name + "." + property.Name + " " + text);
      else if (property.GetValue(owner) == null && !Documentation.SpeaksOfNull(property)) {
        Equal("described as null", type.Name + "." + property.Name);
      }
    }
    var options = properties.Where(p => p.GetSetMethod() != null && !IsApart(p, type)).ToArray();
    var first = owner is Library ? options.Select(option => option.GetValue(owner)).ToArray() : null;
    foreach (var option in options) {
      bool isKept = false;
      var together = related.Where(names => names.Contains(option.Name)).SelectMany(names => names);
      var others = options.Where(other => other != option && !together.Contains(other.Name)).ToArray();
      foreach (var value in ValuesOf(option.PropertyType, option.Name, type)) {
        var before = others.Select(other => Read(other, owner)).ToArray();
        if (FailureOf(() => option.SetValue(owner, value)) != "none") continue;
        isKept = true;
        var setting = type.Name + "." + option.Name + " = ";
        Equal(setting + Show(value), setting + Read(option, owner));
        for (int i = 0; i < others.Length; i++) {
          var about = setting + Show(value) + " lets " + others[i].Name + " be ";
          Equal(about + before[i], about + Read(others[i], owner));
        }
      }
      if (!isKept) Equal("kept", type.Name + "." + option.Name);
    }
    for (int i = options.Length; first != null && i-- > 0;) options[i].SetValue(owner, first[i]);  // others use it, too
    var clone = type.GetMethod("Clone", Type.EmptyTypes);
    if (clone == null || owner is TextRun) return;  // runs cannot be cloned
    var copy = clone.Invoke(owner, null);
    foreach (var option in options) {
      var name = "copied " + type.Name + "." + option.Name + " = ";
      Equal(name + Read(option, owner), name + Read(option, copy));
    }
  }

  // ---- Lists -------------------------------------------------------------------------------------------------------

  // Beside a list of .NET that gets the same.
  static void ListsHoldWhatTheyGet(Type type) {
    var itemType = type.BaseType.GetGenericArguments()[0];
    var items = ValuesOf(itemType, "", type).Take(3).ToList();
    while (items.Count < 3) items.Add(items[0]);
    object a = items[0], b = items[1], c = items[2];
    var three = Array.CreateInstance(itemType, 3);
    for (int i = 0; i < 3; i++) three.SetValue(items[i], i);
    var list = Activator.CreateInstance(type);
    var expected = new List<object>();

    Func<string, object[], object> call = (name, arguments) => {
      var method = type.GetMethods(Any).Single(m => m.Name == name && m.GetParameters().Length == arguments.Length);
      return method.Invoke(list, arguments);
    };
    Action<Action<List<object>>, string, object[]> same = (change, name, arguments) => {
      change(expected);
      call(name, arguments);
      var held = Enumerable.Range(0, (int)call("get_Count", new object[0])).Select(i => call("get_Item", new object[] { i }));
      Equal(type.Name + "." + name + ": " + Show(expected), type.Name + "." + name + ": " + Show(held));
    };
    same(l => l.Add(a), "Add", new[] { a });
    same(l => l.AddRange(new[] { a, b, c }), "AddRange", new object[] { three });
    same(l => l.Insert(1, c), "Insert", new object[] { 1, c });
    same(l => l.InsertRange(2, new[] { a, b, c }), "InsertRange", new object[] { 2, three });
    same(l => { l.RemoveRange(1, 3); l.InsertRange(1, new[] { a, b, c }); }, "SetRange", new object[] { 1, three });
    same(l => l.Reverse(1, 3), "Reverse", new object[] { 1, 3 });
    same(l => l.Reverse(), "Reverse", new object[0]);
    same(l => l[2] = b, "setitem", new object[] { 2, b });
    same(l => l.RemoveAt(0), "RemoveAt", new object[] { 0 });
    same(l => l.RemoveRange(1, 2), "RemoveRange", new object[] { 1, 2 });
    Equal(Show(expected.GetRange(1, 2)), Show(call("GetRange", new object[] { 1, 2 })));
    Equal(Show(new[] { b, b }), Show(call("Repeat", new object[] { b, 2 })));
    same(l => l.Clear(), "Clear", new object[0]);
  }

  // ---- All ---------------------------------------------------------------------------------------------------------

  // `folder` holds the files of other programs.
  public static void Test(string folder) {
    using (document = new Document())
    using (sample = new Document(Path.Combine(folder, "spot-colours-reportlab.pdf"))) {
      for (int i = 0; i < 2; i++) document.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 200));
      special = Special(folder);
      foreach (var type in types.Where(t => t.IsPublic && typeof(NativeObject).IsAssignableFrom(t) && !t.IsAbstract)) {
        var all = Made(type).Cast<NativeObject>().ToArray();
        // Those that only documents have are special.
        object[] given = all;
        if (all.Length > 0 || special.TryGetValue(type.Name, out given) && given[0].GetType() == type) OptionsAreKept(given[0]);
        foreach (var made in all) {
          made.Dispose();
          made.Dispose();
        }
      }
      foreach (var type in types.Where(t => t.BaseType != null && t.BaseType.Name == "NativeList`1")) {
        ListsHoldWhatTheyGet(type);
      }
    }
  }
}
