%{
#include "ocr/engine.h"
%}

/// One of the languages in which text may be written. Never changes: make a new one, and set a new list.
EXPORT(LanguageSetting)
struct CLanguageSetting {
  /// A language to recognise. One to `prohibit` never is, not even where another language would bring it along.
  CLanguageSetting(OcrLanguage language, bool prohibit);
  /// The language.
  VALUE_FIELD(OcrLanguage, Language)
  /// Whether it is one that must not be recognised.
  VALUE_FIELD(bool, Prohibit)
};
VECTOR(LanguageSetting, CLanguageSetting)

/// How text in images is recognised.
EXPORT(OCRParams)
struct COCRParams {
  /// English text, with the engine that came with the library.
  COCRParams();
  ~COCRParams();
  /// The name of what recognises the text.
  FIELD(std::string, Engine)
  /// The languages of the text, the most frequent one first. Values that are no language are left out.
  PROPERTY(std::vector<CLanguageSetting>, Languages)
  /// Whether speed counts or accuracy. Values that are neither are ignored.
  PROPERTY(OcrPerformance, Performance)
  /// What the images show: whole pages, a column, a line and so on.
  FIELD(PageSegmentation, PageSegmentationMode)
  /// How many pixels per inch the images have.
  FIELD(double, Resolution)
  /// The name of the engine that came with the library.
  STATIC_READ_ONLY(std::string, Tesseract3Engine)
};

/// Makes the text in images searchable: a scanned page looks as before, but its words can be found, marked and copied.
/// Making one takes a moment, so use it for all images.
EXPORT(OCREngine)
class COCREngine {
 public:
  /// An engine for English text.
  COCREngine();
  /// For text as the parameters say. Throws when there is no such engine, or when it lacks the data of a language.
  COCREngine(COCRParams const& parameters);
  ~COCREngine();
  /// A form that looks like the image, with its text underneath. It belongs where the image is: add it to the same content
  /// and remove the image. It is stored in the document, if one is given, and can be used in any.
  CForm PlaceTextUnder(CImage const& image) const;
  CForm PlaceTextUnder(CImage const& image, CDocument const& document) const;
};
