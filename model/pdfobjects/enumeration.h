// Procedures of callers that get PDF objects one by one.
#pragma once

#include "engine/api/types.h"
#include "framework/disposal.h"

class CPDFObject;

class CPDFObjectEnumProc {
 public:
  virtual ~CPDFObjectEnumProc() = default;

  // What is missing is null. The objects end with the call; copies of them do not. Answers whether to go on.
  virtual bool Call(CPDFObject* /*key*/, CPDFObject* /*value*/) { return false; }
};

struct PDFObjectEnumContext {
  CPDFObjectEnumProc& procedure;
  Container const& owner;  // of the objects that the procedure gets
};

// A CoreEntryProc whose data is a PDFObjectEnumContext.
Bool16 PDFObjectEnumAdapter(QorObj key, QorObj value, void* context);
