// Makes documents whose bookmarks, labels, attachments, layers, annotations and tags lead to each other in any way, and
// walks and changes them. The bytes it gets decide what is where; they last for one document or for many.
#include <algorithm>
#include <exception>
#include <string>
#include <string_view>
#include <vector>

#include "annotations/link.h"
#include "annotations/text_markup.h"
#include "content/form.h"
#include "document/document.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "interop/streams.h"
#include "navigation/action.h"
#include "navigation/attachment.h"
#include "navigation/bookmark.h"
#include "navigation/collection.h"
#include "navigation/page_label.h"
#include "optionalcontent/configuration.h"
#include "optionalcontent/context.h"
#include "pdfobjects/trees.h"
#include "tests/model/support.h"

namespace {

// ---- Documents ------------------------------------------------------------------------------------------------------

class Writer {
 public:
  explicit Writer(std::string_view& choices) : choices_(choices) {}

  std::string Document() {
    std::string text = "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R";
    for (char const* const key :
         {"/Outlines ", "/Names ", "/PageLabels ", "/OCProperties ", "/Collection ", "/Dests ", "/AcroForm "}) {
      text += key + Reference();
    }
    text += "/StructTreeRoot<</K " + TagChildren() + "/RoleMap<</P/Sect/Sect/P>>";
    for (char const* const key : {"/ParentTree ", "/IDTree ", "/Namespaces "}) {
      if (Choose(2)) text += key + Reference();
    }
    text += "/ParentTreeNextKey " + Number() + ">>";
    text += ">> endobj 2 0 obj <</Type/Pages/Count " + Number() + "/Kids[3 0 R " + Reference() + " " + Reference() +
            "]>> endobj 3 0 obj " + Page() + " endobj\n";
    for (int i = 4; i < kObjects; i++) text += std::to_string(i) + " 0 obj " + Object() + " endobj\n";
    return text + "trailer <</Root 1 0 R/Info " + Reference() + ">>";
  }

 private:
  static constexpr int kObjects = 20;

  size_t Choose(size_t count) {
    if (choices_.empty()) return 0;
    uint8_t const byte = uint8_t(choices_.front());
    choices_.remove_prefix(1);
    return byte % count;
  }
  template <size_t count>
  std::string OneOf(char const* const (&texts)[count]) {
    return texts[Choose(count)];
  }

  std::string Reference() { return std::to_string(Choose(kObjects + 1)) + " 0 R"; }
  std::string Text() { return OneOf({"(a)", "(b)", "()", "<FEFF0416>", "(a\\000b)"}); }
  std::string Number() { return OneOf({"0", "1", "-1", "3", "2147483647", "1.5"}); }
  std::string Name() {
    return OneOf({"/GoTo", "/GoToR", "/URI", "/Launch", "/XYZ", "/FitH", "/FitR", "/D", "/r", "/OFF", "/And", "/Not",
                  "/OCMD", "/OCG", "/All"});
  }
  std::string Value(int level = 0) {
    switch (Choose(level < 3 ? 8 : 6)) {
      case 0:
        return Number();
      case 1:
        return Text();
      case 2:
        return Name();
      case 6: {
        std::string items;
        for (size_t i = Choose(6); i-- > 0;) items += Value(level + 1) + " ";
        return "[" + items + "]";
      }
      case 7: {
        std::string entries;
        for (size_t i = Choose(6); i-- > 0;) {
          entries += OneOf({"/D", "/S", "/F", "/EF", "/CI", "/OCGs", "/Order", "/AS", "/ON", "/VE", "/P", "/Type"}) +
                     " " + Value(level + 1);
        }
        return "<<" + entries + ">>";
      }
      default:
        return Reference();
    }
  }

  std::string References() {
    std::string text;
    for (size_t i = Choose(5); i-- > 0;) text += Reference() + " ";
    return "[" + text + "]";
  }
  std::string Page() {
    return "<</Type/Page/Parent " + Reference() + "/Annots" + References() + "/AA<</O " + Reference() +
           ">>/StructParents " + Number() + ">>";
  }

  std::string TagChildren() {
    std::string text;
    for (size_t i = Choose(6); i-- > 0;) {
      switch (Choose(6)) {
        case 0:
          text += Number() + " ";
          break;
        case 1:
          text += "<<" + OneOf({"/Obj ", "/MCID 2/Stm ", "/MCID 1/Pg "}) + Reference() + ">>";
          break;
        default:
          text += Reference() + " ";
      }
    }
    return "[" + text + "]";
  }
  std::string Tag() {
    std::string text = "<</S" + OneOf({"/P", "/Sect", "/Document", "/Table"}) + "/P " + Reference() + "/K ";
    text += Choose(4) ? TagChildren() : Value();
    if (Choose(2)) text += "/Pg 3 0 R";
    if (Choose(2)) text += "/ID" + Text() + "/A<</Headers[" + Text() + Text() + "]/NS " + Reference() + ">>";
    for (char const* const key : {"/Ref ", "/NS ", "/AF ", "/C "}) {
      if (!Choose(4)) text += key + Value(1);
    }
    return text + ">>";
  }

  std::string Annotation() {
    std::string entries;
    for (char const* const key : {"/Rect ", "/L ", "/QuadPoints ", "/Vertices ", "/InkList ", "/LE ", "/IC ", "/BS ",
                                  "/AP ", "/OC ", "/Popup "}) {
      if (Choose(2)) entries += key + (Choose(2) ? "[0 9 9 9 0 0 9 0]" : Value(1));
    }
    return "<</Subtype" +
           OneOf({"/Line", "/Polygon", "/PolyLine", "/Ink", "/Highlight", "/Underline", "/Link", "/FreeText",
                  "/Circle"}) +
           "/StructParent " + Number() + "/Contents" + Text() + "/A " + Reference() + entries + ">>";
  }

  std::string Object() {
    switch (Choose(16)) {
      case 0:
      case 1:
      case 2:
        return "<</Title" + Text() + "/First " + Reference() + "/Next " + Reference() + "/Parent " + Reference() +
               "/Count " + Number() + OneOf({"/Dest ", "/A "}) + Value(1) + ">>";
      case 3:
        return "<</EmbeddedFiles " + Reference() + "/Names[" + Text() + Reference() + Text() + Value() + "]/Nums[" +
               Number() + " " + Value() + "]" + OneOf({"", "/Kids"}) + References() + ">>";
      case 4:
        return "<</F" + Text() + "/EF<</F " + Reference() + ">>/CI " + Reference() + ">>";
      case 5:
        return "<</OCGs" + References() + "/D<</Order" + References() + "/OFF" + References() + "/RBGroups " + Value() +
               "/AS " + Value() + ">>/Configs" + References() + ">>";
      case 6:
        return "<</Length 1>> stream\n<\nendstream";
      case 7:
        return Page();
      case 8:
        return "<</Subtype/Widget/FT/Tx/T" + Text() + "/Parent " + Reference() + "/Kids" + References() +
               "/DA(/F 1 Tf)" + OneOf({"/Dest ", "/A ", "/Popup "}) + Value(1) + ">>";
      case 9:
        return "<</Fields" + References() + "/CO" + References() + "/DR<</Font<</F " + Reference() + ">>>>>>";
      case 10:
        return Annotation();
      case 11:
      case 12:
      case 13:
      case 14:
        return Tag();
      default:
        return Value();
    }
  }

  std::string_view& choices_;
};

// ---- What callers do with them --------------------------------------------------------------------------------------

// A step may be refused, but it must come to an end.
template <class Step>
void Try(Step step) {
  CoreErrorHandlerScope const scope;
  try {
    step();
  } catch (std::exception const&) {
  }
}

// Walks may be long, since hostile trees are deep, but each item comes once.
void Walk(CBookmark const& parent, int level = 0) {
  std::unique_ptr<CBookmark> item = parent.GetFirstChild();
  for (int i = 0; item && i < 30; i++, item = item->GetNext()) {
    Try([&] { item->ToString(); });
    Try([&] {
      auto const destination = item->GetViewDestination();
      if (destination) destination->SetZoom(2);
    });
    if (level < 30) Walk(*item, level + 1);
  }
}

void Walk(COptionalContentOrderArray const& order) {
  for (int32_t i = 0; i < order.GetLength(); i++) {
    auto const node = order.Get(i);
    if (auto const* const below = dynamic_cast<COptionalContentOrderArray const*>(node.get())) Walk(*below);
  }
}

void Walk(CPage page, CPage const& other) {
  for (int32_t i = 0; i < std::min(page.GetNumAnnotations(), 5); i++) {
    Try([&] {
      auto const found = page.GetAnnotation(i);
      if (!found) return;
      Try([&] { found->SetNormalAppearance(found->GenerateAppearance().get()); });
      if (auto const* const mark = dynamic_cast<CTextMarkupAnnotation*>(found.get())) mark->GetAnnotatedText(true);
      if (auto const* const link = dynamic_cast<CLinkAnnotation*>(found.get())) link->CopyTo(other, {1, 2});
    });
  }
  page.RemoveAnnotation(0);
}

void Use(CDocument& document, CDocument& other) {
  Try([&] { Walk(CPage(document, 0), CPage(other, 0)); });
  Try([&] { Walk(document.GetBookmarkRoot()); });
  Try([&] {
    CBookmark made = document.GetBookmarkRoot().CreateNewChild(u"new");
    if (auto const found = document.FindBookmark(u"a")) made.AddNextSibling(*found);
  });
  Try([&] {
    if (auto const found = document.FindBookmark(u"b")) found->Destroy();
  });
  Try([&] { other.GetBookmarkRoot().AddSubtree(document.GetBookmarkRoot(), u"copy"); });
  Try([&] { Walk(other.GetBookmarkRoot()); });

  for (int32_t i = 0; i < 6; i++) {
    Try([&] { other.InsertPages(PagePosition::Last, document, i % 3, 1, InsertFlags::WithBookmarks); });
  }
  Try([&] { document.InsertPages(0, document, 0, PagePosition::All, InsertFlags::None); });
  Try([&] { document.MovePage(PagePosition::Last, 0); });
  Try([&] { other.ReplacePages(1, document, 0, 1, true); });
  Try([&] { other.DeletePages(0, 1); });

  Try([&] { document.FindPageNumForLabel(u"a"); });
  Try([&] { document.SetPageLabels(document.GetPageLabels()); });
  Try([&] {
    CCollectionSchemaField const field(u"a", CollectionSchemaFieldSubtype::Text);
    for (auto const& attachment : document.GetAttachments()) {
      attachment->GetFileName();
      attachment->SetCollectionItemString(field, u"b");
    }
  });
  Try([&] {
    if (auto const collection = document.GetCollection()) collection->SetSort(collection->GetSort());
  });
  Try([&] { document.CreateNameTree(u"EmbeddedFiles").GetPDFDict(); });

  Try([&] { document.GetOptionalContentContext().ToString(); });
  Try([&] {
    for (COptionalContentConfig& config : document.GetOptionalContentConfigs()) {
      Try([&] { config.SetBaseState(BaseState::Off); });
      Try([&] { Walk(config.GetOrder()); });
    }
  });
  Try([&] { document.RemoveDuplicateOCG(); });
  Try([&] { document.RemoveOCG(document.GetOptionalContentGroups().at(0)); });
  Try([&] { document.SetInfo(u"Title", u"a"); });
  for (CDocument* const saved : {&document, &other}) {
    CDotNetStreamFile target;  // swallows all
    Try([&] { saved->Save(SaveFlags::Full | SaveFlags::Copy, &target); });
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size) {
  static CLibrary const library;
  std::string_view choices(reinterpret_cast<char const*>(data), size);
  do {
    Bytes file(Writer(choices).Document()), otherFile(Writer(choices).Document());
    Try([&] {
      CDocument document(&file), other(&otherFile);
      Use(document, other);
      document.Close();
      other.Close();
    });
  } while (!choices.empty());
  return 0;
}
