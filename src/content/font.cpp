/*
 * Hands out the core font for Unicode text, if composite.
 */
#include "content/font.h"

#include "framework/exceptions.h"

CoreFont CFont::GetPDEFontForUnicode() const {
  Require(ZURIdidRead::IsComposite(GetPDEFont()), "could not create font for Unicode use");
  return GetPDEFont();
}
