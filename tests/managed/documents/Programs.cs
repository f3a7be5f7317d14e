// What people write first, as they write it, and what they count on without thinking.
using System;
using System.Collections.Generic;
using System.IO;
using System.Linq;
using System.Net;
using System.Net.Sockets;
using System.Text;
using System.Threading;
using Kestrion.Vxkl;
using Path = System.IO.Path;
using static Check;
using Action = System.Action;

static class Programs {
  static string folder;

  static string In(string name) { return Path.Combine(folder, name); }

  // A document of so many pages, which tell themselves apart by their widths.
  static string Make(string name, int pages, int firstWidth = 100) {
    using (var document = new Document()) {
      for (int i = 0; i < pages; i++) document.CreatePage(PagePosition.Last, new Rect(0, 0, firstWidth + i, 200));
      document.Title = name;
      document.Save(In(name));
    }
    return In(name);
  }

  static string Widths(Document document) {
    return string.Join(" ", document.Pages.Select(page => page.MediaBox.Width));
  }

  // ---- Programs ----------------------------------------------------------------------------------------------------

  static void Merge() {
    using (var all = new Document()) {
      foreach (var path in new[] { Make("a.pdf", 2), Make("b.pdf", 3, 300) }) {
        using (var part = new Document(path)) all.InsertPages(PagePosition.Last, part, 0, PagePosition.All, InsertFlags.None);
      }
      all.Save(In("all.pdf"));
    }
    using (var all = new Document(In("all.pdf"))) Equal("100 101 300 301 302", Widths(all));
  }

  static void Split() {
    using (var source = new Document(Make("book.pdf", 3))) {
      foreach (var page in source.Pages) {
        using (var single = new Document()) {
          single.InsertPages(PagePosition.Last, source, page.PageNumber, 1, InsertFlags.None);
          single.Save(In("page " + (page.PageNumber + 1) + ".pdf"));
        }
      }
    }
    using (var last = new Document(In("page 3.pdf"))) Equal("102", Widths(last));
  }

  static void Protect() {
    var path = Make("secret.pdf", 1);
    using (var document = new Document(path)) {
      document.Secure(Permissions.Print, "owner", "user");
      document.Save(path);
    }
    Equal(EngineError.PasswordNeeded, ((PasswordException)Thrown(() => new Document(path))).Code);
    Equal(EngineError.WrongPassword, ((PasswordException)Thrown(() => new Document(path, "wrong"))).Code);
    using (var document = new Document(path, "user")) {
      Equal(false, document.PermRequest(PermOperation.Modify));
      Equal("NotPermitted: Cannot change security settings", Errors(document.Unsecure));
    }
    using (var document = new Document(File.OpenRead(path), "owner")) Equal(true, document.PermRequest(PermOperation.Modify));
  }

  static void StampOnePage() {
    using (var document = new Document(Make("stamped.pdf", 3))) {
      var second = new WatermarkParams { TargetRange = new PageRange(1, 1, PageSpec.AllPages) };
      document.Watermark(new WatermarkTextParams { Text = "2" }, second);
      var words = new WordFinder(document);
      Equal("0 1 0", string.Join(" ", document.Pages.Select(page => words.GetWordList(page.PageNumber).Count)));
    }
  }

  static void BookmarkAndAttach() {
    var path = Make("guide.pdf", 2);
    File.WriteAllText(In("notes.txt"), "notes");
    using (var document = new Document(path)) {
      foreach (var page in document.Pages) document.BookmarkRoot.CreateNewChild(page, "Page " + (page.PageNumber + 1));
      Equal(0, document.Attachments.Count);
      var notes = new FileAttachment(document, In("notes.txt"));
      File.WriteAllText(In("notes.txt"), "more notes");
      notes.UpdateFromFile(In("notes.txt"));
      document.Save(path);
    }
    using (var document = new Document(path)) {
      Equal("Page 1, Page 2", string.Join(", ", document.BookmarkRoot.Children.Select(bookmark => bookmark.Title)));
      Equal("notes.txt 10", document.Attachments.Single().FileName + " " + document.Attachments.Single().FileSize);
    }
  }

  // A network stream can be read and written, but has no position.
  static void SaveToAResponse() {
    var listener = new TcpListener(IPAddress.Loopback, 0);
    listener.Start();
    var received = new MemoryStream();
    var browser = new Thread(() => {
      using (var client = new TcpClient()) {
        client.Connect((IPEndPoint)listener.LocalEndpoint);
        client.GetStream().CopyTo(received);
      }
    });
    browser.Start();
    using (var connection = listener.AcceptTcpClient())
    using (var document = new Document(Make("page.pdf", 4))) {
      document.DeletePages(0, 0);
      document.Save(connection.GetStream());
    }
    browser.Join();
    listener.Stop();
    using (var document = new Document(received)) Equal("101 102 103", Widths(document));
  }

  // ---- Streams -----------------------------------------------------------------------------------------------------

  static void StreamsAreWrittenFromTheirPositionOn() {
    var stream = new MemoryStream();
    stream.WriteByte(7);
    int second;
    using (var document = new Document(Make("compressed.pdf", 3))) {
      document.Save(SaveFlags.Full | SaveFlags.Compressed, In("compressed.pdf"));
      document.Save(SaveFlags.Full | SaveFlags.Copy, stream);
      stream.WriteByte(8);
      second = (int)stream.Position;
      document.Save(stream);
      Equal(In("compressed.pdf"), document.FileName);
    }
    var bytes = stream.ToArray();
    Equal("7 % 8 %", bytes[0] + " " + (char)bytes[1] + " " + bytes[second - 1] + " " + (char)bytes[second]);
    Equal(stream.Length, stream.Position);
    using (var document = new Document(new MemoryStream(bytes, second, bytes.Length - second))) Equal(3, document.NumPages);
  }

  // ---- Errors ------------------------------------------------------------------------------------------------------

  static string Errors(Action action) {
    try {
      action();
    } catch (LibraryException error) {
      return error.Code + ": " + error.Message;
    }
    return "none";
  }

  static void WhatCannotWorkIsRefused() {
    using (var document = new Document(Make("one.pdf", 1))) {
      var page = document.GetPage(0);
      foreach (var argument in new Action[] {
                   () => new Color(255, 0, 0),
                   () => new Matrix(1, 1, 1, 1, 0, 0).Invert(),
                   () => new Document(""),
                   () => new SquareAnnotation(page, page.MediaBox).Opacity = 2,
                   () => new PolygonAnnotation(page, page.MediaBox, new[] { new Point() }),
                   // What the native library stores as it is:
                   () => new Annotation(page, "", page.MediaBox),
                   () => new GraphicState { LineCap = (LineCap)9 },
                   () => new GraphicState { MiterLimit = 0 },
                   () => new GraphicState { Width = -1 },
                   () => new NamedColorSpace("DeviceRGBX"),
                   () => new NamedFunction("Same"),
                   () => new ExtendedGraphicState { BlendMode = BlendMode.Other },
                   () => new PageLabel(-1, PageLabelStyle.Decimal),
                   () => new PageRange(-7, 2, PageSpec.AllPages),
                   () => new PageRange(5, 2, PageSpec.AllPages),
                   () => new WatermarkParams { Opacity = 50 },
                   () => new WatermarkTextParams { FontSize = -1 },
                   () => page.CropBox = new Rect(),
                   () => page.CropBox = new Rect(0, 0, double.NaN, 9),
                   () => document.CreatePage(0, new Rect()),
                   () => page.DrawContents(new DrawParams()),
                   () => document.MinorVersion = 10,
                   () => document.Save((SaveFlags)0x70000000, In("flags.pdf")),
                   () => document.Secure(Permissions.Print, null, ""),
                   () => new Document().Save(SaveFlags.Full),  // nobody has said where
               }) {
        Equal("BadArgument", Errors(argument).Split(':')[0]);
      }
    }
  }

  static void ErrorsSayWhatIsWrong() {
    Equal("FileNotFound: /none.pdf: the file does not exist", Errors(() => new Document("/none.pdf")));
    using (var document = new Document(Make("one.pdf", 1))) {
      Equal("BadPage: there is no such page (pages are counted from 0, and the last one is 0)",
            Errors(() => document.GetPage(1)));
      Equal(true, Errors(() => new Document().CreatePage(0, new Rect(0, 0, 9, 9))).Contains("PagePosition.BeforeFirst"));
      var missing = In("missing/pages.ps");
      Equal("FileNotFound: " + missing, Errors(() => document.ExportAsPostScript(new PrintUserParams(), missing))
          .Substring(0, "FileNotFound: ".Length + missing.Length));
      Equal("path", ((ArgumentNullException)Thrown(() => document.Save((string)null))).ParamName);
      var page = document.GetPage(0);
      foreach (var setting in new Action[] { () => page.CropBox = null, () => new Group { Content = null },
                                             () => new PageImageParams { ImageColorSpace = null } }) {
        Equal("value", ((ArgumentNullException)Thrown(setting)).ParamName);
      }
      using (var other = new Document(Make("other.pdf", 1))) {
        var place = new Rect(0, 0, 9, 9);
        var listed = new SquareAnnotation(other.GetPage(0), place);
        var loose = other.GetPage(0).CreateAnnotation(AnnotationSubtype.Square, place);
        foreach (var test in new Dictionary<string, Action> {
                   { "Pages are turned by multiples of 90 degrees.", () => page.Rotation = 45 },
                   { "The annotation belongs to another document.", () => page.AddAnnotation(0, loose) },
                   { "The annotation is on a page already.", () => page.AddAnnotation(0, listed) },
                   { "An action needs a type, such as \"GoTo\".", () => new Kestrion.Vxkl.Action(document, "") },
                   { "\"a b\" is no path of a property, such as \"xmpMM:History[0]/stEvt:when\".",
                     () => document.GetXMPMetadataProperty("http://ns.adobe.com/xap/1.0/mm/", "a b") },
                   { "The page belongs to another document.",
                     () => document.BookmarkRoot.CreateNewChild(other.GetPage(0), "other") },
                 }) {
          Equal("BadArgument: a value is not accepted here (" + test.Key + ")", Errors(test.Value));
        }
      }
    }
    var damaged = new MemoryStream(Encoding.ASCII.GetBytes("%PDF-1.4\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n" +
                                                           "2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj\n" +
                                                           "3 0 obj <</Type/Page/Parent 2 0 R>> endobj\n" +
                                                           "4 0 obj [ 1 >> endobj\n"));
    Equal("Damaged: the file is damaged (It can only be read when it is repaired.)",
          Errors(() => new Document(damaged, "", PermOperation.Open, false)));
    using (var document = new Document(damaged)) {
      Equal("BadArgument: a value is not accepted here (The text is not XML.)", Errors(() => document.XMPMetadata = "R&D"));
      Equal("Damaged: the file is damaged (Object 4 is malformed. With SuppressErrors the rest can be read.)",
            Errors(() => document.FindPDFObjectByID(4)));
      Equal("FontMissing: Nowhere Sans: The specified font could not be found.", Errors(() => new Font("Nowhere Sans")));
      File.WriteAllText(In("no.png"), "no picture at all");
      Equal("CannotRead: " + In("no.png"), Errors(() => new Image(In("no.png"))).Split(':')[0] + ": " + In("no.png"));
      var page = document.GetPage(0);
      document.Close();
      Equal("BadObject", Errors(() => page.GetAnnotation(0)).Split(':')[0]);
      OnAnotherThread(() => {
        Equal("NoLibrary: Create a Library first, one per thread: using (new Library()) { ... }",
              Errors(() => new Document("any.pdf")));
        using (new Library()) Equal("WrongThread: This belongs to the thread that opened the document, and now runs on another one. " +
                                    "Code behind an await may do so.", Errors(() => document.GetPage(0)));
      });
    }
  }

  static void OnAnotherThread(Action action) {
    var thread = new Thread(() => action());
    thread.Start();
    thread.Join();
  }

  static void BlocksMayEndOnAnotherThread() {
    var document = new Document(Make("left.pdf", 1));
    var page = document.GetPage(0);
    OnAnotherThread(() => Equal("none", ErrorOf(document.Dispose)));
    using (new Document()) Equal("BadObject", Errors(() => page.GetAnnotation(0)).Split(':')[0]);
  }

  // A progress display, or a forgotten timer.
  static void DocumentsMayCloseWhileOtherThreadsAsk() {
    Document shared = null;
    bool isOver = false;
    int answers = 0;
    var other = new Thread(() => {
      while (!Volatile.Read(ref isOver)) {
        var document = Volatile.Read(ref shared);
        if (document != null && ErrorOf(() => document.NumPages.ToString()) == "none") answers++;
      }
    });
    other.Start();
    for (int i = 0; i < 5000; i++) {
      using (var document = new Document()) {
        Volatile.Write(ref shared, document);
        Thread.SpinWait(50);
      }
    }
    Volatile.Write(ref isOver, true);
    other.Join();
    Equal(0, answers);
  }

  static Exception Thrown(Action action) {
    try {
      action();
    } catch (Exception error) {
      return error;
    }
    return null;
  }

  // ---- Small things ------------------------------------------------------------------------------------------------

  static void TwoHandlesOfOneThingAreEqual() {
    using (var document = new Document(Make("same.pdf", 2)))
    using (var other = new Document(In("same.pdf"))) {
      var first = document.BookmarkRoot.CreateNewChild("first");
      foreach (var row in new[] {
                   new object[] { document.GetPage(1), document.Pages[1], document.GetPage(0), other.GetPage(1) },
                   new object[] { first, document.FindBookmark("first"), document.BookmarkRoot, other.BookmarkRoot },
                   new object[] { document, document.Root.Document, other, null },
               }) {
        Equal(row[0], row[1]);
        Equal(true, (NativeObject)row[0] == (NativeObject)row[1] && (NativeObject)row[0] != (NativeObject)row[2]);
        Equal(row[0].GetHashCode(), row[1].GetHashCode());
        Equal(false, row[0].Equals(row[2]));
        Equal(false, row[0].Equals(row[3]));
      }
      var page = document.GetPage(0);
      Equal(true, page.MediaBox == page.MediaBox && page != null);
      var same = document.GetPage(0);
      OnAnotherThread(() => Equal(false, page == same));
      other.Close();
      Equal(false, other == document);
    }
  }

  static void ListsEndAForeachWhenTheyChange() {
    using (var document = new Document(Make("many.pdf", 3))) {
      Equal("InvalidOperationException", ErrorOf(() => {
              foreach (var page in document.Pages) document.DeletePages(page.PageNumber, page.PageNumber);
            }).Split(':')[0]);
      var array = new PDFArray(document, false) { [0] = document.Root, [1] = document.InfoDict };
      Equal("InvalidOperationException", ErrorOf(() => {
              foreach (var item in array) array.Remove(item);
            }).Split(':')[0]);
    }
  }

  class AllWords : WordProc {
    public override bool Call(WordFinder finder, Word word, int page) { return true; }
  }

  static void WordsEndWithAFinderThatIsDisposedOf() {
    using (var document = new Document(Make("words.pdf", 2))) {
      var text = new Text();
      text.AddRun(new TextRun("word", new Font("Courier"), new GraphicState(), new TextState(), new Matrix(9, 0, 0, 9, 9, 9)));
      document.Pages[0].Content.AddElement(text);
      document.Pages[0].UpdateContent();
      var finder = new WordFinder(document);
      var word = finder.GetWordList(0)[0];
      finder.EnumWords(1, new AllWords());
      Equal("word", word.Text);  // there were no others
      finder.Dispose();
      Equal("BadObject", Errors(() => word.Text.ToString()).Split(':')[0]);
    }
  }

  static void DictionariesAreSequences() {
    using (var document = new Document()) {
      var dictionary = new PDFDict(document, false);
      dictionary["A"] = new PDFInteger(1, document, false);
      dictionary["B"] = new PDFInteger(2, document, false);
      Equal("A=1 B=2", string.Join(" ", dictionary.Select(e => e.Key + "=" + ((PDFInteger)e.Value).Value).OrderBy(e => e)));
      Equal("PDFDict", dictionary.Clone().GetType().Name);
      Equal("PDFInteger", dictionary["A"].Clone(document, true).GetType().Name);
    }
  }

  // So that compilers warn of it.
  static void WhatMayBeNullIsMarked() {
    Func<Type, string> marked = type => string.Join(" ", type.GetMethods().Where(m => m.DeclaringType == type)
        .Where(m => m.ReturnParameter.GetCustomAttributes(false).Any(a => a.GetType().Name == "MaybeNullAttribute"))
        .Select(m => m.Name.Replace("get_", "")).Distinct().OrderBy(name => name, StringComparer.Ordinal));
    Equal("ArtBox BleedBox CropBox TrimBox", marked(typeof(Page)));
    Equal("Action Color FindDescendentBookmark FirstChild LastChild Next Parent Previous ViewDestination",
          marked(typeof(Bookmark)));
  }

  static void WhatIsNotGivenIsNull() {
    using (var document = new Document(Make("places.pdf", 1))) {
      var place = new ViewDestination(document, 0, top: 700);
      Equal("XYZ  700 ", place.FitType + " " + place.Left + " " + place.Top + " " + place.Zoom);
      place.Left = 20;
      place.Top = null;
      place.Zoom = 2;
      Equal("20  2", place.Left + " " + place.Top + " " + place.Zoom);
    }
  }

  static void ChangesAreNotLostOnCopies() {
    using (var library = new Library()) {
      library.LogParams.LogOutputFlags = LogOutputFlags.None;
      library.LogParams.LogFormat = "%m";
      Equal("None %m", library.LogParams.LogOutputFlags + " " + library.LogParams.LogFormat);
    }

    // What would change a copy does not compile.
    Func<Type, string, bool> canSet = (type, name) => type.GetProperty(name).CanWrite;
    Equal(false, canSet(typeof(Rect), "Left") || canSet(typeof(PageLabel), "Prefix"));
    Equal(Library.KXEVersion, typeof(Library).Assembly.GetName().Version.ToString(3));
    foreach (var name in new[] { "PageLabels", "Attachments", "OptionalContentGroups" }) {
      Equal(typeof(IReadOnlyList<>), typeof(Document).GetProperty(name).PropertyType.GetGenericTypeDefinition());
    }
  }

  // ---- Programs that never dispose of anything ---------------------------------------------------------------------

  class Locking {
    public static readonly object Gate = new object();
    ~Locking() {
      lock (Gate) {}
    }
  }

  static void FinalisersMayWantALockOfTheCaller() {
    for (int i = 0; i < 3; i++) {
      lock (Locking.Gate) {
        for (int k = 0; k < 40; k++) {
          new Locking();
          new Document();
        }
      }
    }
  }

  // A text without a look, in cells with an old one, and hidden; check boxes that share their looks; and a note.
  static void FlattenAForm() {
    const string drawn = "<</BBox[0 0 10 10]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier" +
                         ">>>>>>/Length 29>> stream\nBT /F 5 Tf 1 1 Td ";
    const string form =
        "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R/AcroForm<</DA(/Helv 10 Tf)/Fields[4 0 R 5 0 R 6 0 R 7 0 R 8 0 R]" +
        ">>/OCProperties<</OCGs[13 0 R]/D<</OFF[13 0 R]>>>>>> endobj\n" +
        "2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n3 0 obj <</Type/Page/Parent 2 0 R" +
        "/MediaBox[0 0 200 200]/Annots[4 0 R 5 0 R 6 0 R 7 0 R 8 0 R 9 0 R 14 0 R]>> endobj\n" +
        "13 0 obj <</Type/OCG/Name(off)>> endobj\n" +
        "14 0 obj <</Subtype/Widget/FT/Tx/V(layered)/OC 13 0 R/Rect[0 20 90 40]>> endobj\n" +
        "4 0 obj <</Subtype/Widget/FT/Tx/V(value)/Rect[0 150 90 170]>> endobj\n" +
        "5 0 obj <</Subtype/Widget/FT/Tx/V(old)/MaxLen 6/Ff 16777216/Rect[0 100 90 120]/AP<</N 11 0 R>>>> endobj\n" +
        "6 0 obj <</Subtype/Widget/FT/Tx/V(secret)/F 2/Rect[0 50 90 70]>> endobj\n" +
        "7 0 obj <</Subtype/Widget/FT/Btn/AS/On/AP 10 0 R/Rect[100 150 120 170]>> endobj\n" +
        "8 0 obj <</Subtype/Widget/FT/Btn/AS/Off/AP 10 0 R/Rect[100 100 120 120]>> endobj\n" +
        "9 0 obj <</Subtype/Text/Contents(note)/Rect[0 0 20 20]>> endobj\n10 0 obj <</N<</On 12 0 R>>>> endobj\n" +
        "11 0 obj " + drawn + "(old) Tj ET\nendstream endobj\n12 0 obj " + drawn + "(yes) Tj ET\nendstream endobj\n" +
        "trailer <</Root 1 0 R>>";
    using (var document = new Document(new MemoryStream(Encoding.ASCII.GetBytes(form)))) {
      document.Pages[0].GetAnnotation(1).PDFDict["V"] = new PDFString("new", document, false, false);
      foreach (var page in document.Pages) {
        for (int i = 0; i < page.NumAnnotations; i++) {
          var field = page.GetAnnotation(i);
          if (field?.Subtype != "Widget") continue;
          if ((field.PDFDict["AP"] as PDFDict)?["N"] is PDFDict states) {
            var state = states[(field.PDFDict["AS"] as PDFName)?.Value ?? "Off"];
            field.PDFDict["AP"] = new PDFDict(document, false) { ["N"] = state ?? states };
          }
          var look = field.NormalAppearance;
          bool isHidden = (field.Flags & (AnnotationFlags.Hidden | AnnotationFlags.NoView)) != 0 ||
                          !field.IsCurrentlyVisible(document.OptionalContentContext);
          if (look != null && !look.BoundingBox.IsEmpty() && !isHidden) {
            Rect from = look.BoundingBox, to = field.Rect;
            look.Matrix = new Matrix(to.Width / from.Width, 0, 0, to.Height / from.Height, to.Left, to.Bottom)
                .Translate(-from.Left, -from.Bottom).Concat(look.Matrix);
            page.Content.AddElement(look);
          }
          page.RemoveAnnotation(i--);
        }
        page.UpdateContent();
      }
      document.Root["AcroForm"] = null;
      document.Save(In("flat.pdf"));
    }
    using (var flat = new Document(In("flat.pdf"))) {
      Equal("Text", string.Join(" ", flat.Pages[0].Annotations.Select(annotation => annotation.Subtype)));
      var words = new WordFinder(flat).GetWordList(0);
      Equal("value yes new", string.Join(" ", words.Select(word => word.Text)));
      Equal(true, words[1].Quads[0].ToRect().Left > 100 && words[1].Quads[0].ToRect().Bottom > 150);
    }
  }

  // However much there was before.
  static void DocumentsAreClosedByTheCollector() {
    foreach (var document in Enumerable.Range(0, 400).Select(i => new Document()).ToArray()) document.Dispose();
    var path = Make("left.pdf", 1);
    for (int i = 0; i < 2000; i++) {
      Equal(0, new WordFinder(new Document(path)).GetWordList(0).Count);
    }
  }

  static long PeakMemory() {
    var line = File.ReadLines("/proc/self/status").First(l => l.StartsWith("VmHWM:"));
    return long.Parse(new string(line.Where(char.IsDigit).ToArray())) / 1000;  // MB
  }

  static void LargeDataAreGivenBack() {
    using (var document = new Document()) {
      var stream = new PDFStream(new MemoryStream(new byte[20000000]), document);
      var bytes = new byte[20000000];
      long before = PeakMemory();
      for (int i = 0; i < 50; i++) Equal(bytes.Length, stream.OpenData().Read(bytes, 0, bytes.Length));
      Equal(true, PeakMemory() - before < 100);
    }
  }

  public static void Test() {
    folder = Path.Combine(Path.GetTempPath(), "programs." + Guid.NewGuid());
    Directory.CreateDirectory(folder);
    Merge();
    Split();
    Protect();
    StampOnePage();
    FlattenAForm();
    BookmarkAndAttach();
    SaveToAResponse();
    StreamsAreWrittenFromTheirPositionOn();
    WhatCannotWorkIsRefused();
    ErrorsSayWhatIsWrong();
    BlocksMayEndOnAnotherThread();
    DocumentsMayCloseWhileOtherThreadsAsk();
    TwoHandlesOfOneThingAreEqual();
    ListsEndAForeachWhenTheyChange();
    WordsEndWithAFinderThatIsDisposedOf();
    DictionariesAreSequences();
    WhatMayBeNullIsMarked();
    WhatIsNotGivenIsNull();
    ChangesAreNotLostOnCopies();
    FinalisersMayWantALockOfTheCaller();
    DocumentsAreClosedByTheCollector();
    LargeDataAreGivenBack();
    Directory.Delete(folder, true);
  }
}
