// Several images that belong together, such as the pages of a TIFF file.
//
//   CImageCollection scan(u"scan.tif");
//   scan.Append(CImage(u"last page.png"));
//   scan.Save(u"all.tif", ImageType::TIFF);
#pragma once

#include <vector>

#include "image/image.h"
#include "image/save_params.h"

class CImageCollection {
 public:
  CImageCollection() = default;
  explicit CImageCollection(CImage const& image) : images_{image} {}
  // All pages of a TIFF file, or the picture of another one. Null is the library's temporary document.
  explicit CImageCollection(WString const& path, CDocument const* document = nullptr);

  void Append(CImage const& image) { images_.push_back(image); }
  int32_t GetCount() const { return int32_t(images_.size()); }
  CImage GetImage(int32_t index) const;  // from 0

  // Writes all images. Only TIFF files hold more than one.
  void Save(WString const& path, ImageType type, CImageSaveParams const& params = {}) const;

 private:
  std::vector<CImage> images_;
};
