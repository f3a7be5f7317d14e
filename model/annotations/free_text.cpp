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

// The first text that has letters, also within marked content, as forms have it.
std::unique_ptr<CTextRun> FindRun(CContent const& content, int level = 0) {
  constexpr int kMostLevels = 10;
  for (int32_t i = 0; i < content.GetNumElements(); i++) {
    std::unique_ptr<CElement> element = content.GetElement(i);
    std::unique_ptr<CTextRun> run;
    if (auto const* const container = dynamic_cast<CContainer const*>(element.get());
        container && level < kMostLevels) {
      run = FindRun(*container->GetContent(), level + 1);
    } else if (auto const text = As<CText>(std::move(element)); text && text->GetNumberOfRuns()) {
      run = std::make_unique<CTextRun>(text->GetRun(0));
    }
    if (run) return run;
  }
  return nullptr;
}

// As it is seen on the page: the matrices count, and how the form is fitted into the annotation.
double SizeOf(CTextRun const& run, CForm const& form, CRect const& rect) {
  std::vector<CPoint> const corners = ReadPoints(Qor::GetByKey(form.GetStream().GetQorObj(), "BBox"));
  if (corners.size() < 2) return run.GetTextState().GetFontSize();
  CMatrix const matrix = form.GetMatrix();
  CRect const box = CRect(corners[0].H, corners[0].V, corners[1].H, corners[1].V).Transform(matrix);
  auto const scale = [](double wanted, double size) {
    constexpr double kRounded = 0.05;  // as the numbers of files are
    return size > 0 && wanted > 0 && std::abs(wanted - size) > kRounded ? wanted / size : 1;
  };
  CPoint const up =
      CPoint(0, run.GetTextState().GetFontSize()).DistanceTransform(run.GetMatrix()).DistanceTransform(matrix);
  return std::hypot(up.H * scale(rect.GetWidth(), box.GetWidth()), up.V * scale(rect.GetHeight(), box.GetHeight()));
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
    if (auto const run = FindRun(*form->GetContent())) {
      return {run->GetFont().GetName(), SizeOf(*run, *form, GetRect()), run->GetGraphicState()->GetFillColor()};
    }
  }
  CoreDefaultAppearanceRecord record;
  if (!RARuziv::GetDefaultAppearance(GetCoreAnnotation(), &record)) return look;
  look.color = CColor(record.color);
  if (record.font == Atom::None) return look;
  look.face = AtomToWString(record.font);
  look.size = record.fontSize;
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
  double const line = appearance->LineWidth();
  appearance->State().SetStrokeColor(CColor(0, 0, 0));
  AddCallout(*this, *appearance);
  CPath background;
  background.AddRect({box.LLx + line, box.LLy + line}, box.GetWidth() - 2 * line, box.GetHeight() - 2 * line);
  appearance->Add(background, PaintOp::Fill);
  appearance->AddBorder(box, PaintOp::Stroke);

  WString const contents = GetContents();
  if (contents.empty()) return appearance->MakeForm();
  TextLook const& look = Look();
  if (look.face.empty()) throw BadInput("A font name must be specified");
  CGraphicState colors;
  colors.SetFillColor(look.color);
  if (auto const effects = MakeEffects(*this)) colors.SetExtendedGraphicState(effects.get());
  CoreGraphicStateRecord const state = colors.GetPDEGraphicState();

  double const inset = appearance->HasLine() ? line + 0.5 : 0;
  CoreTextBoxRecord place;
  place.left = box.LLx + inset;
  place.top = box.URy - inset;
  place.width = std::max(box.GetWidth() - 2 * inset, 0.0);
  place.fontSize = look.size;
  place.align = GetQuadding();
  place.state = &state;
  auto const set = [&](WString const& face) {
    return CoreReference<CoreElement>(ZURIdidWrite::CreateTextInBox(CoreText(contents).Get(), MakeAtom(face), &place));
  };
  CoreReference<CoreElement> text = set(look.face);
  if (!text.Get() && !look.isFaceWanted) text = set(kOtherFont);
  if (!text.Get()) {
    throw Coded<BadInput>(EngineError::FontMissing, "The specified font could not be found.", look.face);
  }
  appearance->Add(CText(std::move(text)));
  // There, all of them share a font.
  return appearance->MakeForm(FindDocument(RARuziv::GetPageDocument(GetPage().GetCorePage())).get());
}
