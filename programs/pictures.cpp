// Does with pictures what callers do, for measuring. FILE is a document, whose images are taken, or a picture file:
//   pictures split FILE PREFIX    writes them as PREFIX-000.tif and so on, uncompressed
//   pictures join FILE COPY       writes them as the pages of one TIFF file
//   pictures put FILE COPY        makes a document of them, a page for each
//   pictures read FILE COPY       puts the text that they show under them, so that it can be found; English only
// Or draws the pages of a document, at 72 pixels per inch:
//   pictures png|jpeg FILE PREFIX    writes them as PREFIX-0001.png and so on
//   pictures pixels FILE -           looks at their pixels only
#include <cstdio>
#include <fstream>
#include <functional>
#include <optional>
#include <string>

#include "content/container.h"
#include "content/content.h"
#include "content/form.h"
#include "document/document.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "image/collection.h"
#include "ocr/engine.h"
#include "page/draw_params.h"
#include "page/page.h"

namespace {

// Picks a command from a table in main and runs it while the library object lives. For split, join
// and put, Run gathers the images of a picture file, or of all pages of a document in their order,
// and hands the collection to the command. This function does the gathering for pages and descends
// into containers and forms. Reading text works on a document, so a picture file goes through Put
// first; drawing goes page by page without a collection. Exceptions end in main with exit code 1.
void TakeImages(CContent const& content, CImageCollection& images) {
  for (int32_t i = 0; i < content.GetNumElements(); i++) {
    std::unique_ptr<CElement> const element = content.GetElement(i);
    if (auto const* const image = dynamic_cast<CImage const*>(element.get())) {
      images.Append(*image);
    } else if (auto const* const container = dynamic_cast<CContainer const*>(element.get())) {
      TakeImages(*container->GetContent(), images);
    } else if (auto const* const form = dynamic_cast<CForm const*>(element.get())) {
      TakeImages(*form->GetContent(), images);
    }
  }
}

void Split(CImageCollection const& images, std::string const& prefix) {
  CImageSaveParams params;
  params.Compression = ImageCompression::NONE;
  for (int32_t i = 0; i < images.GetCount(); i++) {
    // Just enough for the largest index: a dash, ten digits, the extension of four characters and
    // the final zero make 16.
    char name[16];
    std::snprintf(name, sizeof name, "-%03d.tif", i);
    // A collection of one image for each file, since a TIFF file would otherwise take them all, as
    // in Join.
    CImageCollection(images.GetImage(i)).Save(StringToWString(prefix + name), ImageType::TIFF, params);
  }
}

void Join(CImageCollection const& images, std::string const& copy) {
  images.Save(StringToWString(copy), ImageType::TIFF);
}

void Put(CImageCollection const& images, std::string const& copy) {
  CDocument document;
  for (int32_t i = 0; i < images.GetCount(); i++) {
    CImage const image = images.GetImage(i);
    // The page is exactly as large as its image. The first argument is one less than the number of
    // pages so far: -1 for the first image, 1 for the third.
    CPage page = document.CreatePage(i - 1, image.GetBoundingBox());
    page.GetContent().AddElement(image);
    page.UpdateContent();
  }
  document.Save(SaveFlags::Full | SaveFlags::CloseAfterSave, StringToWString(copy));
}

// Only the first byte decides: a PDF file starts with '%'. Everything else counts as a picture,
// even an empty file or one that does not open, so such errors show up when the image collection
// is made.
bool IsPicture(std::string const& path) {
  std::ifstream file(path);
  return file.get() != '%';
}

using Command = void (*)(CImageCollection const&, std::string const&);

void Run(Command command, std::string const& path, std::string const& copy) {
  CoreErrorHandlerScope const call;
  if (IsPicture(path)) return command(CImageCollection(StringToWString(path)), copy);
  // Declared before the images, so that it is destroyed after them and is still open while the
  // command works.
  CDocument const document(StringToWString(path));
  CImageCollection images;
  for (int32_t page = 0; page < document.GetNumPages(); page++) TakeImages(document.GetPage(page).GetContent(), images);
  command(images, copy);
}

void PlaceTextUnderImages(CContent content, CDocument const& document, COCREngine const& engine) {
  for (int32_t i = 0; i < content.GetNumElements(); i++) {
    std::unique_ptr<CElement> const element = content.GetElement(i);
    if (auto const* const image = dynamic_cast<CImage const*>(element.get())) {
      // One element comes in and one goes out, so the count and the indexes behind i stay as they
      // were, and the loop goes on with the next element. Forms are not entered here, unlike in
      // TakeImages.
      content.AddElement(engine.PlaceTextUnder(*image, document), i);
      content.RemoveElement(i);
    } else if (auto const* const container = dynamic_cast<CContainer const*>(element.get())) {
      PlaceTextUnderImages(*container->GetContent(), document, engine);
    }
  }
}

void Read(std::string const& file, std::string const& copy) {
  CoreErrorHandlerScope const call;
  bool const isPicture = IsPicture(file);
  // Put writes its document to the copy, which is then opened, given its text and saved under the
  // same name.
  if (isPicture) Run(Put, file, copy);
  CDocument document(StringToWString(isPicture ? copy : file));
  COCREngine const engine;
  for (int32_t i = 0; i < document.GetNumPages(); i++) {
    CPage page = document.GetPage(i);
    PlaceTextUnderImages(page.GetContent(), document, engine);
    page.UpdateContent();
  }
  document.Save(SaveFlags::Full, StringToWString(copy));
}

void Draw(std::string const& path, std::string const& prefix, ImageType type) {
  // Optional, so that the document can be opened inside an error scope of its own and still
  // outlive it. Each page below gets a scope, too.
  std::optional<CDocument> document;
  {
    CoreErrorHandlerScope const call;
    document.emplace(StringToWString(path));
  }
  CPageImageParams params;
  params.Smoothing = SmoothFlags::Text | SmoothFlags::LineArt | SmoothFlags::Images;
  params.SetHorizontalResolution(72);
  params.SetVerticalResolution(72);
  for (int32_t i = 0; i < document->GetNumPages(); i++) {
    CoreErrorHandlerScope const call;
    CPage const page = document->GetPage(i);
    CImage const image = page.GetImage(CRect(), params);
    // Unknown stands for the command that only measures: it fetches the pixels and writes no file.
    if (type == ImageType::Unknown) {
      image.GetData();
      continue;
    }
    char name[16];
    // Counts from 1 like page numbers, whereas Split counts from 0.
    std::snprintf(name, sizeof name, "-%04d.%s", i + 1, type == ImageType::PNG ? "png" : "jpg");
    image.Save(StringToWString(prefix + name), type);
  }
}

}  // namespace

int main(int count, char** arguments) {
  // Takes exactly three arguments, also for pixels, which ignores the last one.
  std::string const command = count == 4 ? arguments[1] : "";
  struct {
    char const* name;
    std::function<void(std::string const& path, std::string const& copy)> run;
  } const commands[] = {
      {"split", [](auto&& path, auto&& copy) { Run(Split, path, copy); }},
      {"join", [](auto&& path, auto&& copy) { Run(Join, path, copy); }},
      {"put", [](auto&& path, auto&& copy) { Run(Put, path, copy); }},
      {"read", Read},
      {"png", [](auto&& path, auto&& copy) { Draw(path, copy, ImageType::PNG); }},
      {"jpeg", [](auto&& path, auto&& copy) { Draw(path, copy, ImageType::JPEG); }},
      {"pixels", [](auto&& path, auto&& copy) { Draw(path, copy, ImageType::Unknown); }},
  };
  for (auto const& one : commands) {
    if (command != one.name) continue;
    try {
      CLibrary const library;
      one.run(arguments[2], arguments[3]);
      return 0;
    } catch (std::exception const& error) {
      std::fprintf(stderr, "%s\n", error.what());
      return 1;
    }
  }
  std::fprintf(stderr, "pictures split|join|put|read|png|jpeg|pixels FILE COPY\n");
  return 2;
}
