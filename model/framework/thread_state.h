// What the object model keeps for each thread that has used it. One struct, so that its parts die in their order when
// the thread exits, the last first. The engine still runs then.
#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <map>
#include <memory>

#include "engine/api/types.h"
#include "framework/disposal.h"
#include "framework/log.h"

class CDocumentImpl;
class CLibraryImpl;
struct CoreThreadBlock;

struct ThreadState {
  static ThreadState& Make();  // or what there is already

  ~ThreadState();

  bool isExiting = false;                       // no managed code runs there any more
  CoreThreadBlock* tables = nullptr;            // null: the engine is not started
  std::map<CoreDoc, CDocumentImpl*> documents;  // those that are open
  std::shared_ptr<DisposalManager> const manager = std::make_shared<DisposalManager>();
  CLogParams logParams;
  boost::intrusive_ptr<CLibraryImpl> library;  // null: none is started
};

// The calling thread's; null before it has made a library. (Not thread_local, which would cost a call here.)
extern __thread ThreadState* threadState;
