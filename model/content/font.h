// The font that text is set in: one of the machine, of a document, or of a text run.
//
//   CFont const font(u"Arial", FontCreateFlags::EmbedOnSave);
//   CTextRun const run(u"more text", font, state, textState, matrix);
//
// Fonts of the engine are made of it when they are first needed, and kept: a simple one, one that has all characters,
// and one to embed.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "engine/api/pdsysfont.h"
#include "engine/api/raruziv_text.h"
#include "framework/core_reference.h"
#include "pdfobjects/dictionary.h"

class CDocument;

// A font as a document has it, which ends with the document.
class CPDFontImpl : public Disposable {
 public:
  CPDFontImpl(Container const& document, CoreDocFont font) : Disposable(document), font_(font) {}

  CoreDocFont Get() const { return font_; }  // null when the document has gone

 private:
  void Release() override { font_ = {}; }

  CoreDocFont font_;
};

class CFontImpl : public Disposable {
 public:
  CFontImpl(Container const& library, CoreReference<CoreSystemFont> systemFont, FontCreateFlags flags)
      : Disposable(library), flags_(flags), systemFont_(std::move(systemFont)) {}
  CFontImpl(Container const& library, CoreReference<CoreFont> font)
      : Disposable(library), isFromDoc_(true), font_(std::move(font)) {}
  CFontImpl(Container const& library, boost::intrusive_ptr<CPDFontImpl> documentFont);

  CoreFontRecord const& Info();
  bool IsFromDoc() const { return isFromDoc_; }

  CoreFont Font();
  CoreFont FontForUnicode();
  CoreFont FontForEmbedding();
  bool HasFontForEmbedding() const { return bool(fontForEmbedding_); }

  CoreDocFont DocumentFont() const;  // null when there is none, or none yet

 private:
  void Release() override;
  bool Valid() const override { return systemFont_ || font_ || (documentFont_ && documentFont_->Get()); }
  bool FindSystemFont();  // that matches the font
  void NeedSystemFont(char const* message);
  bool IsType(char const* name);
  CoreReference<CoreFont> MakeComposite();

  FontCreateFlags const flags_ = FontCreateFlags::None;
  bool const isFromDoc_ = false;
  boost::intrusive_ptr<CPDFontImpl> documentFont_;  // null for others
  CoreReference<CoreSystemFont> systemFont_;
  CoreReference<CoreFont> font_, fontForUnicode_, fontForEmbedding_;
  std::optional<CoreFontRecord> info_;
};

// How a font encodes characters.
struct CEncodingInfo {
  std::unique_ptr<std::vector<WString>> CharNames;  // of glyphs, by character code, 0 to 255
  WString EncodingName;
};

class CFont : public HasImplementation<CFontImpl> {
 public:
  // A font of the machine, by its PostScript, full or family name. Throws BadInput for one that is not there.
  explicit CFont(WString const& name, FontCreateFlags flags = FontCreateFlags::None,
                 WritingMode writingMode = WritingMode::Horizontal);
  explicit CFont(CoreReference<CoreSystemFont> font, FontCreateFlags flags = FontCreateFlags::None)
      : HasImplementation(CurrentLibrary(), std::move(font), flags) {}
  explicit CFont(CoreReference<CoreFont> font) : HasImplementation(CurrentLibrary(), std::move(font)) {}
  CFont(Container const& document, CoreDocFont font)
      : HasImplementation(CurrentLibrary(), Disposable::New<CPDFontImpl>(document, font)) {}

  static std::vector<CFont> GetFontList();  // of the machine

  // ---- What it says of itself ---------------------------------------------------------------------------------------
  // Measures are in thousandths of the font size.

  WString GetName() const;
  WString GetType() const;         // "TrueType", "Type0" …
  WString GetCidFontType() const;  // of composite fonts of the machine or of text
  WString GetEncoding() const;
  double GetAscent() const { return Info().ascent; }
  double GetDescent() const { return Info().descent; }
  double GetCapHeight() const { return Info().capHeight; }
  double GetXHeight() const { return Info().xHeight; }
  double GetLeading() const { return Info().leading; }
  double GetAvgWidth() const { return Info().averageWidth; }
  double GetMaxWidth() const { return Info().maxWidth; }
  double GetMissingWidth() const { return Info().missingWidth; }
  double GetStemH() const { return Info().stemH; }
  double GetStemV() const { return Info().stemV; }
  double GetItalicAngle() const { return Info().italicAngle; }  // degrees
  FontFlags GetFlags() const { return Info().flags; }
  WritingMode GetWritingMode() const { return Info().writingMode; }

  std::vector<WString> GetCharNames() const;
  std::unique_ptr<CEncodingInfo> GetEncodingInfo() const;
  std::unique_ptr<CPDFDict> GetPDFDict() const;  // null as long as it has none
  bool IsFromDoc() const { return implementation_->IsFromDoc(); }

  // ---- Showing text -------------------------------------------------------------------------------------------------

  bool IsTextRepresentable(WString const& text) const;
  int32_t FindIndexOfFirstUnrepresentableChar(WString const& text) const;  // the length when there is none

  bool GetEmbedded() const;
  void EmbedNow(CDocument const& document) const;  // what the document shows of it so far; the rest with the save

  // ---- For those who write text -------------------------------------------------------------------------------------
  // The handles live as long as the font.

  CoreFont GetPDEFont() const { return implementation_->Font(); }
  // Has all characters of the font; throws std::runtime_error when the machine does not have it.
  CoreFont GetPDEFontForUnicode() const { return implementation_->FontForUnicode(); }
  CoreFont GetPDEFontForEmbedding() const { return implementation_->FontForEmbedding(); }
  bool HasPDEFontForEmbedding() const { return implementation_->HasFontForEmbedding(); }
  CoreDocFont GetPDFont() const { return implementation_->DocumentFont(); }  // null when there is none yet

 private:
  CoreFontRecord const& Info() const { return implementation_->Info(); }
};
