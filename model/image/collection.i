%{
#include "image/collection.h"
%}

/// Several images that belong together, such as the pages of a TIFF file.
EXPORT(ImageCollection)
class CImageCollection {
 public:
  /// Without images.
  CImageCollection();
  /// All pages of a TIFF file, or the picture of another one. They are stored in the document, if one is given, and can be
  /// used in any.
  CImageCollection(WString const& path);
  CImageCollection(WString const& path, CDocument *document);
  /// With one image.
  CImageCollection(CImage image);
  ~CImageCollection();
  /// Adds an image at the end. It stays the same image: changes in it are seen here, too.
  void Append(CImage image);
  /// How many it has.
  READ_ONLY(int32_t, Count)
  /// The image with that number, counted from 0. Throws when there is none.
  CImage GetImage(int32_t index);
  /// Writes all to a file, which replaces another one. Only TIFF files hold more than one.
  void Save(WString const& path, ImageType type);
  void Save(WString const& path, ImageType type, CImageSaveParams parameters);
};
