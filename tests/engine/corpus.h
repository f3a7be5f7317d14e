#pragma once

#include "tests/corpus.h"
#include "tests/engine/support.h"

// On threads with the engine and small stacks.
template <class Procedure>
void ForEachFile(std::vector<CorpusFile> const& files, Procedure const& procedure) {
  ForEachFileOn<SmallThread>(files, procedure);
}
