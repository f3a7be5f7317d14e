// What works on whole documents, one after the other: other programs must see the same page after each.
using System;
using System.IO;
using System.Linq;
using Kestrion.Vxkl;
using Action = System.Action;
using Path = System.IO.Path;
using static Check;

static class Services {
  static string folder;

  static string In(string name) { return Path.Combine(folder, name); }

  // At 288 dpi.
  static byte[] Look(string path) {
    var draw = path.EndsWith(".ps") ? "gs -q -dBATCH -dNOPAUSE -sDEVICE=ppmraw -dTextAlphaBits=4 -dGraphicsAlphaBits=4 -r288 -o "
                                    : "pdftoppm -r 288 -singlefile ";
    OutputOf(draw + (path.EndsWith(".ps") ? In("look.ppm") + " " + path : path + " " + In("look")));
    return File.ReadAllBytes(In("look.ppm"));
  }

  // The part of the pixels that are others at a glance.
  static double Difference(byte[] a, byte[] b) {
    int count = Math.Min(a.Length, b.Length) - 20;  // what is before them may have a comment
    return a.Skip(a.Length - count).Zip(b.Skip(b.Length - count), (x, y) => Math.Abs(x - y) > 40 ? 1.0 : 0).Average();
  }

  static void ConvertFlattenOptimizePrintAndArchive(string xps) {
    using (var document = new Document(xps, new XPSConvertParams())) {
      document.Watermark(new WatermarkTextParams { Text = "DRAFT", FontSize = 20 },
                         new WatermarkParams { Rotation = 45, Opacity = 0.5f, Scale = 1 });
      document.Save(In("converted.pdf"));
      var look = Look(In("converted.pdf"));
      Equal(true, look.Distinct().Count() > 3);

      Equal(1, document.FlattenTransparency(new FlattenTransparencyParams { InternalDPI = 300 }, 0, 0));
      Equal(false, document.Pages[0].HasTransparency(true));
      document.Save(In("flat.pdf"));
      new PDFOptimizer().Optimize(document, In("small.pdf"));
      var print = new PrintUserParams();
      print.PrintParams.SetPageSize = true;
      document.PrintToFile(print, In("printed.ps"));
      document.ExportAsPostScript(print, In("exported.ps"));
      using (var archive = document.CloneAsPDFADocument(PdfAType.A2b, new PDFAConvertParams())) {
        archive.Save(archive.RetrieveCloneAsPDFADocumentSaveFlags(), In("archive.pdf"));
      }
      using (var press = document.CloneAsPDFXDocument(PdfXType.X4, new PDFXConvertParams())) {
        press.Save(press.RetrieveCloneAsPDFXDocumentSaveFlags(), In("press.pdf"));
      }
      foreach (var name in new[] { "flat.pdf", "small.pdf", "printed.ps", "exported.ps", "archive.pdf", "press.pdf" }) {
        Equal(name + ": True", name + ": " + (Difference(look, Look(In(name))) < 0.01) );
      }
      Equal(true, OutputOf("pdfinfo -meta " + In("archive.pdf")).Contains("pdfaid:conformance"));
    }
  }

  static void Redact(string path) {
    using (var document = new Document(path)) {
      foreach (var word in new WordFinder(document).GetWordList(0)) {
        if (word.Text.Contains("section")) new Redaction(document.Pages[0], word.Quads) { OverlayText = "Not public" };
      }
      Equal(true, OutputOf("pdftotext -l 1 " + path + " -").Contains("section"));
      document.ApplyRedactions();
      document.Save(SaveFlags.Full | SaveFlags.Copy, In("public.pdf"));
    }
    var text = OutputOf("pdftotext -l 1 " + In("public.pdf") + " -");
    Equal("False True True", text.Contains("section") + " " + text.Contains("Not public") + " " + text.Contains("Heading"));
  }

  // Object 5 has an entry without a key, and object 7 is an odd list. Others read what can be read, and so does every
  // service.
  static void OneMalformedObjectStopsNothing() {
    File.WriteAllText(In("odd.pdf"), @"%PDF-1.7
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 300 200]>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots 7 0 R/Resources<</Font<</F 6 0 R>>/ExtGState<</G<</ca .5>>>>>>
>> endobj
4 0 obj <</Length 47>> stream
BT /G gs /F 20 Tf 1 0 0 rg (all is here) Tj ET
endstream endobj
5 0 obj <</Type/Annot/Subtype/Text/Rect[20 20 40 40]/Contents(x)/Name/Note 12>> endobj
6 0 obj <</Type/Font/Subtype/Type1/BaseFont/Helvetica>> endobj
7 0 obj [5 0 R 6 0A<}/A}])R] endobj
trailer <</Root 1 0 R>>");
    Action<Document, SaveFlags> save = (document, flags) => document.Save(SaveFlags.Full | SaveFlags.Copy | flags, In("new.pdf"));
    var toCmyk = new ColorConvertActions { Action = ConvertAction.Convert, ConvertProfile = ColorProfile.zqv9 };
    var services = new Action<Document>[] {
      document => save(document, SaveFlags.Linearized),
      document => { document.FlattenTransparency(); save(document, SaveFlags.None); },
      document => { document.ColorConvertPages(new ColorConvertParams(new[] { toCmyk })); save(document, SaveFlags.None); },
      document => {
        document.Watermark(new WatermarkTextParams { Text = "X", FontSize = 9 }, new WatermarkParams { Scale = 1 });
        save(document, SaveFlags.None);
      },
      document => new PDFOptimizer().Optimize(document, In("new.pdf")),
      document => {
        using (var archive = document.CloneAsPDFADocument(PdfAType.A2b, new PDFAConvertParams())) archive.Save(In("new.pdf"));
      },
    };
    foreach (var service in services) {
      using (var document = new Document(In("odd.pdf"))) service(document);
      Equal(true, OutputOf("pdftotext " + In("new.pdf") + " -").Contains("all is here"));
      File.Delete(In("new.pdf"));
    }
  }

  static void ArchivesNameTheirStandardAsLongAsTheyFollowIt(string corpus) {
    Func<float, Action<Document>> stamp = opacity => copy => copy.Watermark(
        new WatermarkTextParams { Text = "X", FontSize = 9 }, new WatermarkParams { Opacity = opacity, Scale = 1 });
    Action<Document> stampInGreek = copy => copy.Watermark(
        new WatermarkTextParams { Text = "\u0391\u03BD\u03C4\u03AF", FontSize = 9 }, new WatermarkParams { Scale = 1 });
    Action<Document> stampInInk = copy => copy.Watermark(
        new WatermarkTextParams { Text = "X", FontSize = 9, Color = new Color(0, 1, 0, 0) }, new WatermarkParams { Scale = 1 });
    Action<Document> attach = copy => new FileAttachment(copy, In("archive.pdf"));
    Action<Document> invoice = copy => copy.SetXMPMetadataProperty("urn:invoice#", "fx", "DocumentType", "INVOICE");
    Action<Document> trap = copy => copy.SetInfo("Trapped", "True");
    Action<Document> layer = copy => new OptionalContentGroup(copy, "Extra");
    Action<Document> stampForScreens = copy => copy.Watermark(
        new WatermarkTextParams { Text = "X", FontSize = 9 }, new WatermarkParams { ShowOnPrint = false, Scale = 1 });
    Action<Document> stampWithoutOutput = copy => {
      copy.Root["OutputIntents"] = null;
      stamp(1)(copy);
    };
    Action<Document> addScan = copy => {
      var page = copy.Pages[0];
      page.GetImage(new Rect(), new PageImageParams()).Save(In("scan.tif"), ImageType.TIFF);
      page.Content.AddElement(new Image(In("scan.tif"), copy));
      page.Content.AddElement(new Image(Path.Combine(corpus, "png-grey-16-bit.png"), copy));
      page.UpdateContent();
    };
    // A field with a font that is not embedded, since nothing was written in it.
    Func<string, Action<Document>> fillIn = text => copy => {
      Func<string, PDFName> name = word => new PDFName(word, copy, false);
      var font = new PDFDict(copy, true) { ["Type"] = name("Font"), ["Subtype"] = name("Type1"), ["BaseFont"] = name("Helvetica") };
      var field = new Annotation(copy.Pages[0], "Widget", new Rect(9, 9, 99, 29)).PDFDict;
      field["FT"] = name("Tx");
      field["DA"] = new PDFString("/Helv 9 Tf", copy, false, false);
      field["DR"] = new PDFDict(copy, false) { ["Font"] = new PDFDict(copy, false) { ["Helv"] = font } };
      field["V"] = new PDFString(text, copy, false, false);
    };
    // As the document had a hidden one before it was archived.
    Func<AnnotationFlags, Action<Document>> link = flags => copy => {
      new Annotation(copy.Pages[0], "Link", new Rect(9, 9, 99, 29)).Flags = flags;
    };
    Action<Document> linkWithoutPrint = link(AnnotationFlags.None), hiddenLink = link(AnnotationFlags.Hidden);
    // Its frame, which many papers have around each reference, would come onto paper.
    Action<Document> framedLink = copy => {
      linkWithoutPrint(copy);
      copy.Pages[0].Annotations[copy.Pages[0].Annotations.Count - 1].PDFDict["BS"] = new PDFDict(copy, false);
    };
    // Viewers show marks of kinds that they don't know, but for such.
    Action<Document> unseenMark = copy => {
      new Annotation(copy.Pages[0], "Odd", new Rect(9, 9, 99, 29)).Flags =
          AnnotationFlags.Invisible | AnnotationFlags.Print;
    };
    // Newer archives don't list the glyphs of their fonts, as the oldest must.
    Action<Document> appendNewer = copy => {
      using (var newer = new Document()) {
        newer.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 200));
        stamp(1)(newer);
        using (var other = newer.CloneAsPDFADocument(PdfAType.A2b, new PDFAConvertParams()))
          other.Save(other.RetrieveCloneAsPDFADocumentSaveFlags(), In("newer.pdf"));
      }
      using (var other = new Document(In("newer.pdf"))) copy.InsertPages(PagePosition.Last, other, 0, 1, InsertFlags.None);
    };
    // Its letters are drawings, which say nothing of what they mean: archives that want to know get a character for each.
    // Its text has the end of a line in it, which archives must write in another way.
    File.WriteAllText(In("drawn.pdf"), @"%PDF-1.7
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F 6 0 R>>>>>> endobj
4 0 obj <</Length 36>> stream
BT /F 20 Tf 9 9 Td (A" + "\r" + @") Tj ET%an end
endstream endobj
5 0 obj <</Length 25>> stream
900 0 d0 0 0 700 700 re f
endstream endobj
6 0 obj <</Type/Font/Subtype/Type3/FontBBox[0 0 0 0]/FontMatrix[.001 0 0 .001 0 0]/FirstChar 65/LastChar 65/Widths[900]
/Encoding<</Differences[65/g1]>>/CharProcs<</g1 5 0 R>>/Resources<<>>>> endobj
trailer <</Root 1 0 R>>");
    Action<Document> appendDrawn = copy => {
      using (var other = new Document(In("drawn.pdf"))) copy.InsertPages(PagePosition.Last, other, 0, 1, InsertFlags.None);
    };
    // With its look under the mouse, or none at all.
    Func<string, Action<Document>> appendField = entries => copy => {
      File.WriteAllText(In("field.pdf"), @"%PDF-1.7
1 0 obj <</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 7 0 R]>>>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/Annots[4 0 R 7 0 R]/Resources<</ExtGState<</G 6 0 R>>>>>> endobj
4 0 obj <</Subtype/Widget/T(a)/F 4/Rect[9 9 99 29]" + entries + @">> endobj
5 0 obj <</Subtype/Form/BBox[0 0 90 20]/Length 0>> stream
endstream endobj
6 0 obj <</TR/Identity>> endobj
7 0 obj <</Subtype/Widget/T(b)/F 4/Rect[9 99 99 129]" + entries + @">> endobj
8 0 obj <</N 5 0 R>> endobj
trailer <</Root 1 0 R>>");
      using (var other = new Document(In("field.pdf"))) copy.InsertPages(PagePosition.Last, other, 0, 1, InsertFlags.None);
    };
    var appendButton = appendField("/FT/Btn/AP 8 0 R");  // two with the same looks
    // With a change that is not written yet, and must not be by the save: so the page stays as it is.
    Action<Document> appendUnwritten = copy => {
      appendDrawn(copy);
      copy.Pages[1].Content.RemoveElement(0);
    };
    // In a font that every reader has, so that other documents only name it.
    Action<Document> write = copy => {
      var text = new Text();
      text.AddRun(new TextRun("Seen", new Font("Helvetica"), new GraphicState(), new TextState(), new Matrix(9, 0, 0, 9, 9, 9)));
      copy.Pages[0].Content.AddElement(text);
      copy.Pages[0].UpdateContent();
    };
    Action<Document> writeBesideGlass = copy => {
      write(copy);
      stamp(0.5f)(copy);
    };
    Action<Document> appendWritten = copy => {
      using (var other = new Document()) {
        other.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 200));
        write(other);
        other.Save(In("written.pdf"));
      }
      using (var other = new Document(In("written.pdf"))) copy.InsertPages(PagePosition.Last, other, 0, 1, InsertFlags.None);
    };
    // As office programs write pages: in groups, though nothing mixes.
    Action<Document> appendOffice = copy => {
      var group = new PDFDict(copy, false) { ["S"] = new PDFName("Transparency", copy, false) };
      copy.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 200)).PDFDict["Group"] = group;
    };
    // The newest archives say it in XMP alone.
    Action<Document> nameNewest = copy => {
      copy.SetXMPMetadataProperty("http://www.aiim.org/pdfa/ns/id/", "pdfaid", "part", "4");
      copy.SetInfo("Project", "North");
    };
    var cases = new[] {
      new { Type = PdfAType.A3b, Change = nameNewest, Follows = false },
      new { Type = PdfAType.A1b, Change = fillIn("Paris"), Follows = true },
      new { Type = PdfAType.A2b, Change = fillIn("Paris"), Follows = true },
      new { Type = PdfAType.A1b, Change = fillIn(""), Follows = true },  // emptied, it has a look still
      new { Type = PdfAType.A1b, Change = stamp(1), Follows = true },
      new { Type = PdfAType.A1b, Change = stampInGreek, Follows = true },
      new { Type = PdfAType.A1b, Change = stamp(0.5f), Follows = false },
      new { Type = PdfAType.A2b, Change = stamp(0.5f), Follows = true },
      new { Type = PdfAType.A2b, Change = (Action<Document>)(copy => new SquareAnnotation(copy.Pages[0], new Rect(9, 9, 99, 99))),
            Follows = true },  // it gets a look
      new { Type = PdfAType.A2b, Change = (Action<Document>)(copy => copy.Secure(Permissions.Print, "owner", "")),
            Follows = false },
      new { Type = PdfAType.A2b, Change = stampInInk, Follows = true },  // which its output does not define: it gets a profile
      new { Type = PdfAType.A1b, Change = addScan, Follows = true },
      new { Type = PdfAType.A1b, Change = appendField("/FT/Tx"), Follows = false },
      new { Type = PdfAType.A1b, Change = appendField("/FT/Tx/AP<</N 5 0 R/D 5 0 R>>"), Follows = true },
      new { Type = PdfAType.A2b, Change = appendField("/FT/Btn/A<</S/URI/URI(a:b)>>/AP<</N 5 0 R>>"), Follows = false },
      new { Type = PdfAType.A2b, Change = appendButton, Follows = true },
      new { Type = PdfAType.A1b, Change = appendOffice, Follows = true },
      new { Type = PdfAType.A2b, Change = attach, Follows = false },
      new { Type = PdfAType.A3b, Change = attach, Follows = true },
      new { Type = PdfAType.A3b, Change = invoice, Follows = true },
      new { Type = PdfAType.A1b, Change = trap, Follows = true },
      new { Type = PdfAType.A1b, Change = (Action<Document>)(copy => copy.SetInfo("CreationDate", "yesterday")), Follows = false },
      new { Type = PdfAType.A1b, Change = layer, Follows = false },
      new { Type = PdfAType.A2b, Change = layer, Follows = true },
      new { Type = PdfAType.A2b, Change = stampForScreens, Follows = false },
      new { Type = PdfAType.A2b, Change = stampWithoutOutput, Follows = true },  // it gets one
      new { Type = PdfAType.A2b, Change = linkWithoutPrint, Follows = true },
      new { Type = PdfAType.A2b, Change = hiddenLink, Follows = false },
      new { Type = PdfAType.A2b, Change = framedLink, Follows = false },
      new { Type = PdfAType.A2b, Change = unseenMark, Follows = false },
      new { Type = PdfAType.A1b, Change = appendNewer, Follows = true },
      new { Type = PdfAType.A2b, Change = appendDrawn, Follows = true },
      new { Type = PdfAType.A2u, Change = appendDrawn, Follows = true },
      new { Type = PdfAType.A2b, Change = appendUnwritten, Follows = false },
      new { Type = PdfAType.A1b, Change = write, Follows = true },
      new { Type = PdfAType.A2u, Change = write, Follows = true },
      new { Type = PdfAType.A1b, Change = writeBesideGlass, Follows = false },
      new { Type = PdfAType.A2b, Change = appendWritten, Follows = true },
    };
    using (var document = new Document()) {
      document.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 200));
      hiddenLink(document);
      foreach (var one in cases) {
        using (var clone = document.CloneAsPDFADocument(one.Type, new PDFAConvertParams())) {
          var flags = clone.RetrieveCloneAsPDFADocumentSaveFlags();
          clone.Save(flags | SaveFlags.Copy, In("archive.pdf"));
          using (var opened = new Document(In("archive.pdf")))
          using (var shrunk = new Document(In("archive.pdf"))) {
            foreach (var copy in new[] { clone, opened, shrunk }) {
              one.Change(copy);
              if (copy == shrunk) new PDFOptimizer().Optimize(copy, In("changed.pdf"));
              else copy.Save(SaveFlags.Full | SaveFlags.Compressed, In("changed.pdf"));
              Equal(one.Follows, OutputOf("pdfinfo -meta " + In("changed.pdf")).Contains("pdfaid:part"));
              if (one.Change == unseenMark)
                Equal(true, copy.Pages[0].Annotations[0].Flags.HasFlag(AnnotationFlags.Invisible));
              // Fonts are embedded for the standard's sake alone.
              if (one.Change == writeBesideGlass)
                Equal(true, OutputOf("pdffonts " + In("changed.pdf")).Contains("\nHelvetica "));
              // Which the standard wants of them.
              if (one.Change == attach && one.Follows) Equal(true, copy.Root["AF"] is PDFArray);
              if (one.Change == invoice || one.Change == trap) Equal(true, copy.XMPMetadata.Contains("pdfaProperty:name"));
              if (one.Change == appendButton) {
                foreach (int i in new[] { 0, 1 }) {  // a button has one for each of its states
                  var button = copy.Pages[1].Annotations[i].PDFDict;
                  Equal(true, ((PDFDict)((PDFDict)button["AP"])["N"])[((PDFName)button["AS"]).Value] is PDFStream);
                }
              }
              if (one.Change == stampWithoutOutput) Equal(true, copy.Root["OutputIntents"] is PDFArray);
              if (one.Type != PdfAType.A1b || !one.Follows) continue;
              foreach (var news in new[] { "/ObjStm", "/BitsPerComponent 16", "/TR" }) {  // of which it knows nothing
                Equal(false, File.ReadAllText(In("changed.pdf")).Contains(news));
              }
            }
          }
        }
      }
    }
  }

  // Archives may lack the font of invisible text, or of none, but not one of the same name that is seen and that nobody
  // has.
  static void ScansNameTheirStandardUntilTheirFontIsSeen() {
    const string idle = "0 Tr ET %";  // without any text
    foreach (string text in new[] { "3 Tr (A)", idle, "0 Tr () ", "0 Tr (A)" }) {  // that of the scan comes first
      File.WriteAllText(In(text + ".pdf"), @"%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R/Metadata 6 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>> endobj
4 0 obj <</Length 26>> stream
BT /F 9 Tf " + text + @" Tj ET
endstream endobj
5 0 obj <</Type/Font/Subtype/Type1/BaseFont/Nowhere/Encoding/WinAnsiEncoding>> endobj
6 0 obj <</Type/Metadata/Subtype/XML/Length 195>> stream
<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about=''
  xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/' pdfaid:part='1' pdfaid:conformance='B'/></rdf:RDF>
endstream endobj
7 0 obj <</CreationDate(yesterday)>> endobj
trailer <</Root 1 0 R/Info 7 0 R>>");
      using (var scan = new Document(In("3 Tr (A).pdf")))
      using (var other = new Document(In(text + ".pdf"))) {
        scan.InsertPages(PagePosition.Last, other, 0, 1, InsertFlags.None);
        scan.Save(SaveFlags.Full, In("changed.pdf"));
      }
      Equal(text[0] == '3' || text == idle, OutputOf("pdfinfo -meta " + In("changed.pdf")).Contains("pdfaid:part"));
    }
  }

  // Names of tags are written in another way there, and so must be the list that says what they mean.
  static void ArchivesKnowWhatTheTagsOfNewPagesMean() {
    foreach (string role in new[] { "Titel/H1", "#DCberschrift/H2", "#DCberschrift/H3" }) {
      File.WriteAllText(In(role.Substring(role.Length - 2) + ".pdf"), @"%PDF-1.7
1 0 obj <</Type/Catalog/Pages 2 0 R/MarkInfo<</Marked true>>/StructTreeRoot 5 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0/Resources<<>>>> endobj
4 0 obj <</Length 35>> stream
/P <</MCID 0>> BDC 0 0 9 9 re f EMC
endstream endobj
5 0 obj <</Type/StructTreeRoot/K 6 0 R/ParentTree<</Nums[0[6 0 R]]>>/RoleMap<</" + role + @">>>> endobj
6 0 obj <</S/" + role.Split('/')[0] + @"/P 5 0 R/Pg 3 0 R/K 0>> endobj
trailer <</Root 1 0 R>>");
    }
    using (var document = new Document(In("H1.pdf")))
    using (var copy = document.CloneAsPDFADocument(PdfAType.A2b, new PDFAConvertParams())) copy.Save(In("archive.pdf"));
    foreach (string added in new[] { "H2", "H3" }) {  // the second means something else by the same name
      using (var copy = new Document(In("archive.pdf")))
      using (var other = new Document(In(added + ".pdf"))) {
        copy.InsertPages(PagePosition.Last, other, 0, 1, InsertFlags.None);
        copy.Save(In("changed.pdf"));
      }
      File.Copy(In("changed.pdf"), In("archive.pdf"), true);
    }
    string tags = OutputOf("pdfinfo -struct " + In("changed.pdf"));
    foreach (string heading in new[] { "H1", "H2", "H3" }) Equal(true, tags.Contains(heading));
  }

  // The oldest archives are of a version that knows no such protection.
  static void ProtectedArchivesAreArchivesNoMore() {
    using (var document = new Document()) {
      document.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 200));
      using (var copy = document.CloneAsPDFADocument(PdfAType.A1b, new PDFAConvertParams())) {
        copy.Secure(Permissions.Print, "owner", "");
        copy.Save(In("protected.pdf"));
      }
      Equal(false, OutputOf("pdfinfo -meta " + In("protected.pdf")).Contains("pdfaid:part"));
    }
  }

  // What a form for print is archived with tells nothing about RGB, in which letters and notes come.
  static void ArchivesInInksTakeWhatIsInRgb() {
    using (var document = new Document()) {
      document.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 200));
      document.Watermark(new WatermarkTextParams { Text = "X", FontSize = 9, Color = new Color(0, 1, 0, 0) },
                         new WatermarkParams { Scale = 1 });
      foreach (var type in new[] { PdfAType.A1b, PdfAType.A2b }) {
        using (var copy = document.CloneAsPDFADocument(type, new PDFAConvertParams())) {
          copy.Save(copy.RetrieveCloneAsPDFADocumentSaveFlags() | SaveFlags.Copy, In("inks.pdf"));
        }
        using (var copy = new Document(In("inks.pdf"))) {
          var page = copy.Pages[0];
          var note = new SquareAnnotation(page, new Rect(9, 9, 99, 99)) { Color = new Color(1, 0, 0) };
          if (type == PdfAType.A1b) note.NormalAppearance = note.GenerateAppearance();
          copy.Watermark(new WatermarkTextParams { Text = "X", FontSize = 9, Color = new Color(1, 0, 0) },
                         new WatermarkParams { Scale = 1 });
          var group = new PDFDict(copy, false) { ["S"] = new PDFName("Transparency", copy, false),
                                                 ["CS"] = new PDFName("DeviceRGB", copy, false) };
          if (type != PdfAType.A1b) page.PDFDict["Group"] = group;
          copy.Save(SaveFlags.Full, In("changed.pdf"));
          Equal(true, OutputOf("pdfinfo -meta " + In("changed.pdf")).Contains("pdfaid:part"));
          if (type == PdfAType.A1b) Equal(true, note.PDFDict["C"] == null);  // which it allows with RGB output alone
          else Equal(true, ((PDFDict)page.PDFDict["Group"])["CS"] is PDFArray);
        }
      }
    }
  }

  static void CopiesForPrintNameTheirStandardAsLongAsTheyFollowIt() {
    using (var document = new Document()) {
      document.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 200));
      foreach (var lost in new[] { "", "Title", "CreationDate" }) {
        bool follows = lost == "";
        using (var copy = document.CloneAsPDFXDocument(PdfXType.X4, new PDFXConvertParams())) {
          copy.Save(copy.RetrieveCloneAsPDFXDocumentSaveFlags() | SaveFlags.Copy, In("press.pdf"));
        }
        using (var copy = new Document(In("press.pdf"))) {
          copy.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 100));
          copy.Pages[0].ArtBox = new Rect(0, 0, 200, 100);  // as many programs write it beside the other
          copy.Watermark(new WatermarkTextParams { Text = "X", FontSize = 9, Color = new Color(1, 0, 0) },
                         new WatermarkParams { Scale = 1 });
          copy.InfoDict["ModDate"] = new PDFString("1/2/2027", copy, false, false);  // no date in PDF; saving renews it
          if (!follows) copy.InfoDict[lost] = lost == "Title" ? null : copy.InfoDict["ModDate"];
          copy.Save(SaveFlags.Full, In("changed.pdf"));
          if (follows) Equal(true, copy.Pages[1].PDFDict["TrimBox"] is PDFArray);  // which each page has there
          if (follows) Equal(true, copy.Pages[0].PDFDict["ArtBox"] == null);       // and no other
          Equal(follows, OutputOf("pdfinfo -meta " + In("changed.pdf")).Contains("PDF/X-4"));
        }
      }
    }
  }

  // They may have no information dictionary.
  static void TheNewestArchivesTellAndTakeTheirTitleInXmpAlone() {
    File.WriteAllText(In("newest.pdf"), @"%PDF-2.0
1 0 obj <</Type/Catalog/Pages 2 0 R/Metadata 4 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]>> endobj
4 0 obj <</Type/Metadata/Subtype/XML/Length 316>> stream
<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about=''
  xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/' pdfaid:part='4' pdfaid:rev='2020'
  xmlns:dc='http://purl.org/dc/elements/1.1/'><dc:creator><rdf:Seq><rdf:li>Ada</rdf:li></rdf:Seq></dc:creator></rdf:Description></rdf:RDF>
endstream endobj
trailer <</Root 1 0 R>>");
    Action<Document>[] changes = {
      document => document.Title = "Files of 2026",
      document => document.SetXMPMetadataProperty("http://purl.org/dc/elements/1.1/", "dc", "title", "Files of 2026"),
      document => document.XMPMetadata = document.XMPMetadata.Replace("<dc:creator>",
          "<dc:title><rdf:Alt><rdf:li xml:lang='x-default'>Files of 2026</rdf:li></rdf:Alt></dc:title><dc:creator>"),
    };
    foreach (var change in changes) {
      using (var document = new Document(In("newest.pdf"))) {
        change(document);
        Equal("Files of 2026 by Ada", document.Title + " by " + document.Author);
        document.Save(SaveFlags.Full, In("changed.pdf"));
      }
      string packet = OutputOf("pdfinfo -meta " + In("changed.pdf"));
      Equal(true, packet.Contains("pdfaid:part") && packet.Contains("Files of 2026"));
    }
  }

  // New content has no tags, by which people get it who don't see it.
  static void TaggedDocumentsNameTheirStandardAsLongAsAllHasTags() {
    var cases = new[] {
      new { Change = (Action<Document>)(document => document.Title = "Report"), Follows = true },
      new { Change = (Action<Document>)(document => document.Title = ""), Follows = false },
      new { Change = (Action<Document>)(document => document.Pages[0].Rotation = 90), Follows = true },
      new { Change = (Action<Document>)(document => document.Pages[0].PDFDict["Tabs"] = null), Follows = false },
      new { Change = (Action<Document>)(document => document.Secure(Permissions.Print, "owner", "")), Follows = false },
      new { Change = (Action<Document>)(document => document.Secure(Permissions.ExtractForAccessibility, "owner", "")),
            Follows = true },
      new { Change = (Action<Document>)(document => document.DeletePages(1, 1)), Follows = true },
      new { Change = (Action<Document>)(document => document.CreatePage(PagePosition.Last, new Rect(0, 0, 9, 9))),
            Follows = false },
      new { Change = (Action<Document>)(document => document.InsertPages(PagePosition.Last, document, 0, 1, InsertFlags.None)),
            Follows = true },
      new { Change = (Action<Document>)(document => {  // its pages may have tags, but nobody knows how good they are
              using (var other = new Document(In("tagged.pdf"))) {
                document.ReplacePages(0, other, 0, 1, true);
              }
            }), Follows = false },
      new { Change = (Action<Document>)(document => document.Watermark(
                new WatermarkTextParams { Text = "DRAFT", FontSize = 9 }, new WatermarkParams { Scale = 1 })), Follows = true },
      new { Change = (Action<Document>)(document => {
              var place = new Quad(new Point(9, 99), new Point(99, 99), new Point(9, 9), new Point(99, 9));
              new Redaction(document.Pages[0], new[] { place }) { OverlayText = "Not public" };
              document.ApplyRedactions();
            }), Follows = true },
      new { Change = (Action<Document>)(document => ((PDFDict)document.Root["StructTreeRoot"])["K"] = null),
            Follows = false },
      new { Change = (Action<Document>)(document => {  // the title goes, and the headings below it are left
              var top = (PDFDict)((PDFDict)document.Root["StructTreeRoot"])["K"];
              ((PDFArray)top["K"]).RemoveAt(0);
            }), Follows = false },
      new { Change = (Action<Document>)(document => document.BookmarkRoot.CreateNewChild(document.Pages[0], "Start")),
            Follows = true },
      new { Change = (Action<Document>)(document => new SquareAnnotation(document.Pages[0], new Rect(9, 9, 99, 99))),
            Follows = false },
      new { Change = (Action<Document>)(document => {
              var text = new Text();
              text.AddRun(new TextRun("New", new Font("DejaVu Sans"), new GraphicState(), new TextState(),
                                      new Matrix(9, 0, 0, 9, 9, 9)));
              document.Pages[0].Content.AddElement(text);
              document.Pages[0].UpdateContent();
            }), Follows = false },
    };
    using (var document = new Document()) {
      document.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 200));
      document.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 200));
      var resources = new PDFDict(document, true) {  // with a font that no page uses
        ["Font"] = new PDFDict(document, true) { ["F1"] = new PDFDict(document, true) } };
      foreach (var page in document.Pages) {
        page.PDFDict["Resources"] = resources;
        page.PDFDict["Tabs"] = new PDFName("S", document, false);
      }
      var top = new PDFDict(document, true) { ["S"] = new PDFName("Document", document, false) };
      var headings = new PDFArray(document, false);
      foreach (var type in new[] { "H1", "H2" }) {
        headings.Add(new PDFDict(document, true) { ["S"] = new PDFName(type, document, false), ["P"] = top });
      }
      top["K"] = headings;
      document.Root["StructTreeRoot"] = new PDFDict(document, true) { ["K"] = top };
      // Somebody has signed it.
      var look = new PDFStream(new MemoryStream(System.Text.Encoding.ASCII.GetBytes("0 0 9 9 re f")), document, null);
      var box = new PDFArray(document, false);
      foreach (int side in new[] { 0, 0, 9, 9 }) box.Add(new PDFInteger(side, document, false));
      look.Dict["Subtype"] = new PDFName("Form", document, false);
      look.Dict["BBox"] = box;
      var annotations = new PDFArray(document, false);
      annotations.Add(new PDFDict(document, true) {
          ["Type"] = new PDFName("Annot", document, false), ["Subtype"] = new PDFName("Widget", document, false),
          ["FT"] = new PDFName("Sig", document, false), ["TU"] = new PDFString("Seller", document, false, false),
          ["Rect"] = box, ["AP"] = new PDFDict(document, false) { ["N"] = look }, ["V"] = new PDFDict(document, true) });
      document.Pages[0].PDFDict["Annots"] = annotations;
      document.Title = "Summary";
      document.SetXMPMetadataProperty("http://www.aiim.org/pdfua/ns/id/", "pdfuaid", "part", "1");
      document.InfoDict["Title"] = null;  // which some programs write into XMP alone
      document.Save(SaveFlags.Full, In("tagged.pdf"));
    }
    var ways = new Action<Document>[] {
      document => document.Save(SaveFlags.Full, In("changed.pdf")),
      document => new PDFOptimizer().Optimize(document, In("changed.pdf")),
    };
    foreach (var one in cases) {
      foreach (var save in ways) {
        using (var document = new Document(In("tagged.pdf"))) {
          one.Change(document);
          save(document);
          Equal(one.Follows, OutputOf("pdfinfo -meta " + In("changed.pdf")).Contains("pdfuaid:part"));
        }
      }
    }

    // What the file never had is not lost.
    File.WriteAllText(In("untitled.pdf"), @"%PDF-1.7
1 0 obj <</Type/Catalog/Pages 2 0 R/Metadata 4 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]>> endobj
4 0 obj <</Type/Metadata/Subtype/XML/Length 175>> stream
<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about=''
  xmlns:pdfuaid='http://www.aiim.org/pdfua/ns/id/' pdfuaid:part='1'/></rdf:RDF>
endstream endobj
trailer <</Root 1 0 R>>");
    using (var document = new Document(In("untitled.pdf"))) {
      document.Author = "Ada";
      document.Save(SaveFlags.Full, In("changed.pdf"));
    }
    Equal(true, OutputOf("pdfinfo -meta " + In("changed.pdf")).Contains("pdfuaid:part"));
  }

  static bool HasInk(byte[] picture) { return picture.Skip(100).Any(sample => sample < 128); }

  // Printing asks for it only when it is told to.
  static void WatermarksMayBeForScreenOrPaperAlone() {
    foreach (bool isForScreen in new[] { true, false }) {
      foreach (bool asks in new[] { false, true }) {
        using (var document = new Document()) {
          var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 60, 60));
          document.Watermark(new WatermarkTextParams { Text = "X", FontSize = 60 },
                             new WatermarkParams { ShowOnScreen = isForScreen, ShowOnPrint = !isForScreen, Scale = 1 });
          var print = new PrintUserParams();
          print.PrintParams.SetPageSize = true;
          print.PrintParams.ApplyOCGPrintOverrides = asks;
          document.PrintToFile(print, In("mark.ps"));
          var found = HasInk(page.GetImage(page.MediaBox).Data) + " " + HasInk(Look(In("mark.ps")));
          Equal(isForScreen + " " + (isForScreen != asks), found);
        }
      }
    }
  }

  // A black square in the middle of a page.
  static void PlatesMayBeInvertedAndHaveMarks() {
    using (var document = new Document()) {
      var page = document.CreatePage(PagePosition.Last, new Rect(0, 0, 200, 200));
      var square = new Kestrion.Vxkl.Path { PaintOp = PaintOp.Fill };
      square.AddRect(new Point(50, 50), 100, 100);
      page.Content.AddElement(square);
      page.UpdateContent();
      Func<Action<SeparationParams>, byte[]> plate = change => {
        using (var file = File.Create(In("plate.ps"))) {
          var parameters = new SeparationParams(new[] { new SeparationPlate(page.ListInks()[3], file) });
          change(parameters);
          page.MakeSeparations(parameters);
        }
        return Look(In("plate.ps"));
      };
      byte[] plain = plate(p => {}), inverted = plate(p => p.InvertPlates = true);
      byte[] marked = plate(p => p.PageMarksToEmit = PageMarks.Trim | PageMarks.Registration);
      Func<byte[], int> middle = picture => picture[picture.Length / 2 + 1200];
      Equal("0 255 0", middle(plain) + " " + middle(inverted) + " " + middle(marked));
      Func<byte[], int> ink = picture => picture.Count(sample => sample < 128);
      Equal(true, ink(marked) > ink(plain) + 100);
    }
  }

  // `corpus` holds the files of other programs.
  public static void Test(string corpus) {
    folder = Path.Combine(Path.GetTempPath(), "services." + Guid.NewGuid());
    Directory.CreateDirectory(folder);
    ConvertFlattenOptimizePrintAndArchive(Path.Combine(corpus, "../data/xps-packages/square.xps"));
    Redact(Path.Combine(corpus, "page-labels-latex.pdf"));
    OneMalformedObjectStopsNothing();
    ArchivesNameTheirStandardAsLongAsTheyFollowIt(corpus);
    ScansNameTheirStandardUntilTheirFontIsSeen();
    CopiesForPrintNameTheirStandardAsLongAsTheyFollowIt();
    TheNewestArchivesTellAndTakeTheirTitleInXmpAlone();
    TaggedDocumentsNameTheirStandardAsLongAsAllHasTags();
    WatermarksMayBeForScreenOrPaperAlone();
    PlatesMayBeInvertedAndHaveMarks();
    ArchivesInInksTakeWhatIsInRgb();
    ArchivesKnowWhatTheTagsOfNewPagesMean();
    ProtectedArchivesAreArchivesNoMore();
    Directory.Delete(folder, true);
  }
}
