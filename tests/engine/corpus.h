#pragma once

#include "engine/api/kx_extras.h"
#include "engine/base/tables.h"
#include "tests/corpus.h"
#include "tests/engine/support.h"

// On threads with the engine and small stacks.
template <class Procedure>
void ForEachFile(std::vector<CorpusFile> const& files, Procedure const& procedure) {
  ForEachFileOn<SmallThread>(files, procedure);
}

// What an action on a file fails with, such as "(The file is damaged) ". Files that nobody can open may fail.
template <class Action>
std::string FailureWith(CorpusFile const& file, Action const& action) {
  KXExtras::SetAcceptXFA(1);  // on this thread
  EngineError const status = StatusOf(action);
  return status == EngineError::None || file.pages.empty() ? "" : "(" + std::string(TextForCaller(status)) + ") ";
}
