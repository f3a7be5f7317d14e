#include "annotations/free_text.h"

#include <algorithm>
#include <cmath>

#include "annotations/appearance.h"
#include "annotations/line_endings.h"
#include "content/container.h"
#include "content/text.h"
#include "engine/api/zuridid_write.h"
#include "framework/core_text.h"
#include "framework/exceptions.h"

namespace {

FeatureLevels const kFreeText{
    {{1.6, {"LE", "BS", "RD", "BE", "IT", "CL"}}, {1.5, {"DS", "RC"}}, {1.4, {"Q"}}},
    1.3,
    "Specialized annotations (e.g., circle, square, line, etc.) cannot be set to a version below 1.3"};

constexpr char16_t kOtherFont[] = u"Helvetica";  // where the machine lacks the one that a file names

struct FoundText {
  std::unique_ptr<CTextRun> run;
  CMatrix place;  // of the form that it lies in, if that is another one
};

// The first text that has letters, also within marked content and other forms, as looks have it.
FoundText FindText(CContent const& content, int level = 0) {
  constexpr int kMostLevels = 10;
  FoundText found;
  for (int32_t i = 0; i < content.GetNumElements() && !found.run && level < kMostLevels; i++) {
    std::unique_ptr<CElement> element = content.GetElement(i);
    if (auto const* const container = dynamic_cast<CContainer const*>(element.get())) {
      found = FindText(*container->GetContent(), level + 1);
    } else if (auto const* const form = dynamic_cast<CForm const*>(element.get())) {
      found = FindText(*form->GetContent(), level + 1);
      found.place = CMatrix::Multiply(found.place, form->GetMatrix());
    } else if (auto const text = As<CText>(std::move(element)); text && text->GetNumberOfRuns()) {
      found.run = std::make_unique<CTextRun>(text->GetRun(0));
    }
  }
  return found;
}

// From the foot of its letters as far up as its size, as it is seen on the page: the matrices count, and how the form
// is fitted into the annotation.
CPoint HeightOf(FoundText const& text, CForm const& form, CRect const& rect) {
  CMatrix const matrix = form.GetMatrix();
  CPoint const up = CPoint(0, text.run->GetTextState().GetFontSize())
                        .DistanceTransform(text.run->GetMatrix())
                        .DistanceTransform(text.place)
                        .DistanceTransform(matrix);
  std::vector<CPoint> const corners = ReadPoints(Qor::GetByKey(form.GetStream().GetQorObj(), "BBox"));
  if (corners.size() < 2) return up;
  CRect const box = CRect(corners[0].H, corners[0].V, corners[1].H, corners[1].V).Transform(matrix);
  auto const scale = [](double wanted, double size) {
    constexpr double kRounded = 0.05;  // as the numbers of files are
    return size > 0 && wanted > 0 && std::abs(wanted - size) > kRounded ? wanted / size : 1;
  };
  return {up.H * scale(rect.GetWidth(), box.GetWidth()), up.V * scale(rect.GetHeight(), box.GetHeight())};
}

// Some programs say that they fill the box with the color of the text, but do not.
bool HidesText(CColor const& background, CColor const& text) {
  constexpr double kSame = 0.02;
  auto const partsOf = [](CColor const& color) {
    std::vector<double> const parts = color.GetValue();
    return parts.size() == 1 ? std::vector<double>(3, parts[0]) : parts;
  };
  std::vector<double> const one = partsOf(background), other = partsOf(text);
  return std::equal(one.begin(), one.end(), other.begin(), other.end(),
                    [](double a, double b) { return std::abs(a - b) < kSame; });
}

// What is typed right onto the page has no border unless it says so.
bool LacksBorder(QorObj annotation) {
  QorObj const intent = Qor::GetByKey(annotation, "IT");
  if (Qor::TypeOf(intent) != ObjectType::Name || Qor::HasKey(annotation, "BS") || Qor::HasKey(annotation, "Border")) {
    return false;
  }
  Atom const name = Qor::GetNameAtom(intent);
  return name == Core::MakeAtom("FreeTextTypewriter") || name == Core::MakeAtom("FreeTextTypeWriter");
}

constexpr double kGap = 0.5;  // between border and text

// That leaves room for a line of text between two of them.
double WidestBorder(double height, double fontSize) {
  constexpr double kFirstLine = 0.85;  // from the top to the baseline
  return std::max((height - kFirstLine * fontSize) / 2 - kGap, 0.0);
}

// Beneath a box at the origin.
bool LosesLines(CText const& text) {
  int32_t const runs = text.GetNumberOfRuns();
  return runs > 0 && text.GetRun(runs - 1).GetMatrix().V < 0;
}

// From a box at the origin, as text sees it that is turned so often to the left, to the box on the page.
CMatrix Turned(int quarterTurns, CRect const& box) {
  switch (quarterTurns) {
    case 1:
      return {0, 1, -1, 0, box.URx, box.LLy};
    case 2:
      return {-1, 0, 0, -1, box.URx, box.URy};
    case 3:
      return {0, -1, 1, 0, box.LLx, box.URy};
    default:
      return {1, 0, 0, 1, box.LLx, box.LLy};
  }
}

// The rectangle without what the annotation keeps free around its text, such as for the line of a callout.
CRect TextBoxOf(CAnnotation const& annotation) {
  CRect const rect = annotation.GetRect();
  std::vector<CPoint> const margins = ReadPoints(Qor::GetByKey(annotation.Dictionary(), "RD"));
  if (margins.size() != 2) return rect;
  auto const& [left, top] = margins[0];
  auto const& [right, bottom] = margins[1];
  bool const hasRoom =
      std::min({left, top, right, bottom}) >= 0 && left + right < rect.GetWidth() && top + bottom < rect.GetHeight();
  return hasRoom ? CRect(rect.LLx + left, rect.LLy + bottom, rect.URx - right, rect.URy - top) : rect;
}

// From what the text is about to its box.
void AddCallout(CAnnotation const& annotation, Appearance& appearance) {
  std::vector<CPoint> const points = ReadPoints(Qor::GetByKey(annotation.Dictionary(), "CL"));
  if (points.size() < 2) return;
  CPath line;
  AddLines(line, points);
  appearance.Add(line, PaintOp::Stroke);
  AddLineEnding(appearance, ReadLineEnding(annotation.Dictionary(), 0), points[1], points[0]);
}

}  // namespace

// ---- The look -------------------------------------------------------------------------------------------------------

class CFreeTextAnnotation::Implementation : public CAnnotationImpl {
 public:
  using CAnnotationImpl::CAnnotationImpl;
  std::optional<TextLook> look;
};

CFreeTextAnnotation::CFreeTextAnnotation(CPage const& page, CoreAnnotation annotation)
    : BorderedAnnotation(Disposable::New<Implementation>(page, page, annotation)) {}

CFreeTextAnnotation::CFreeTextAnnotation(CPage const& page, CRect const& rect, WString const& defaultAppearance,
                                         int32_t index)
    : CFreeTextAnnotation(page, AddNew(page, StringToWString(AnnotationSubtype::FreeText), rect, index)) {
  SetDefaultAppearance(defaultAppearance);
  SetColor(CColor(1, 1, 0));
}

CFreeTextAnnotation::TextLook& CFreeTextAnnotation::Look() const {
  auto const own = WrappedSharedPtr<Implementation>(implementation_).operator->();
  if (!own->look) own->look = ReadLook();
  return *own->look;
}

CFreeTextAnnotation::TextLook CFreeTextAnnotation::ReadLook() const {
  TextLook look;
  if (std::unique_ptr<CForm> const form = GetNormalAppearance()) {
    if (FoundText const text = FindText(*form->GetContent()); text.run) {
      constexpr double kQuarterTurn = 1.5707963267949;
      CPoint const height = HeightOf(text, *form, GetRect());
      look.face = text.run->GetFont().GetName();
      if (double const size = std::hypot(height.H, height.V); size > 0) look.size = size;
      look.isSizeWanted = false;
      look.color = text.run->GetGraphicState()->GetFillColor();
      look.quarterTurns = static_cast<int>(std::lround(std::atan2(-height.H, height.V) / kQuarterTurn)) & 3;
      return look;
    }
  }
  CoreDefaultAppearanceRecord record;
  if (!RARuziv::GetDefaultAppearance(GetCoreAnnotation(), &record)) return look;
  look.color = CColor(record.color);
  if (record.font == Atom::None) return look;
  look.face = AtomToWString(record.font);
  if (record.fontSize > 0) look.size = record.fontSize;
  look.isSizeWanted = record.fontSize > 0;  // 0 is one that fits
  return look;
}

WString CFreeTextAnnotation::GetDefaultAppearance() const {
  int32_t count = 0;
  char const* const bytes = Qor::GetStringBytes(Qor::GetByKey(Dictionary(), "DA"), &count);
  return bytes ? StringToWString(std::string_view(bytes, count)) : WString();
}
void CFreeTextAnnotation::SetDefaultAppearance(WString const& appearance) {
  std::string const bytes = WStringToString(appearance);
  Qor::PutByKey(Dictionary(), "DA",
                Qor::NewString(Qor::GetStore(Dictionary()), false, bytes.data(), static_cast<int32_t>(bytes.size())));
}

TextAlign CFreeTextAnnotation::GetQuadding() const {
  return static_cast<TextAlign>(Qor::GetInteger(Qor::GetByKey(Dictionary(), "Q")));
}
void CFreeTextAnnotation::SetQuadding(TextAlign align) {
  Qor::PutByKey(Dictionary(), "Q", Qor::NewInteger(Qor::GetStore(Dictionary()), false, static_cast<int32_t>(align)));
}

FeatureLevels const* CFreeTextAnnotation::OwnLevels() const { return &kFreeText; }

// ---- The appearance -------------------------------------------------------------------------------------------------

std::unique_ptr<CForm> CFreeTextAnnotation::GenerateAppearance() const {
  std::optional<Appearance> appearance = Appearance::Of(*this);
  if (!appearance) return nullptr;
  CRect const box = TextBoxOf(*this);
  TextLook const& look = Look();
  WString const contents = GetContents();
  CGraphicState& border = appearance->State();
  if (LacksBorder(Dictionary())) border.SetWidth(0);
  if (!contents.empty()) {
    double const across = look.quarterTurns % 2 ? box.GetWidth() : box.GetHeight();
    border.SetWidth(std::min(border.GetWidth(), WidestBorder(across, look.size)));
  }
  double const line = appearance->LineWidth();
  appearance->SetLineColor(CColor(0, 0, 0));
  AddCallout(*this, *appearance);
  CPath background;
  background.AddRect({box.LLx + line, box.LLy + line}, box.GetWidth() - 2 * line, box.GetHeight() - 2 * line);
  std::unique_ptr<CColor> const color = FindInteriorColor();
  if (!color || !HidesText(*color, look.color)) appearance->Add(background, PaintOp::Fill);
  appearance->AddBorder(box, PaintOp::Stroke);

  if (contents.empty()) return appearance->MakeForm();
  if (look.face.empty()) throw BadInput("A font name must be specified");
  CheckFontSize(look.size);
  CGraphicState colors;
  colors.SetFillColor(look.color);
  if (auto const effects = MakeEffects(*this)) colors.SetExtendedGraphicState(effects.get());
  CoreGraphicStateRecord const state = colors.GetPDEGraphicState();

  double const inset = appearance->HasLine() ? line + kGap : 0;
  double width = std::max(box.GetWidth() - 2 * inset, 0.0), height = std::max(box.GetHeight() - 2 * inset, 0.0);
  if (look.quarterTurns % 2) std::swap(width, height);
  CoreTextBoxRecord place;
  place.left = 0;
  place.top = height;
  place.width = width + 0.1;  // boxes that are made for their text are as wide as that, but for rounding
  place.fontSize = look.size;
  place.align = GetQuadding();
  place.state = &state;
  auto const set = [&](WString const& face) {
    return CoreReference<CoreElement>(ZURIdidWrite::CreateTextInBox(CoreText(contents).Get(), MakeAtom(face), &place));
  };
  CoreReference<CoreElement> text = set(look.face);
  WString const face = text.Get() || look.isFaceWanted ? look.face : kOtherFont;
  if (!text.Get() && !look.isFaceWanted) text = set(face);
  if (!text.Get()) {
    throw Coded<BadInput>(EngineError::FontMissing, "The specified font could not be found.", look.face);
  }
  CText drawn(std::move(text));
  constexpr double kStep = 0.97, kLeast = 0.5;  // of the size
  for (double size = look.size; !look.isSizeWanted && LosesLines(drawn) && size > kLeast * look.size;) {
    place.fontSize = size *= kStep;
    if (CText smaller(set(face)); !LosesLines(smaller)) drawn = std::move(smaller);
  }
  CRect const inner(box.LLx + inset, box.LLy + inset, box.URx - inset, box.URy - inset);
  CMatrix const toPage = Turned(look.quarterTurns, inner);
  // Setting the matrix of the whole text would turn each line, but not the way from one to the next.
  for (int32_t i = 0; i < drawn.GetNumberOfRuns(); i++) {
    CTextRun run = drawn.GetRun(i);
    run.SetMatrix(CMatrix::Multiply(run.GetMatrix(), toPage));
  }
  appearance->Add(drawn);
  // There, all of them share a font.
  return appearance->MakeForm(FindDocument(RARuziv::GetPageDocument(GetPage().GetCorePage())).get());
}
