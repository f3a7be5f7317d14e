// Shows what the library can do: demo [FILE [COPY | TEXT.txt | PICTURE.png [PAGE]]]
using System;
using System.Collections.Generic;
using System.IO;
using System.Linq;
using Kestrion.Vxkl;
using Path = System.IO.Path;

static class Demo {
  static void Show(string name, object value) { Console.WriteLine("{0,-20} {1}", name, value); }

  static void ShowLibrary(Library library) {
    Show("Library", Library.KXEVersion);
    Show("Engine", Library.QRVNTVersion);
    Show("Installed in", Library.InstallLocation);
    Show("Resources", Library.ResourceDirectory);
    Show("Temporary files", library.DefaultTempStore);
    Console.WriteLine("\nGive it a PDF file, and a name for a changed copy, or one that ends with .txt for its text, " +
                      "or with .png for a picture of a page.");
  }

  // ---- A document ------------------------------------------------------------------------------------------------

  static void ShowDocument(Document document) {
    Show("File", document.FileName);
    Show("Version", "PDF " + document.VersionString);
    var facts = new Dictionary<string, bool> {
      { "linearized", document.IsLinearized },
      { "compressed objects", document.CompressionLevel == CompressionLevel.Objects },
      { "signed", document.HasSignature },
      { "damaged, was repaired", document.WasRepaired },
    };
    if (facts.ContainsValue(true)) Show("It is", string.Join(", ", facts.Where(fact => fact.Value).Select(f => f.Key)));
    Show("Protection", DescribeProtection(document));
    foreach (var key in new[] { "Title", "Author", "Subject", "Keywords", "Creator", "Producer" }) {
      var value = document.GetInfo(key);
      if (value != "") Show(key, value);
    }
    Show("Pages", document.NumPages);
    ShowPages(document);
    var ranges = document.PageLabels.Select(label => DescribeRange(document, label)).ToList();
    if (ranges.Count > 0) Show("Numbered", string.Join(", ", ranges));
    if (document.BookmarkRoot.HasChildren()) Show("Bookmarks", "");
    ShowBookmarks(document, document.BookmarkRoot);
    ShowAttachments(document);
    ShowLayers(document);
  }

  static string DescribeRange(Document document, PageLabel label) {
    var first = document.FindLabelForPageNum(label.StartPageIndex);
    var last = document.FindLabelForPageNum(label.EndPageIndex);
    return first == last ? first : first + " to " + last;
  }

  // Those that a viewer shows at first.
  static void ShowBookmarks(Document document, Bookmark parent) {
    foreach (var bookmark in parent.Children) {
      Console.WriteLine(new string(' ', 2 + 2 * bookmark.Indent) + bookmark.Title + DescribeTarget(document, bookmark));
      if (bookmark.Open) ShowBookmarks(document, bookmark);
    }
  }

  static string DescribeTarget(Document document, Bookmark bookmark) {
    try {
      var place = bookmark.ViewDestination;
      if (place != null) return ", page " + document.FindLabelForPageNum(place.PageNumber);
      var action = bookmark.Action;
      return action is URIAction ? ", " + ((URIAction)action).URI : "";
    } catch (LibraryException) {
      return ", to a place that is missing";
    }
  }

  static void ShowAttachments(Document document) {
    var files = document.Attachments.Select(file => string.Format("{0} ({1:N0} bytes)", file.FileName, file.FileSize));
    if (files.Any()) Show("Attachments", string.Join(", ", files));
  }

  static void ShowLayers(Document document) {
    var shown = document.OptionalContentContext;
    var layers = document.OptionalContentGroups.Select(g => g.Name + (shown.GetStateOfOCG(g) ? "" : " (hidden)"));
    if (layers.Any()) Show("Layers", string.Join(", ", layers));
  }

  static string DescribeProtection(Document document) {
    if (document.PermissionFlags == 0) return "none";
    var operations = new[] { PermOperation.Print, PermOperation.Copy, PermOperation.Modify, PermOperation.Annotate,
                             PermOperation.FillForms, PermOperation.Assemble, PermOperation.ChangeSecurity };
    var allowed = operations.Where(document.PermRequest).ToList();
    return "encrypted; allowed: " + (allowed.Count == 0 ? "reading" : string.Join(", ", allowed));
  }

  // Pages that look the same share a line.
  static void ShowPages(Document document) {
    int first = 0;
    string look = null;
    for (int i = 0; i <= document.NumPages; i++) {
      var next = i < document.NumPages ? DescribePage(document, i) : null;
      if (next == look) continue;
      if (look != null) Show("  " + (first + 1) + (i > first + 1 ? " to " + i : ""), look);
      first = i;
      look = next;
    }
  }

  static string DescribePage(Document document, int index) {
    using (var page = document.GetPage(index)) {
      var media = page.MediaBox;
      var text = media == null ? "without a size" : DescribeBox(media);
      if (page.Rotation != 0) text += ", turned by " + page.Rotation + "°";
      var boxes = new Dictionary<string, Rect> {
        { "crop box", page.CropBox },
        { "bleed box", page.BleedBox },
        { "trim box", page.TrimBox },
        { "art box", page.ArtBox },
      };
      foreach (var box in boxes) {
        bool isOwn = box.Value != null && (media == null || !box.Value.Equals(media));
        if (isOwn) text += ", " + box.Key + " " + DescribeBox(box.Value);
      }
      return text;
    }
  }

  static string DescribeBox(Rect box) {
    var corner = box.Left == 0 && box.Bottom == 0 ? "" : string.Format(" at {0:0.#}, {1:0.#}", box.Left, box.Bottom);
    return string.Format("{0:0.#} x {1:0.#} points{2}", box.Width, box.Height, corner);
  }

  // ---- A changed copy --------------------------------------------------------------------------------------------

  static void Write(Page page, string font, string line, double height) {
    var text = new Text();
    text.AddRun(new TextRun(line, new Font(font, FontCreateFlags.EmbedOnSave), new GraphicState(),
                            new TextState { FontSize = 20 }, new Matrix(1, 0, 0, 1, 72, height)));
    page.Content.AddElement(text);
  }

  static void SaveCopy(Document document, string path) {
    if (path != "" && Path.GetFullPath(path) == Path.GetFullPath(document.FileName)) {
      throw new ApplicationException(path + ": the copy would take the place of the original");
    }
    document.GetPage(0).Rotation += 90;
    using (var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 595, 842))) {
      Write(page, "Times-Roman", "A new page · Новая страница · Νέα σελίδα", 700);
      Write(page, "WenQuanYi Micro Hei", "新しいページ", 660);
      page.UpdateContent();
      document.BookmarkRoot.CreateNewChild(page, "The new page");
    }
    var changes = "with its first page turned, a new one at the end, and a bookmark to that";
    if (document.PermRequest(PermOperation.Modify)) {
      new FileAttachment(document, document.FileName);
      changes += "; the original is attached";
    }
    document.Save(SaveFlags.Full | SaveFlags.Copy, path);
    Console.WriteLine();
    Show("Copy", path + ", " + changes);
  }

  // ---- Text ------------------------------------------------------------------------------------------------------

  // Line by line, with a form feed behind each page.
  static void SaveText(Document document, string path) {
    using (var finder = new WordFinder(document))
    using (var text = new StreamWriter(path)) {
      for (int page = 0; page < document.NumPages; page++) {
        foreach (var word in finder.GetWordList(page)) {
          text.Write(word.Text);
          if (word.Attributes.HasFlag(WordAttributes.LastOnLine)) text.Write('\n');
          else if (word.Attributes.HasFlag(WordAttributes.SpaceAfter)) text.Write(' ');
        }
        text.Write('\f');
      }
    }
    Show("Text", path);
  }

  // ---- A picture -------------------------------------------------------------------------------------------------

  static void SavePicture(Document document, string path, int number) {
    if (number < 1 || number > document.NumPages) throw new ApplicationException("There is no page " + number);
    var page = document.Pages[number - 1];
    var parameters = new PageImageParams {
      HorizontalResolution = 150, VerticalResolution = 150, PageDrawFlags = DrawFlags.RegenerateAppearances,
      Smoothing = SmoothFlags.Text | SmoothFlags.LineArt | SmoothFlags.Images, ThinLineHeuristics = true };
    using (var image = page.GetImage(new Rect(), parameters)) image.Save(path, ImageType.PNG);
    Show("Picture", path + ", page " + number);
  }

  static int Main(string[] arguments) {
    using (var library = new Library()) {
      library.AllowOpeningXFA = true;
      try {
        if (arguments.Length == 0) {
          ShowLibrary(library);
          return 0;
        }
        using (var document = new Document(arguments[0])) {
          ShowDocument(document);
          if (arguments.Length > 1 && arguments[1].EndsWith(".txt")) SaveText(document, arguments[1]);
          else if (arguments.Length > 1 && arguments[1].EndsWith(".png")) {
            SavePicture(document, arguments[1], arguments.Length > 2 ? int.Parse(arguments[2]) : 1);
          }
          else if (arguments.Length > 1) SaveCopy(document, arguments[1]);
        }
        return 0;
      } catch (LibraryException error) {
        Console.Error.WriteLine(error.Message);
        return 1;
      }
    }
  }
}
