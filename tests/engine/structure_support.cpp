/*
 * Backs two holders that clean up after themselves: a text whose handle is destroyed with it, and
 * a whole copy of a document, closed once written so that it can be read by its path, whose folder
 * goes with it.
 */
#include "tests/engine/structure_support.h"

#include <cstdlib>
#include <filesystem>

#include "engine/api/hx_extra.h"
#include "engine/base/text.h"
#include "engine/document/document.h"
#include "engine/writing/writer.h"

CallersText::CallersText(std::string const& text) : handle_(HandOut(Utf8ToUtf16(text))) {}

CallersText::~CallersText() { HXExtra::DestroyText(handle_); }

std::string CallersText::Utf8() const { return Utf16ToUtf8(TextOf(handle_)); }

SavedCopy::SavedCopy(CoreDoc doc) : folder(std::filesystem::temp_directory_path() / "structure-XXXXXX") {
  EXPECT_TRUE(mkdtemp(folder.data()));
  path = folder + "/saved.pdf";
  std::unique_ptr<File> const file = File::OpenOnDisk(path, FileOpenMode::Create);
  WriteWhole(Document::Of(doc).Store(), *file, {});
  file->Close();
}

SavedCopy::~SavedCopy() { std::filesystem::remove_all(folder); }
