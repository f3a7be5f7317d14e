/*
 * Opens PDF documents for tests, from bytes put into an in-memory file or from a path on disk, and
 * reads a page's content back as one line. The destructor releases the document first and the file
 * after it, since members go after the destructor's body, so the document can read its file until
 * the end.
 */
#include "tests/engine/document_support.h"

#include <algorithm>

#include "engine/api/core.h"
#include "engine/content/content_source.h"
#include "engine/document/pages.h"

TestDocument::TestDocument(std::string const& bytes) {
  ThrowErrors const errors;
  CoreFile opened;
  BrioSupport::OpenFile(BrioSupport::GetMemoryFileSystem(), nullptr, FileOpenMode::Create, &opened);
  file.reset(opened);
  BrioSupport::WriteFile(opened, bytes.data(), static_cast<int32_t>(bytes.size()));
  doc = RARuziv::OpenDocumentFile(opened, {}, 1);
}

TestDocument::~TestDocument() { RARuziv::ReleaseDocument(doc); }

CoreDoc OpenOnDisk(std::string const& path, char const* password) {
  ThrowErrors const errors;
  CorePath const corePath = BrioSupport::MakePath(nullptr, Name("Cstring"), path.c_str(), nullptr);
  // It captures nothing, so that + can turn it into a plain function pointer; the password comes
  // in through data.
  auto const authorize = [](CoreDoc doc, void* data) {
    return Bool16(RARuziv::RequestPermission(doc, 1, PermOperation::Open, static_cast<char const*>(data)) ==
                  PermStatus::Granted);
  };
  CoreCallback const callback{reinterpret_cast<CoreProc>(+authorize)};
  struct Release {
    CorePath path;
    ~Release() { BrioSupport::ReleasePath(nullptr, path); }
  } const release{corePath};
  return password ? RARuziv::OpenDocumentWithPassword(corePath, nullptr, callback, const_cast<char*>(password), 1)
                  : RARuziv::OpenDocument(corePath, nullptr, {}, 1);
}

Atom Name(char const* name) { return Core::MakeAtom(name); }

std::string ContentOf(CoreDoc doc, int32_t page) {
  Document& document = Document::Of(doc);
  std::string text = ContentSource::OfPage(document, document.Part<Pages>().At(page)).text;
  // Line ends become blanks first, so that the loop below strips trailing ones too.
  std::replace(text.begin(), text.end(), '\n', ' ');
  while (!text.empty() && text.back() == ' ') text.pop_back();
  return text;
}
