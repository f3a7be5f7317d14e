// The optional content of a document.
#include <map>

#include "document/document.h"
#include "engine/api/core.h"
#include "optionalcontent/configuration.h"
#include "optionalcontent/context.h"

std::vector<COptionalContentGroup> CDocument::GetOptionalContentGroups() const {
  return TakeGroups(*this, RARuziv::GetGroups(GetCoreDocument()));
}

void CDocument::RemoveOCG(COptionalContentGroup const& group) {
  CoreDoc const document = GetCoreDocument();
  CoreOCG const removed = group.GetCoreOCG();
  if (CoreDocumentOf(RARuziv::GetGroupObject(removed)) != document) Core::Raise(EngineError::BadArgument);
  RARuziv::DestroyGroup(removed);
}

void CDocument::RemoveDuplicateOCG() {
  std::map<WString, CoreOCG> kept;
  for (COptionalContentGroup const& group : GetOptionalContentGroups()) {
    auto const [first, isNew] = kept.emplace(group.GetName(), group.GetCoreOCG());
    if (isNew) continue;
    RARuziv::ReplaceGroup(group.GetCoreOCG(), first->second);
    RemoveOCG(group);
  }
}

COptionalContentContext CDocument::GetOptionalContentContext() const {
  return {*this, RARuziv::GetDocumentContext(GetCoreDocument())};
}

std::unique_ptr<COptionalContentConfig> CDocument::GetDefaultOptionalContentConfig() const {
  CoreOCConfig const config = RARuziv::GetDefaultConfiguration(GetCoreDocument());
  return config ? std::make_unique<COptionalContentConfig>(*this, config) : nullptr;
}

std::vector<COptionalContentConfig> CDocument::GetOptionalContentConfigs() const {
  struct Found {
    Container const document;
    std::vector<COptionalContentConfig> configs;
  } found{*this, {}};
  RARuziv::EnumConfigurations(
      GetCoreDocument(),
      [](CoreOCConfig config, void* data) {
        auto& [document, configs] = *static_cast<Found*>(data);
        configs.emplace_back(document, config);
        return Bool16(1);
      },
      &found);
  return std::move(found.configs);
}

bool CDocument::FlattenOptionalContent() { return FlattenOptionalContent(GetOptionalContentContext()); }

bool CDocument::FlattenOptionalContent(COptionalContentContext const& context) {
  return RARuziv::FlattenDocumentContent(GetCoreDocument(), context.GetCoreOCContext());
}
