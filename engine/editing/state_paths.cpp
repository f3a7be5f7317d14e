/*
 * Finds the steps that lead from one state of read content to a later one and shortens the way.
 * Between goes back from save to save, and SinceSave collects each stretch between them, where
 * DropOverridden takes out what later steps replace and JoinMatrices folds long runs of matrices.
 * Both rest on SetBy, which tells the settings that a step touches. Answers may point to joined
 * steps that the StatePaths object owns, so they must not outlive it.
 */
#include "engine/editing/state_paths.h"

#include <algorithm>

#include "engine/base/names.h"
#include "engine/content/resources.h"
#include "engine/content/spelling.h"
#include "engine/objects/object.h"

namespace {

// Effects take the bits from 32 up: Effect(0) is bit 32 and the soft mask, Effect(9), is bit 41.
constexpr Settings Effect(int number) { return Settings(uint64_t(Settings::FirstEffect) << number); }
constexpr Settings kSoftMask = Effect(9);

// An operator that sets a color within the present space leaves out the bit of the space: 0x3
// without 0x1 is 0x2. So it cannot override an earlier step that also chose the space, on which
// its numbers depend.
Settings SetByOperator(std::string_view name) {
  OperatorInfo const& info = OperatorNamed(name);
  if (info.Does(OperatorInfo::kSetsFill)) {
    return info.Does(OperatorInfo::kSetsSpace) ? Settings::FillColor : Settings::FillColor & ~Settings::FillSpace;
  }
  if (info.Does(OperatorInfo::kSetsStroke)) {
    return info.Does(OperatorInfo::kSetsSpace) ? Settings::StrokeColor : Settings::StrokeColor & ~Settings::StrokeSpace;
  }
  static constexpr std::pair<std::string_view, Settings> kOthers[] = {
      {"w", Settings::Width},        {"J", Settings::LineCap},
      {"j", Settings::LineJoin},     {"M", Settings::MiterLimit},
      {"d", Settings::Dash},         {"ri", Settings::Intent},
      {"i", Settings::Flatness},     {"Tc", Settings::CharacterSpacing},
      {"Tw", Settings::WordSpacing}, {"Tz", Settings::Scale},
      {"TL", Settings::Leading},     {"Tf", Settings::Font},
      {"Tr", Settings::TextMode},    {"Ts", Settings::Rise},
  };
  for (auto const& [other, settings] : kOthers) {
    if (name == other) return settings;
  }
  // Also the answer for "cm" and for steps without a name; DropOverridden never drops a step with
  // no settings.
  return Settings::None;
}

Settings SetByDictionary(QorObj extGState) {
  // Keys that nobody knows have the last number together.
  static constexpr std::pair<Atom, Settings> kEntries[] = {
      {Names::LW, Settings::Width},    {Names::LC, Settings::LineCap},
      {Names::LJ, Settings::LineJoin}, {Names::ML, Settings::MiterLimit},
      {Names::D, Settings::Dash},      {Names::RI, Settings::Intent},
      {Names::FL, Settings::Flatness}, {Names::Font, Settings::Font},
      {Names::Type, Settings::None},   {Names::ca, Effect(0)},
      {Names::CA, Effect(1)},          {Names::BM, Effect(2)},
      {Names::AIS, Effect(3)},         {Names::TK, Effect(4)},
      {Names::SA, Effect(5)},          {Names::op, Effect(6)},
      {Names::OP, Effect(7)},          {Names::OPM, Effect(8)},
      {Names::SMask, kSoftMask},       {Names::TR, Effect(10)},
      {Names::TR2, Effect(10)},        {Names::HT, Effect(11)},
      {Names::BG, Effect(12)},         {Names::BG2, Effect(12)},
      {Names::UCR, Effect(13)},        {Names::UCR2, Effect(13)},
  };
  constexpr Settings kUnknown = Effect(14);
  Settings all = Settings::None;
  EnumerateEntries(extGState, [&](QorObj key, QorObj) {
    auto const isKey = [name = GetName(key)](auto const& entry) { return entry.first == name; };
    auto const* const entry = std::find_if(std::begin(kEntries), std::end(kEntries), isKey);
    all |= entry == std::end(kEntries) ? kUnknown : entry->second;
    return true;
  });
  // OP without op holds for filling as well, so such a dictionary also sets Effect(6). Where op is
  // present, the table has already added it.
  bool const isForBoth = HasEntry(extGState, Names::OP) && !HasEntry(extGState, Names::op);
  return isForBoth ? all | Effect(6) : all;
}

bool IsWordCharacter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '*'; }

}  // namespace

// Reads back from the end of the text, so the operator must come last with nothing after it: "/G1
// gs" gives "gs". Digits, blanks and quotes end the name.
std::string_view NameOfOperator(StateStep const& step) {
  if (step.kind != StateStep::Kind::Operators) return {};
  size_t begin = step.text.size();
  while (begin && IsWordCharacter(step.text[begin - 1])) begin--;
  return step.text.substr(begin);
}

// Takes exactly six numbers and then the operator: "1 0 0 1 10 20 cm" is a move by 10 and 20. With
// an operand too many or one that is no number there is no answer, and JoinMatrices leaves such a
// step alone.
std::optional<Matrix> MatrixIn(StateStep const& step) {
  if (NameOfOperator(step) != "cm") return {};
  double numbers[6];
  syntax::Lexer lexer(step.text);
  for (double& number : numbers) {
    syntax::Token const token = lexer.Next();
    if (token.kind != syntax::TokenKind::Number) return {};
    number = token.Number();
  }
  if (lexer.Next().text != "cm") return {};
  return Matrix{numbers[0], numbers[1], numbers[2], numbers[3], numbers[4], numbers[5]};
}

Settings StatePaths::SetBy(StateStep const& step) {
  std::string_view const name = NameOfOperator(step);
  if (name != "gs") return SetByOperator(name);
  // The same text chooses the same dictionary, as all steps share the resources of the source, so
  // each text is looked up once. The keys are views, so the text of the steps must outlive this
  // object.
  auto const [state, isNew] = states_.try_emplace(step.text);
  if (isNew) {
    QorObj const category = GetEntry(source_.source.resources, CategoryOf(ResourceKind::ExtGState));
    state->second = SetByDictionary(GetEntry(category, KeyIn(category, syntax::Lexer(step.text).Next().Bytes())));
  }
  return state->second;
}

// Goes from the last step to the first and gathers what later ones set. Of "1 w" and "2 w" the
// first goes; a dictionary that sets width and opacity goes only when both are set again later.
void StatePaths::DropOverridden(Steps& steps) {
  Settings overridden = Settings::None;
  auto const isIdle = [&](StateStep const* step) {
    Settings const settings = SetBy(*step);
    if (settings != Settings::None && (settings & ~overridden) == Settings::None) return true;
    overridden |= settings;
    // Its letters are shown as those before it say.
    if (step->kind == StateStep::Kind::ClipText) overridden &= ~Settings::Text;
    return false;
  };
  // Run over reverse iterators, remove_if gathers the steps that stay at the end, in their order,
  // and base() turns its result into the place where they begin; what lies before it is erased.
  steps.erase(steps.begin(), std::remove_if(steps.rbegin(), steps.rend(), isIdle).base());
}

// What stands between them does not depend on where it stands, unless it lies in their space. A few stay as they are:
// readers round.
void StatePaths::JoinMatrices(Steps& steps) {
  constexpr int kFew = 8;
  // A step joined in an earlier call has its exact matrix at hand, so it is not read back from its
  // spelled text.
  auto const matrixOf = [this](StateStep const& step) {
    auto const joined = joinedSteps_.find(&step);
    return joined == joinedSteps_.end() ? MatrixIn(step) : joined->second->matrix;
  };
  auto const isMatrix = [](StateStep const* step) { return NameOfOperator(*step) == "cm"; };
  if (std::count_if(steps.begin(), steps.end(), isMatrix) <= kFew) return;
  Steps kept;
  Matrix matrix;
  std::vector<size_t> run;  // those on their way, among the steps kept
  // Runs of up to 8 stay. A longer one becomes a single step in the place of its last matrix, and
  // the others are blanked rather than erased at once, so that the places noted in the run stay
  // right.
  auto const endRun = [&] {
    if (run.size() > kFew) {
      Joined& joined = joined_.emplace_back(Joined{*kept[run.back()], matrix, SpellMatrix(matrix) + " cm"});
      // Starts where the first of the run did, while the depth stays that of the last. Between
      // compares the two with its first state to notice a run that began earlier.
      joined.step.before = kept[run.front()]->before;
      // Set only now that the string lies in the deque, where it no longer moves; a view taken
      // before could point to a place that the string has left.
      joined.step.text = joined.text;
      joinedSteps_[&joined.step] = &joined;
      kept[run.back()] = &joined.step;
      run.pop_back();
      for (size_t const place : run) kept[place] = nullptr;
    }
    run.clear();
    matrix = {};
  };
  for (StateStep const* const step : steps) {
    std::optional<Matrix> const change = isMatrix(step) ? matrixOf(*step) : std::nullopt;
    // Clips and soft masks are fixed in the space that holds when they are set, so no matrix may
    // be moved past them.
    bool const liesInSpace = step->kind != StateStep::Kind::Operators || Has(SetBy(*step), kSoftMask);
    if (liesInSpace || (isMatrix(step) && !change)) endRun();
    if (change) {
      // The newer matrix stands on the left, as it works within the older space: scaling by 2 and
      // then moving by 5 makes 2 0 0 2 10 0.
      matrix = *change * matrix;
      run.push_back(kept.size());
    }
    kept.push_back(step);
  }
  endRun();
  kept.erase(std::remove(kept.begin(), kept.end(), nullptr), kept.end());
  steps = std::move(kept);
}

// A near target is reached by going back only to the first state. For a far one the way goes back
// to the save or to a stored stretch, and shortened stretches are stored at depths divisible by
// 64. With the save near the start and a target at depth 200, those at 64, 128 and 192 are stored,
// and a later target at 230 starts from 192.
StatePaths::Steps StatePaths::SinceSave(StateStep const& from, StateStep const& to) {
  constexpr uint32_t kStride = 64;
  bool const isNear = to.depth <= from.depth + kStride;  // as it is mostly
  Steps way, steps;
  for (StateStep const* step = &to; step->before && step != step->save; step = step->before) {
    if (isNear && step->depth <= from.depth) break;
    auto const known = isNear || step->depth % kStride ? known_.end() : known_.find(step);
    if (known != known_.end()) {
      steps = known->second;
      break;
    }
    way.push_back(step);
  }
  for (size_t i = way.size(); i-- > 0;) {
    steps.push_back(way[i]);
    if (isNear || way[i]->depth % kStride) continue;
    DropOverridden(steps);
    JoinMatrices(steps);
    known_[way[i]] = steps;
  }
  DropOverridden(steps);
  JoinMatrices(steps);
  auto const isBefore = [&from](StateStep const* step) { return step->depth <= from.depth; };
  // Stored stretches begin at the save whatever the first state is, so what lies up to that state
  // is cut off only here. Depth grows along the steps, so these are all in front.
  steps.erase(steps.begin(), std::find_if_not(steps.begin(), steps.end(), isBefore));
  return steps;
}

// The second state must come from the first, or the way back never meets the save they share.
// Stretches are gathered backwards, each followed by the save before it, and turned round at the
// end.
std::optional<std::vector<StateStep const*>> StatePaths::Between(StateStep const& from, StateStep const& to) {
  Steps all;  // from the last on
  for (StateStep const* end = &to;; end = end->save->before) {
    Steps const steps = SinceSave(from, *end);
    // Only a joined step can reach across the first state: with that at depth 20, a run from 15 to
    // 30 has 14 before it. It cannot be split, so there is no answer.
    auto const isCut = [&from](StateStep const* step) { return step->before->depth < from.depth; };
    if (std::any_of(steps.begin(), steps.end(), isCut)) return {};
    all.insert(all.end(), steps.rbegin(), steps.rend());
    if (end->save == from.save) break;
    all.push_back(end->save);
  }
  std::reverse(all.begin(), all.end());
  return all;
}

// Starting from the very first step, no run can have begun earlier, so there is an answer to
// dereference. Steps dropped on the way lose nothing here, because those that override them carry
// the same bits.
Settings StatePaths::SetBefore(StateStep const& state) {
  Settings all = Settings::None;
  auto const steps = Between(source_.steps.front(), state);
  for (StateStep const* const step : *steps) all |= SetBy(*step);
  return all;
}
