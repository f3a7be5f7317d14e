// What a file says of its groups: which are on or off when it is opened, and how viewers list them. A document has a
// default configuration, and may have others to choose from.
#pragma once

#include <optional>

#include "optionalcontent/order.h"

using COptionalContentConfigImpl =
    CoreHandleImpl<CoreOCConfig, kHasObject<CoreOCConfig, RARuziv::GetConfigurationObject>>;

class COptionalContentConfig : public HasImplementation<COptionalContentConfigImpl> {
 public:
  using Groups = std::vector<COptionalContentGroup>;

  explicit COptionalContentConfig(CDocument const& document);  // a new one, last among the others
  COptionalContentConfig(Container const& owner, CoreOCConfig config) : HasImplementation(owner, config) {}

  // The state of all groups but those in the two lists, which are null where the file has none.
  BaseState GetBaseState() const;
  void SetBaseState(BaseState state);
  std::unique_ptr<Groups> GetOnArray() const;
  void SetOnArray(Groups const* groups);
  std::unique_ptr<Groups> GetOffArray() const;
  void SetOffArray(Groups const* groups);

  COptionalContentOrderArray GetOrder() const;  // a missing one is made

  std::vector<WString> GetIntent() const;  // only groups with one of them obey; none counts as "View"
  void SetIntent(std::vector<WString> const& intents);
  std::optional<WString> GetName() const;
  void SetName(std::optional<WString> const& name);
  CPDFDict GetPDFDict() const;

  CoreOCConfig GetCoreOCConfig() const { return implementation_->Get(); }
};
