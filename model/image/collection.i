%{
#include "image/collection.h"
%}

/// Several images that belong together, such as the pages of a TIFF file.
EXPORT(ImageCollection)
class CImageCollection {
 public:
  /// Creates a collection without images.
  CImageCollection();
  /// Reads all pages of a TIFF file, or the image of another file. The images can be used in any document.
  CImageCollection(WString const& path);
  CImageCollection(WString const& path, CDocument *document);
  /// Creates a collection with one image.
  CImageCollection(CImage image);
  ~CImageCollection();
  /// Adds an image at the end. Changes in that image are seen here, too.
  void Append(CImage image);
  /// The number of images.
  READ_ONLY(int32_t, Count)
  /// An image of the collection. Throws when there is none with that number.
  CImage GetImage(int32_t index);
  /// Writes all images to a file, which replaces an existing one. Only TIFF files hold more than one.
  void Save(WString const& path, ImageType type);
  void Save(WString const& path, ImageType type, CImageSaveParams parameters);
};
