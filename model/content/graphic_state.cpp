#include "content/graphic_state.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>

#include "engine/api/brio_support.h"
#include "framework/core_text.h"

namespace {

constexpr size_t kMostDashes = std::size(decltype(CoreGraphicStateRecord::dashes){});

// By RenderIntent.
constexpr char const* kIntents[] = {"Perceptual", "RelativeColorimetric", "Saturation", "AbsoluteColorimetric"};

boost::intrusive_ptr<CGraphicStateImpl> MakeDefault() {
  CoreGraphicStateRecord state;
  ZURIdidRead::GetDefaultGraphicState(&state, sizeof(state));
  CoreReference<CoreObject> const given[] = {
      CoreReference<CoreObject>(state.fill.space),     CoreReference<CoreObject>(state.fill.deviceNColors),
      CoreReference<CoreObject>(state.fill.pattern),   CoreReference<CoreObject>(state.stroke.space),
      CoreReference<CoreObject>(state.stroke.pattern), CoreReference<CoreObject>(state.stroke.deviceNColors),
      CoreReference<CoreObject>(state.extended)};
  return Disposable::New<CGraphicStateImpl>(CurrentLibrary(), state);
}

}  // namespace

CGraphicStateImpl::CGraphicStateImpl(Container const& library, CoreGraphicStateRecord const& state)
    : Disposable(library),
      record(state),
      fill(state.fill),
      stroke(state.stroke),
      extended(AddCoreReference(state.extended)) {}

void CGraphicStateImpl::Release() {
  fill.reset();
  stroke.reset();
  extended = {};
}

CGraphicState::CGraphicState() : HasImplementation(MakeDefault()) {}

// A color of its own each time: whoever disposes of one leaves the others alone.
CColor CGraphicState::GetFillColor() const { return CColor(implementation_->record.fill); }
CColor CGraphicState::GetStrokeColor() const { return CColor(implementation_->record.stroke); }

void CGraphicState::SetFillColor(CColor const& color) {
  auto const state = implementation_.operator->();
  state->fill = CColor(color.GetCoreColorSpec());
  state->record.fill = state->fill->GetCoreColorSpec();
  state->record.marks |= GraphicStateMarks::FillColor;
}

void CGraphicState::SetStrokeColor(CColor const& color) {
  auto const state = implementation_.operator->();
  state->stroke = CColor(color.GetCoreColorSpec());
  state->record.stroke = state->stroke->GetCoreColorSpec();
  state->record.marks |= GraphicStateMarks::StrokeColor;
}

void CGraphicState::Set(Fixed CoreGraphicStateRecord::*field, double value, GraphicStateMarks mark) {
  auto const state = implementation_.operator->();
  state->record.*field = BrioSupport::DoubleToFixed(value);
  state->record.marks |= mark;
}

double CGraphicState::GetWidth() const { return BrioSupport::FixedToFloat(implementation_->record.lineWidth); }
void CGraphicState::SetWidth(double width) { Set(&CoreGraphicStateRecord::lineWidth, width, GraphicStateMarks::Width); }

double CGraphicState::GetMiterLimit() const { return BrioSupport::FixedToFloat(implementation_->record.miterLimit); }
void CGraphicState::SetMiterLimit(double limit) {
  Set(&CoreGraphicStateRecord::miterLimit, limit, GraphicStateMarks::MiterLimit);
}

double CGraphicState::GetLineFlatness() const { return BrioSupport::FixedToFloat(implementation_->record.flatness); }
void CGraphicState::SetLineFlatness(double flatness) {
  Set(&CoreGraphicStateRecord::flatness, flatness, GraphicStateMarks::Flatness);
}

void CGraphicState::SetLineCap(LineCap cap) {
  auto const state = implementation_.operator->();
  state->record.lineCap = cap;
  state->record.marks |= GraphicStateMarks::LineCap;
}

void CGraphicState::SetLineJoin(LineJoin join) {
  auto const state = implementation_.operator->();
  state->record.lineJoin = join;
  state->record.marks |= GraphicStateMarks::LineJoin;
}

std::vector<double> CGraphicState::GetDashPattern() const {
  CoreGraphicStateRecord const record = GetPDEGraphicState();
  std::vector<double> pattern = {BrioSupport::FixedToFloat(record.dashPhase)};
  for (int32_t i = 0; i < std::min(record.dashCount, int32_t(kMostDashes)); i++) {
    pattern.push_back(BrioSupport::FixedToFloat(record.dashes[i]));
  }
  return pattern;
}

void CGraphicState::SetDashPattern(std::vector<double> const& pattern) {
  Require(pattern.size() <= 1 + kMostDashes, "A dash pattern may have a phase and 11 lengths at most.");
  auto const state = implementation_.operator->();
  CoreGraphicStateRecord& record = state->record;
  record.dashPhase = {};
  record.dashCount = 0;
  if (pattern.empty()) return;
  record.dashPhase = BrioSupport::DoubleToFixed(pattern[0]);
  for (size_t i = 1; i < pattern.size(); i++)
    record.dashes[record.dashCount++] = BrioSupport::DoubleToFixed(pattern[i]);
  record.marks |= GraphicStateMarks::Dash;
}

RenderIntent CGraphicState::GetRenderIntent() const {
  Atom const intent = implementation_->record.intent;
  if (intent == Atom::None) return RenderIntent::RelativeColorimetric;
  auto const found =
      std::find_if(std::begin(kIntents), std::end(kIntents), [&](auto name) { return Core::MakeAtom(name) == intent; });
  Require(found != std::end(kIntents), "Unknown rendering intent.");
  return RenderIntent(found - kIntents);
}

void CGraphicState::SetRenderIntent(RenderIntent intent) {
  Require(intent != RenderIntent::UseProfileIntent, "UseProfileIntent not permitted for graphic state.");
  Require(uint32_t(intent) < std::size(kIntents), "Unknown rendering intent.");
  auto const state = implementation_.operator->();
  state->record.intent = Core::MakeAtom(kIntents[size_t(intent)]);
  state->record.marks |= GraphicStateMarks::RenderIntent;
}

std::unique_ptr<CExtendedGraphicState> CGraphicState::GetExtendedGraphicState() const {
  CoreExtGState const extended = implementation_->record.extended;
  return extended ? std::make_unique<CExtendedGraphicState>(AddCoreReference(extended)) : nullptr;
}

void CGraphicState::SetExtendedGraphicState(CExtendedGraphicState const* extended) {
  auto const state = implementation_.operator->();
  state->extended = extended ? AddCoreReference(extended->GetPDEExtGState()) : CoreReference<CoreExtGState>();
  state->record.extended = state->extended.Get();
}

std::unique_ptr<CGraphicState> GraphicStateOf(CoreElement element) {
  CoreGraphicStateRecord state;
  return ZURIdidRead::GetGraphicState(element, &state, sizeof(state)) ? std::make_unique<CGraphicState>(state)
                                                                      : nullptr;
}

void SetGraphicStateOf(CoreElement element, CGraphicState const* state) {
  Require(state, "Attempt to set null GraphicState");
  CoreGraphicStateRecord const record = state->GetPDEGraphicState();
  ZURIdidWrite::SetGraphicState(element, &record, sizeof(record));
}
