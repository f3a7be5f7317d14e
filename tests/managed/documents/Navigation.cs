// Outlines of other programs' files, walked, edited and saved, as this library and as another reader see them.
using System;
using System.Collections.Generic;
using System.IO;
using System.Linq;
using System.Text.RegularExpressions;
using Kestrion.Vxkl;
using Path = System.IO.Path;
using static Check;

static class Navigation {
  static string folder;

  // ---- What is seen: a line for each bookmark with its page, and with zoom and place where it has them ------------

  static List<string> Lines(Document document) { return Lines(document, document.BookmarkRoot).ToList(); }

  static IEnumerable<string> Lines(Document document, Bookmark parent) {
    foreach (var bookmark in parent.Children) {
      yield return (!bookmark.HasChildren() ? "|" : bookmark.Open ? "-" : "+") +
          new string('\t', bookmark.Indent + 1) + '"' + bookmark.Title + "\"\t" + Target(document, bookmark);
      foreach (var line in Lines(document, bookmark)) yield return line;
    }
  }

  static string Target(Document document, Bookmark bookmark) {
    var action = bookmark.Action;
    if (action is URIAction) return ((URIAction)action).URI;
    var place = bookmark.ViewDestination;
    if (place == null) return "(null)";
    var target = "#page=" + (place.PageNumber + 1);
    if (place.FitType != FitType.XYZ) return target;
    var page = document.GetPage(place.PageNumber);
    var box = page.CropBox ?? page.MediaBox;
    return target + Numbers(place.Zoom * 100, place.Left - box.Left, box.Top - place.Top);
  }

  static string Numbers(double? zoom, double? fromLeft, double? fromTop) {
    Func<double?, string> text = value => value == null || double.IsNaN(value.Value) ? "-" : value.Value.ToString("0.0");
    return " " + text(zoom == 0 ? 100 : zoom) + " " + text(fromLeft) + " " + text(fromTop);
  }

  // The same by another reader.
  static List<string> SavedLines(Document document) {
    var path = Path.Combine(folder, "copy.pdf");
    document.Save(SaveFlags.Full | SaveFlags.Copy, path);
    var output = Regex.Replace(OutputOf("mutool show " + path + " outline"), "&view.*", "");
    output = Regex.Replace(output, "&zoom=(.*),(.*),(.*)", match => {
      Func<int, double> number = i => {
        var text = match.Groups[i].Value;
        return text == "nan" ? double.NaN : double.Parse(text);
      };
      return Numbers(number(1), number(2), number(3));
    });
    return output.Split(new[] { '\n' }, StringSplitOptions.RemoveEmptyEntries).ToList();
  }

  static void Same(List<string> expected, List<string> actual, string about) {
    Equal(about + "\n" + string.Join("\n", expected), about + "\n" + string.Join("\n", actual));
  }

  // ---- What is done ------------------------------------------------------------------------------------------------

  static string WithZoom(string line, int percent) {
    return Regex.Replace(line, " [^ ]+( [^ ]+ [^ ]+)$", " " + percent + ".0$1");
  }

  static void EditedOutlinesLookTheSameElsewhere(Document document, string name) {
    var lines = Lines(document);
    var root = document.BookmarkRoot;
    var first = root.FirstChild;
    first.Title = "Глава 1 – 第一章";
    lines[0] = Regex.Replace(lines[0], "\".*\"", "\"Глава 1 – 第一章\"");
    var place = first.ViewDestination;
    if (place != null) {
      place.Zoom = 2;
      lines[0] = WithZoom(lines[0], 200);
    }
    var last = root.CreateNewChild(document.GetPage(document.NumPages - 1), "نهاية");
    first.AddPreviousSibling(last);
    lines.Insert(0, "|\t\"نهاية\"\t#page=" + document.NumPages + " 100.0 0.0 0.0");
    last.CreateNewSibling("URI").Action = new URIAction("https://example.org/", false);
    lines.Insert(1, "|\t\"URI\"\thttps://example.org/");
    Same(lines, Lines(document), name);
    Same(lines, SavedLines(document), name);
    using (var copy = new Document(Path.Combine(folder, "copy.pdf"))) Same(lines, Lines(copy), name);

    if (place == null) return;
    document.GetPage(place.PageNumber).Rotation += 90;
    lines = SavedLines(document);
    place.Zoom = 3;
    lines[2] = WithZoom(lines[2], 300);
    Same(lines, SavedLines(document), name + " with a turned page");

    foreach (var bookmark in root.Children) using (bookmark) bookmark.Destroy();
    Equal(false, root.HasChildren());
  }

  // The numbers in the file are those of the page before it is turned.
  static void DestinationsKeepTheirSides() {
    using (var document = new Document()) {
      var page = document.CreatePage(PagePosition.BeforeFirst, new Rect(0, 0, 300, 400));
      foreach (var rotation in new[] { 0, 90, 180, 270 }) {
        page.Rotation = rotation;
        var place = new ViewDestination(document, 0, FitType.XYZ, left: 100, top: 200);
        Equal("100 200 null", Sides(place));
        place.Left = 50;
        place.Top = null;
        Equal("50 null null", Sides(place));
        var rectangle = new ViewDestination(document, 0, FitType.FitR, 10, 40, 30, 20);
        rectangle.Left = 5;
        Equal("5 20 30 40", Sides(rectangle));
        var isUpright = rotation % 180 == 0;
        var across = isUpright ? new ViewDestination(document, 0, FitType.FitH, top: 70)
                               : new ViewDestination(document, 0, FitType.FitH, left: 70);
        Equal("70", Sides(across));
        Equal(70.0, isUpright ? across.Top : across.Left);
      }
    }
  }

  static string Sides(ViewDestination place) {
    return string.Join(" ", place.PDFArray.Skip(2).Select(item => (item as PDFInteger)?.Value.ToString() ?? "null"));
  }

  static void PageLabelsAreSaved() {
    var path = Path.Combine(folder, "labels.pdf");
    using (var document = new Document()) {
      for (int i = 0; i < 5; i++) document.CreatePage(PagePosition.Last, new Rect(0, 0, 100, 100));
      document.PageLabels = new[] { new PageLabel(0, PageLabelStyle.LowerRoman),
                                    new PageLabel(2, PageLabelStyle.Decimal, "Ä-", 9) };
      document.Save(SaveFlags.Full, path);
    }
    using (var document = new Document(path)) {
      Equal("i ii Ä-9 Ä-10 Ä-11", string.Join(" ", Enumerable.Range(0, 5).Select(document.FindLabelForPageNum)));
      Equal("Ä-11", document.FindLabelForPageNum(PagePosition.Last));
      Equal(1, document.PageLabels[0].EndPageIndex);
    }
  }

  public static void Test(IEnumerable<string> files) {
    folder = Path.Combine(Path.GetTempPath(), "navigation." + Guid.NewGuid());
    Directory.CreateDirectory(folder);
    int edited = 0;
    foreach (var path in files) {
      Document document = null;
      if (ErrorOf(() => document = new Document(path)) != "none") continue;
      using (document) {
        if (!document.BookmarkRoot.HasChildren()) continue;
        EditedOutlinesLookTheSameElsewhere(document, Path.GetFileName(path));
        edited++;
      }
    }
    Equal(true, edited > 0);
    DestinationsKeepTheirSides();
    PageLabelsAreSaved();
    Directory.Delete(folder, true);
  }
}
