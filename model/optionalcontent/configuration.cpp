/*
 * Reads and changes a configuration of optional content through the engine. The base state and the
 * lists of groups that are on and off travel together in one call, so a setter for one of them
 * first reads all three into a State and writes them back with its own replaced. Intents, name and
 * order have calls of their own.
 */
#include "optionalcontent/configuration.h"

#include "document/document.h"
#include "framework/core_text.h"

namespace {

using Groups = COptionalContentConfig::Groups;

// The lists are null where the file has none.
struct State {
  // Fills all three fields at once. The lists belong to this State from then on, until its
  // destructor frees them or MakeGroups takes one out.
  explicit State(CoreOCConfig config) { RARuziv::GetConfigurationState(config, &base, &on, &off); }
  ~State() {
    BrioSupport::Free(on);
    BrioSupport::Free(off);
  }
  // A copy would free the same lists a second time.
  State(State const&) = delete;
  State& operator=(State const&) = delete;

  BaseState base = BaseState::On;
  CoreOCG* on = nullptr;
  CoreOCG* off = nullptr;
};

// Null stays null, so that callers can tell a missing list from an empty one. Otherwise the list
// is taken out of its State and null left there, so that the destructor does not free what
// TakeGroups was given.
std::unique_ptr<Groups> MakeGroups(Container const& owner, CoreOCG*& list) {
  return list ? std::make_unique<Groups>(TakeGroups(owner, std::exchange(list, nullptr))) : nullptr;
}

}  // namespace

COptionalContentConfig::COptionalContentConfig(CDocument const& document)
    : COptionalContentConfig(document, RARuziv::CreateConfiguration(document.GetCoreDocument())) {}

// ---- States ---------------------------------------------------------------------------------------------------------

BaseState COptionalContentConfig::GetBaseState() const { return State(GetCoreOCConfig()).base; }

void COptionalContentConfig::SetBaseState(BaseState base) {
  // Must outlive the call below, which is handed its lists.
  State const state(GetCoreOCConfig());
  RARuziv::SetConfigurationState(GetCoreOCConfig(), base, state.on, state.off);
}

std::unique_ptr<Groups> COptionalContentConfig::GetOnArray() const {
  // Not const, because MakeGroups clears the field. The off list goes unused and is freed on
  // return.
  State state(GetCoreOCConfig());
  return MakeGroups(implementation_->Owner(), state.on);
}

void COptionalContentConfig::SetOnArray(Groups const* groups) {
  State const state(GetCoreOCConfig());
  // A variable, so that the array lives through the call. For null groups it is built from none
  // and not used: null itself is passed on.
  auto const list = MakeCoreOCGArray(groups ? *groups : Groups());
  RARuziv::SetConfigurationState(GetCoreOCConfig(), state.base, groups ? list.data() : nullptr, state.off);
}

std::unique_ptr<Groups> COptionalContentConfig::GetOffArray() const {
  State state(GetCoreOCConfig());
  return MakeGroups(implementation_->Owner(), state.off);
}

// Mirrors SetOnArray: here the on list goes back just as it was read.
void COptionalContentConfig::SetOffArray(Groups const* groups) {
  State const state(GetCoreOCConfig());
  auto const list = MakeCoreOCGArray(groups ? *groups : Groups());
  RARuziv::SetConfigurationState(GetCoreOCConfig(), state.base, state.on, groups ? list.data() : nullptr);
}

// ---- The rest -------------------------------------------------------------------------------------------------------

COptionalContentOrderArray COptionalContentConfig::GetOrder() const {
  QorObj order;
  RARuziv::GetConfigurationOrder(GetCoreOCConfig(), &order);
  return {implementation_->Owner(), order};
}

std::vector<WString> COptionalContentConfig::GetIntent() const {
  return TakeIntents(RARuziv::GetConfigurationIntents(GetCoreOCConfig()));
}

void COptionalContentConfig::SetIntent(std::vector<WString> const& intents) {
  // The temporary lives to the end of the statement, so its data outlasts the call.
  RARuziv::SetConfigurationIntents(GetCoreOCConfig(), MakeIntents(intents).data());
}

std::optional<WString> COptionalContentConfig::GetName() const {
  CoreTextHandle const name = RARuziv::GetConfigurationName(GetCoreOCConfig());
  // A missing name gives an empty optional, not an empty text.
  if (!name) return {};
  return CoreText(name).ToWString();
}

void COptionalContentConfig::SetName(std::optional<WString> const& name) {
  if (name) {
    RARuziv::SetConfigurationName(GetCoreOCConfig(), CoreText(*name).Get());
  } else {
    // No value removes the entry itself, whereas an empty text would be stored as a name.
    Qor::RemoveByKey(RARuziv::GetConfigurationObject(GetCoreOCConfig()), "Name");
  }
}

CPDFDict COptionalContentConfig::GetPDFDict() const {
  return {implementation_->Owner(), RARuziv::GetConfigurationObject(GetCoreOCConfig())};
}
