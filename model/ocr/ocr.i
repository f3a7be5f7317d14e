%{
#include "ocr/engine.h"
%}

/// A language that the text may be written in. It never changes: make a new one, and set a new list.
EXPORT(LanguageSetting)
struct CLanguageSetting {
  /// Names a language to recognise, or one to leave out, even where another language would bring it along.
  CLanguageSetting(OcrLanguage language, bool prohibit);
  /// The language.
  VALUE_FIELD(OcrLanguage, Language)
  /// Whether the language must not be recognised.
  VALUE_FIELD(bool, Prohibit)
};
VECTOR(LanguageSetting, CLanguageSetting)

/// The settings of text recognition.
EXPORT(OCRParams)
struct COCRParams {
  /// Creates settings for English text, with the engine that came with the library.
  COCRParams();
  ~COCRParams();
  /// The name of the engine that recognises the text.
  FIELD(std::string, Engine)
  /// The languages of the text, the most frequent one first. Values that are no language are left out.
  PROPERTY(std::vector<CLanguageSetting>, Languages)
  /// Whether speed or accuracy counts. Values that are neither are ignored.
  PROPERTY(OcrPerformance, Performance)
  /// What the images show: whole pages, a column, a line and so on.
  FIELD(PageSegmentation, PageSegmentationMode)
  /// The resolution of the images, in pixels per inch.
  FIELD(double, Resolution)
  /// The name of the engine that came with the library.
  STATIC_READ_ONLY(std::string, Tesseract3Engine)
};

/// Makes the text in images searchable: a scanned page looks as before, but its words can be found, marked and copied.
/// Creating an engine takes a moment, so use one for all images.
EXPORT(OCREngine)
class COCREngine {
 public:
  /// Creates an engine for English text.
  COCREngine();
  /// Creates an engine with settings of your own. Throws when there is no such engine, or when it lacks the data of a
  /// language.
  COCREngine(COCRParams const& parameters);
  ~COCREngine();
  /// Recognises the text of an image. Returns a form that looks like the image, with its text underneath: add it to the
  /// same content, and remove the image. It can be used in any document. Many scanners spread the letters of a page
  /// over several images: recognise the one of `Page.GetImage` there, or words and numbers lack letters.
  CForm PlaceTextUnder(CImage const& image) const;
  CForm PlaceTextUnder(CImage const& image, CDocument const& document) const;
};
