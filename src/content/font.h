// The font that text is set in.
//
//   CFont const font = run.GetFont();
//   CTextRun next(u"more text", font, state, textState, matrix);
#pragma once

#include "framework/core_reference.h"

using CFontImpl = CoreReferenceImpl<CoreFont>;

class CFont : public HasImplementation<CFontImpl> {
 public:
  explicit CFont(CoreReference<CoreFont> font) : HasImplementation(CurrentLibrary(), std::move(font)) {}

  CoreFont GetPDEFont() const { return implementation_->Get(); }
  // Has all characters of the font; throws std::runtime_error when the machine does not have it.
  CoreFont GetPDEFontForUnicode() const;
};
