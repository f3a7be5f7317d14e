// Attachments and portfolios, as this library and as other readers see them.
using System;
using System.Collections.Generic;
using System.IO;
using System.Linq;
using Kestrion.Vxkl;
using Path = System.IO.Path;
using static Check;

static class Attachments {
  static string folder;

  static string In(params string[] names) { return Path.Combine(new[] { folder }.Concat(names).ToArray()); }

  static string Save(Document document) {
    document.Save(SaveFlags.Full | SaveFlags.Copy, In("copy.pdf"));
    return In("copy.pdf");
  }

  // ---- Attachments -------------------------------------------------------------------------------------------------

  // Names in many scripts, and contents of all sizes.
  static List<string> MakeFiles(int count) {
    var random = new Random(1);
    var words = new[] { "report", "Übersicht", "отчёт", "報告", "αναφορά", "تقرير", "דו״ח", "a b", "it's", "100%" };
    Directory.CreateDirectory(In("files"));
    var names = Enumerable.Range(0, count).Select(i => words[i % words.Length] + " " + i + ".bin").ToList();
    for (int i = 0; i < count; i++) {
      var bytes = new byte[i * i];
      random.NextBytes(bytes);
      File.WriteAllBytes(In("files", names[i]), bytes);
    }
    return names;
  }

  static void ReachOtherReadersAndComeBack() {
    var names = MakeFiles(200);
    using (var document = new Document()) {
      document.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 200));
      foreach (var name in names) new FileAttachment(document, In("files", name));
      Equal(true, document.GetNameTree("EmbeddedFiles").PDFDict.Contains("Kids"));  // several levels
      Directory.CreateDirectory(In("detached"));
      OutputOf("pdfdetach -enc UTF-8 -saveall -o " + In("detached") + " " + Save(document));
    }
    Equal("", OutputOf("diff -r " + In("files") + " " + In("detached") + " 2>&1"));

    var options = names.Select(name => "--add-attachment \"" + In("files", name) + "\" --");
    OutputOf("qpdf --empty " + string.Join(" ", options) + " " + In("attached.pdf"));
    Directory.CreateDirectory(In("saved"));
    using (var document = new Document(In("attached.pdf"))) {
      foreach (var attachment in document.Attachments) {
        attachment.SaveToFile(In("saved", attachment.FileName));
        Equal(new FileInfo(In("files", attachment.FileName)).Length, attachment.FileSize);
      }
    }
    Equal("", OutputOf("diff -r " + In("files") + " " + In("saved") + " 2>&1"));
  }

  // ---- Portfolios --------------------------------------------------------------------------------------------------

  static string DescribePortfolio(Document document) {
    var collection = document.Collection;
    var schema = collection.Schema;
    var fields = Enumerable.Range(0, schema.FieldsNumber).Select(schema.GetField).ToList();
    var lines = new List<string> {
      string.Join(", ", fields.Select(f => f.Name + (f.Visible ? "" : " hidden") + (f.Editable ? " editable" : ""))),
      "by " + string.Join(", ", collection.Sort.Select(item => item.Name + (item.Ascending ? "" : " descending"))),
    };
    var shown = fields.Where(field => field.Subtype == CollectionSchemaFieldSubtype.Text ||
                                      field.Subtype == CollectionSchemaFieldSubtype.Number);
    lines.AddRange(document.Attachments.Select(
        attachment => attachment.FileName + ": " +
                      string.Join(" ", shown.Select(field => field.Subtype == CollectionSchemaFieldSubtype.Text
                                                                 ? attachment.GetCollectionItemString(field)
                                                                 : attachment.GetCollectionItemNumber(field) + ""))));
    return string.Join("\n", lines);
  }

  static void PortfoliosHaveFieldsAndAnOrder(string path) {
    using (var document = new Document(path)) {
      Equal("Sender, Amount editable, Date, Size, Description hidden\nby amount descending\n" +
                "inner.pdf: Carl 99.5\nletter.txt: Ann 12\nnumbers.csv: Bob 7",
            DescribePortfolio(document));
      var place = new CollectionSchemaField("place", CollectionSchemaFieldSubtype.Text) { Name = "Ort", Visible = true };
      document.Collection.Schema.AddField(place);
      document.Collection.Schema.RemoveField(document.Collection.Schema.GetField("amount"));
      document.Collection.Sort = new[] { new CollectionSortItem("place", true), new CollectionSortItem("size", false) };
      document.Collection.ChangeCollectionViewMode(CollectionView.Details, CollectionSplit.Horizontal);
      foreach (var attachment in document.Attachments) attachment.SetCollectionItemString(place, "Łódź");
      const string changed = "Ort, Sender, Date, Size, Description hidden\nby place, size descending\n" +
                             "inner.pdf: Łódź Carl\nletter.txt: Łódź Ann\nnumbers.csv: Łódź Bob";
      Equal(changed, DescribePortfolio(document));
      using (var copy = new Document(Save(document))) Equal(changed, DescribePortfolio(copy));
      var seen = OutputOf("mutool show -g " + In("copy.pdf") + " trailer/Root/Collection");
      foreach (var part in new[] { "/S[/place/size]/A[true false]", "/View/D", "/Split<</Direction/H>>" }) {
        Equal(part, seen.Contains(part) ? part : seen);
      }
    }
  }

  // `data` is the folder of the test files.
  public static void Test(string data) {
    folder = Path.Combine(Path.GetTempPath(), "attachments." + Guid.NewGuid());
    Directory.CreateDirectory(folder);
    ReachOtherReadersAndComeBack();
    PortfoliosHaveFieldsAndAnOrder(Path.Combine(data, "portfolio-tiles-pikepdf.pdf"));
    Directory.Delete(folder, true);
  }
}
