#include <algorithm>
#include <utility>

#include "engine/base/names.h"
#include "engine/content/all_content.h"
#include "engine/content/shown_codes.h"
#include "engine/content/transparency.h"
#include "engine/document/pages.h"
#include "engine/standards/conforming.h"
#include "engine/standards/font_faults.h"
#include "engine/structure/layer_parts.h"

namespace {

class Inspection : private Sink {
 public:
  Inspection(Document& document, Standard standard)
      : document_(document), standard_(standard), outputColors_(OutputColors(document, standard)) {}

  std::vector<std::string> LookAt(std::vector<QorObj> const& objects) {
    for (QorObj const object : objects) {
      ForEachContainer(object, [&](QorObj container) {
        LookAtObject(container);
        if (HasEntry(container, Names::AA)) Add("Something happens in it by itself");
      });
    }
    LookAtForm();
    LookAtLayers();
    return std::move(faults_);
  }

  std::vector<std::string> Run() {
    LookAtObjects();
    LookAtForm();
    LookAtLayers();
    LookAtFonts();
    LookAtPages();
    RunAllContent(document_, *this);
    if (standard_.IsForArchives() && states_.most > SavedStates::kMost)
      Add("Its content saves more than 28 graphics states within each other");
    return std::move(faults_);
  }

 private:
  void Add(std::string fault) { faults_.push_back(std::move(fault)); }

  // ---- Objects ------------------------------------------------------------------

  void LookAtObjects() {
    size_t const count = ForEachSaved(document_, [&](QorObj container) { LookAtObject(container); });
    constexpr size_t kMostObjects = 8'388'607;
    if (count > kMostObjects) Add("It has more than 8,388,607 objects");
    if (!standard_.IsForArchives() && !HasEntry(document_.Store().Catalog(), Names::OutputIntents))
      Add("It does not say for which output its colors are");
  }

  void LookAtObject(QorObj container) {
    LookAtContainer(container);
    EnumerateEntries(container, [&](QorObj key, QorObj value) {
      if (!IsArray(container)) LookAtName(key);
      LookAtValue(value);
      return true;
    });
  }

  void LookAtContainer(QorObj container) {
    if (IsArray(container)) {
      LookAtLength(static_cast<size_t>(CountItems(container)));
      Atom const family = GetName(GetItem(container, 0));
      int32_t const mostInks = standard_.IsOld() ? 8 : 32;
      if (family == Names::DeviceN && CountItems(GetItem(container, 1)) > mostInks) Add("It mixes too many inks");
      return;
    }
    if (standard_.kind == Standard::A1) {
      constexpr int kMostEntries = 4095;
      int entries = 0;
      EnumerateEntries(container, [&](QorObj, QorObj) { return ++entries <= kMostEntries; });
      if (entries > kMostEntries) Add("A dictionary is too long");
    }
    if (TypeOf(container) == ObjectType::Stream) {
      if (HasEntry(container, Names::F)) Add("A stream lies in another file");
      if (standard_.IsForArchives() && GetBoolean(GetEntry(container, Names::Interpolate))) {
        Add("An image wants to be smoothed");
      }
      if (standard_.IsOld() && HasFineSamples(container)) Add("An image has samples of 16 bits");
      QorObj const filters = GetEntry(container, Names::Filter);
      for (int32_t i = 0; i < std::max(CountItems(filters), 1); i++) {
        Atom const filter = GetName(IsArray(filters) ? GetItem(filters, i) : filters);
        bool const isTooNew = (standard_.IsOld() && IsOneOf(filter, {"JPXDecode"})) ||
                              (standard_.IsOld() && !standard_.IsForArchives() && IsOneOf(filter, {"JBIG2Decode"}));
        if (isTooNew || (filter != Atom::Empty && !IsAllowedFilter(filter))) {
          Add("A stream is packed by " + std::string(AtomText(filter)));
        }
      }
      return;
    }
    if (IsForbiddenAction(container, standard_)) Add("It has a forbidden action");
  }

  void LookAtForm() {
    QorObj const form = GetEntry(document_.Store().Catalog(), Names::AcroForm);
    if (GetBoolean(GetEntry(form, Names::NeedAppearances))) Add("Its form leaves to viewers what fields look like");
    if (HasEntry(form, Names::XFA)) Add("It has an XFA form");
  }

  void LookAtLayers() {
    if (standard_.IsOld() && HasEntry(document_.Store().Catalog(), Names::OCProperties)) Add("It has layers");
    for (QorObj const one : LayerConfigurations(document_)) {
      if (HasEntry(one, Names::AS)) Add("It has layers that only screens show, or only printers");
    }
  }

  void LookAtLength(size_t array) {
    if (standard_.kind == Standard::A1 && array > kLongestOldArray) Add("An array is too long");
  }

  void LookAtName(QorObj name) {
    if (AtomText(GetName(name)).size() > kLongestName) Add("A name is too long");
  }

  void LookAtValue(QorObj value) {
    ObjectType const type = TypeOf(value);
    if (type == ObjectType::Name) LookAtName(value);
    if (type == ObjectType::String && GetString(value).size() > LongestString(standard_)) Add("A text is too long");
    if (type == ObjectType::Real && IsOddReal(GetDouble(value), standard_)) Add("A number is too large");
  }

  // ---- Fonts and pages ----------------------------------------------------------------------------------------------

  void LookAtFonts() {
    std::vector<QorObj> const fonts = FontsOf(document_);
    ShownCodes const shown(document_, fonts);
    for (QorObj const font : fonts) {
      std::vector<FontCode> const& codes = shown.Of(font);
      bool const isIdle = codes.empty() && !shown.IsSeen(font);  // judges count empty texts, too
      if (isIdle && standard_.IsForArchives()) continue;
      bool const isUntold = standard_.needsCharacters && !TellsCharacters(font, codes);
      if (!isUntold && Font::Of(font)->Type() == FontKind::Type3) continue;
      std::string const fault =
          isUntold ? "does not say which characters its letters are" : FaultOf(font, codes, standard_);
      // Archives may lack fonts of invisible text, but not those of the same name that others bring.
      std::string const kind = shown.IsSeen(font) ? "The font " : "The unseen font ";
      if (!fault.empty()) Add(kind + Font::Of(font)->Name() + " " + fault);
    }
  }

  void LookAtPages() {
    Pages& pages = document_.Part<Pages>();
    for (int32_t i = 0; i < pages.Count(); i++) {
      QorObj const page = pages.At(i);
      std::string const name = "Page " + std::to_string(i + 1);
      if (GetName(GetEntry(page, Names::Type)) != Names::Page) Add(name + " is something else, too");
      for (Atom const key : {Names::MediaBox, Names::CropBox}) {
        std::optional<Box> const box = ReadBox(pages.Attribute(page, key));
        if (box ? !IsSheet(*box) : key == Names::MediaBox) Add(name + " is too small or too large");
      }
      bool const isGroup = GetName(GetEntry(GetEntry(page, Names::Group), Names::S)) == Names::Transparency;
      if (standard_.IsOld() && (isGroup || HasTransparency(document_, page, true))) Add(name + " has transparency");
      EnumerateItems(GetEntry(page, Names::Annots), [&](QorObj annotation) {
        std::string const fault = FaultOfAnnotation(annotation, standard_);
        if (!fault.empty()) Add(name + " has an annotation " + fault);
        return true;
      });
    }
  }

  // ---- Content ------------------------------------------------------------------------------------------------------

  // How many components colors have on the output; 0: the document does not say.
  static int OutputColors(Document& document, Standard standard) {
    int found = 0;
    EnumerateEntries(GetEntry(document.Store().Catalog(), Names::OutputIntents), [&](QorObj, QorObj intent) {
      bool const isForPress = GetName(GetEntry(intent, Names::S)) == MakeAtom("GTS_PDFX");  // whatever archives want
      if (isForPress && standard.IsForArchives()) return true;
      QorObj const profile = GetEntry(intent, Names::DestOutputProfile);
      constexpr int kInks = 4;  // of print shops, which may know the output by its name
      if (!found)
        found = IsNull(profile) && !standard.IsForArchives() ? kInks : GetInteger(GetEntry(profile, Names::N));
      return true;
    });
    return found;
  }

  void LookAtColor(std::string_view space, GraphicState const& state) {
    if (space.substr(0, 1) == "/") space.remove_prefix(1);
    bool const isGray = space == "DeviceGray" || space == "G", isRgb = space == "DeviceRGB" || space == "RGB",
               isCmyk = space == "DeviceCMYK" || space == "CMYK";
    if (!isGray && !isRgb && !isCmyk) return;
    int const components = isGray ? 1 : isRgb ? 3 : 4;
    if (isGray ? outputColors_ != 0 : outputColors_ == components) return;
    if (state.defaults && state.defaults->Of(components)) return;
    Add("It has colors in " + std::string(space) + ", which its output does not define");
  }

  // Whether a press has all that the space consists of, and what it shows in the place of inks that are missing.
  static bool IsOfInks(QorObj space, int depth = 0) {
    Atom const family = GetName(IsArray(space) ? GetItem(space, 0) : space);
    if (IsOneOf(family, {"DeviceRGB", "RGB", "CalRGB", "CalGray", "Lab", "ICCBased"})) return false;
    constexpr int kDeepest = 8;
    if (!IsArray(space) || depth > kDeepest) return true;
    QorObj const colorants = GetEntry(GetItem(space, 4), Names::Colorants);
    return IsOfInks(GetItem(space, IsOneOf(family, {"Separation", "DeviceN"}) ? 2 : 1), depth + 1) &&
           EnumerateEntries(IsDictionary(colorants) ? colorants : QorObj(),
                            [&](QorObj, QorObj ink) { return IsOfInks(ink, depth + 1); });
  }

  // Of what content paints with: programs may keep others for themselves.
  void LookAtSpace(QorObj space, GraphicState const& state) {
    if (standard_.kind == Standard::X1a && !IsOfInks(space)) Add("It has colors that cannot be turned into inks");
    bool const isInk = IsOneOf(GetName(GetItem(space, 0)), {"Separation", "DeviceN"});
    if (isInk) LookAtColor(AtomText(GetName(GetItem(space, 2))), state);  // by which screens show it
  }

  void LookAtPaint(Color const& color, GraphicState const& state) {
    LookAtSpace(color.Space()->Object(), state);
    if (color.Pattern() && color.Pattern()->IsShading())
      LookAtSpace(GetEntry(GetEntry(color.Pattern()->Object(), Names::Shading), Names::ColorSpace), state);
  }

  unsigned Wishes() const override { return kHidden | kOperators | kImages | kShadings; }
  bool BeginForm(PlacedForm const&) override { return false; }
  void TakeShading(PaintedShading const& shading) override {
    LookAtSpace(GetEntry(shading.shading, Names::ColorSpace), shading.state);
  }
  void TakeOperator(Operator const& op) override {
    if (op.info.Does(OperatorInfo::kSetsFill)) LookAtPaint(op.state.fill, op.state);
    if (op.info.Does(OperatorInfo::kSetsStroke)) LookAtPaint(op.state.stroke, op.state);
    if (op.name == "rg" || op.name == "RG") LookAtColor("RGB", op.state);
    if (op.name == "k" || op.name == "K") LookAtColor("CMYK", op.state);
    if (op.name == "g" || op.name == "G") LookAtColor("G", op.state);
    if ((op.name == "cs" || op.name == "CS") && !op.operands.empty()) LookAtColor(op.operands.back().text, op.state);
    if (!op.info.IsKnown()) Add("Its content has the unknown operator " + std::string(op.name.substr(0, 40)));
    LookAtLength(op.operands.size());
    for (syntax::Token const& operand : op.operands) {
      if (!IsOdd(operand, standard_)) continue;
      bool const isNumber = operand.kind == syntax::TokenKind::Number,
                 isReference = operand.kind == syntax::TokenKind::Keyword;
      Add("Its content has a " + (isNumber      ? "number out of range: " + std::string(operand.text.substr(0, 40))
                                  : isReference ? std::string("reference to an object")
                                                : std::string("name or text that is too long")));
    }
    states_.Take(op);
  }
  void TakeRest(Range) override { Add("Its content ends with something that is no operator"); }
  void TakeImage(ShownImage const& image) override {
    QorObj const dictionary = image.inlineImage ? image.inlineImage->dictionary : image.stream;
    for (char const* const key : {"CS", "ColorSpace"}) {
      QorObj const space = GetEntry(dictionary, KeyIn(dictionary, key));
      LookAtColor(AtomText(GetName(space)), image.state);
      LookAtColor(AtomText(GetName(GetItem(space, 1))), image.state);  // of an indexed one
      QorObj const named = GetEntry(GetEntry(image.resources, Names::ColorSpace), GetName(space));
      LookAtSpace(IsNull(named) ? space : named, image.state);
    }
    if (!image.inlineImage) return;
    std::string const fault = FaultOf(*image.inlineImage);
    if (!fault.empty()) Add(fault);
  }

  Document& document_;
  Standard const standard_;
  int const outputColors_;
  std::vector<std::string> faults_;
  SavedStates states_;
};

}  // namespace

bool IsSheet(Box const& box) {
  constexpr double kLeast = 3, kMost = 14400;
  return std::min(box.Width(), box.Height()) >= kLeast && std::max(box.Width(), box.Height()) <= kMost;
}

std::vector<std::string> FindFaults(Document& document, Standard standard) {
  return Inspection(document, standard).Run();
}

std::vector<std::string> FindFaults(Document& document, std::vector<QorObj> const& objects, Standard standard) {
  return Inspection(document, standard).LookAt(objects);
}
