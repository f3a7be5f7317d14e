#include "engine/xps/xps.h"

#include "engine/api/extensions.h"
#include "engine/base/names.h"
#include "engine/base/tables.h"
#include "engine/base/text.h"
#include "engine/document/date.h"
#include "engine/document/metadata.h"
#include "engine/document/pages.h"
#include "engine/fonts/font_dictionary.h"
#include "engine/syntax/lexer.h"
#include "engine/xps/conversion.h"
#include "engine/xps/geometry.h"

namespace {

constexpr double kPointsPerUnit = 0.75;  // 1/96 inch

class Converter {
 public:
  Converter(XpsPackage& package, Document& document, XpsPictureQuality const& quality)
      : package_(package), conversion_(package, document, quality) {}

  void Run() {
    std::vector<std::string> const sequences = package_.Related("/", "/fixedrepresentation");
    if (sequences.empty()) Fail(EngineError::Damaged, "The file is no XPS package.");
    XpsXml const sequence(sequences[0], package_.Read(sequences[0]));
    for (XpsElement const reference : XpsChildren(sequence.Root())) {
      if (NameOf(reference) != "DocumentReference") continue;
      AddDocument(XpsPackage::Resolve(sequence.Part(), AttributeOf(reference, "Source")));
    }
    ForgetKnownXpsObjects(conversion_.document);
    if (pages_.empty()) Fail(EngineError::Damaged, "The XPS package has no pages.");
    conversion_.document.Part<Pages>().Insert(0, pages_);
    conversion_.links.Write(conversion_.document);
    AddInformation();
  }

 private:
  void AddDocument(std::string const& part) {
    XpsXml const document(part, package_.Read(part));
    conversion_.links.StartDocument(part);
    for (XpsElement const content : XpsChildren(document.Root())) {
      if (NameOf(content) != "PageContent") continue;
      conversion_.CountElement();
      AddPage(XpsPackage::Resolve(part, AttributeOf(content, "Source")));
      for (XpsElement const targets : XpsChildren(content)) {
        for (XpsElement const target : XpsChildren(targets)) {
          conversion_.links.AddPageTarget(AttributeOf(target, "Name"));
        }
      }
    }
    for (std::string const& structure : package_.Related(part, "/documentstructure")) {
      if (!package_.Has(structure)) continue;
      conversion_.links.AddOutline(structure, XpsXml(structure, package_.Read(structure)).Root());
    }
  }

  void AddPage(std::string const& part) {
    XpsXml const xml(part, package_.Read(part));
    conversion_.CountRead(xml);
    XpsDictionary resources(xml.Part(), nullptr);
    XpsNode const page{xml.Root(), &resources};
    if (page.Name() != "FixedPage") page.Refuse("it is no page");
    if (XpsNode const list = page.Property("Resources").node) AddXpsResources(conversion_, list, resources);
    double const width = XpsNumber(page.Attribute("Width"), 0), height = XpsNumber(page.Attribute("Height"), 0);
    if (!(width > 0) || !(height > 0)) page.Refuse("it has no size");

    Document& document = conversion_.document;
    QorDoc const store = document.Store().Handle();
    QorObj const object = NewDictionary(store, Indirect::Yes);
    pages_.push_back(object);
    double const top = height * kPointsPerUnit;
    conversion_.links.StartPage(part, object, top);
    XpsContent content(document, Matrix(), {0, 0, width * kPointsPerUnit, top});
    content.Transform({kPointsPerUnit, 0, 0, -kPointsPerUnit, 0, top});
    ShowXpsChildren(conversion_, content, page);
    conversion_.links.AddPageTarget(page.Attribute("Name"));
    conversion_.patterns.clear();

    PutEntry(object, Names::Type, NewName({}, Names::Page));
    PutEntry(object, Names::MediaBox, NewBox({}, {0, 0, width * kPointsPerUnit, top}));
    PutEntry(object, Names::Resources, content.Resources());
    PutEntry(object, Names::Contents, NewFlateStream(store, content.Text()));
    bool const mayMixColors =
        HasEntry(content.Resources(), Names::ExtGState) || HasEntry(content.Resources(), Names::XObject);
    if (mayMixColors) PutEntry(object, Names::Group, NewFromText("<</S/Transparency/CS/DeviceRGB>>"));
  }

  void AddInformation() {
    static constexpr struct {
      std::string_view element;
      Atom key;
      bool isDate;
    } kEntries[] = {
        {"title", Names::Title, false},         {"creator", Names::Author, false},
        {"subject", Names::Subject, false},     {"keywords", Names::Keywords, false},
        {"created", Names::CreationDate, true}, {"modified", Names::ModDate, true},
    };
    std::vector<InfoEntry> found;
    for (std::string const& part : package_.Related("/", "/core-properties")) {
      if (!package_.Has(part)) continue;
      XpsXml const xml(part, package_.Read(part));
      for (XpsElement const property : XpsChildren(xml.Root())) {
        std::string_view const text = property.text().get();
        for (auto const& entry : kEntries) {
          if (NameOf(property) != entry.element || text.empty()) continue;
          found.push_back({entry.key, Utf8ToUtf16(entry.isDate ? XmpDateToPdf(text) : std::string(text))});
        }
      }
    }
    DescribeDocument(conversion_.document, found);
  }

  XpsPackage& package_;
  XpsConversion conversion_;
  std::vector<QorObj> pages_;
};

}  // namespace

Document& ConvertXps(std::unique_ptr<File> file, XpsPictureQuality const& quality) {
  XpsPackage package(std::move(file));
  struct Release {
    void operator()(Document* document) const { document->Release(); }
  };
  std::unique_ptr<Document, Release> document(&Document::Create());
  Converter(package, *document, quality).Run();
  return *document.release();
}

XpsPictureQuality ReadXpsSettings(std::string_view text) {
  XpsPictureQuality quality;
  double* present = nullptr;
  syntax::Lexer lexer(text);
  while (syntax::Token const token = lexer.Next()) {
    if (token.text == "/ColorImageDict") present = &quality.color;
    if (token.text == "/GrayImageDict") present = &quality.gray;
    if (token.kind == syntax::TokenKind::DictionaryEnd) present = nullptr;
    if (token.text != "/QFactor") continue;
    syntax::Token const number = lexer.Next();
    if (present && number.kind == syntax::TokenKind::Number) *present = number.Number();
  }
  return quality;
}

void FillXpsSlots() {
  Fill(DOV2OZU::Start, [] {
    SetTableReady(Table::DOV2OZU, true);
    return Bool16{1};
  });
  Fill(DOV2OZU::ConvertXps, [](CoreMap settings, void*, CorePath path, void*, CoreDoc* result, void*) {
    if (!result) Fail(EngineError::BadArgument);
    std::u16string const* const file = FindText(settings, "PDFSettings");
    XpsPictureQuality const quality = file ? ReadXpsSettings(BytesOnDisk(PathToUtf8(*file))) : XpsPictureQuality();
    *result = ConvertXps(std::make_unique<File>(nullptr, path, FileOpenMode::Read), quality).Handle();
  });
  Fill(DOV2OZU::End, [] { SetTableReady(Table::DOV2OZU, false); });
}
