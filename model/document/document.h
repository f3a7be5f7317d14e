// A PDF document. It belongs to the thread that opened it; everything obtained from it ends with it.
//
//   CDocument const document(u"/tmp/in.pdf");
//   document.GetRoot().Get(u"Pages");
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "document/password.h"
#include "engine/api/brio_support.h"
#include "engine/api/codes_navigation.h"
#include "framework/core_reference.h"
#include "framework/handles.h"
#include "framework/scope_guard.h"
#include "pdfobjects/dictionary.h"

class CBookmark;
class CCancelProc;
class CCollection;
class CDotNetStreamFile;
class CFileAttachment;
class CFont;
class CNameTree;
class COptionalContentConfig;
class COptionalContentContext;
class COptionalContentGroup;
class CPage;
class CPDFArray;
class CPDFObjectEnumProc;
class CPrintCancelProc;
class CPrintProgressProc;
class CPrintUserParams;
class CProgressMonitor;
class CRedaction;
class CReportProc;
struct CColorConvertParams;
struct CFlattenTransparencyParams;
class CWatermarkTextParams;
struct CPageLabel;
struct CPDFAConvertParams;
struct CPDFXConvertParams;
struct CRect;
struct CWatermarkParams;
struct CXPSConvertParams;
struct ErrorTitle;

using CoreFileHolder = CoreHolder<BrioSupport::CloseFile>;

// One for each document of the engine that the thread has open, known by it.
class CDocumentImpl : public Disposable {
 public:
  // The one that there is, or a new one.
  static boost::intrusive_ptr<CDocumentImpl> For(CoreDocumentHolder document);

  // Null when the thread has not opened that document.
  static CDocumentImpl* Find(CoreDoc document);

  CDocumentImpl(Container const& library, CoreDocumentHolder document);

  CoreDoc CoreDocument() const { return document_.Get(); }

  // The path of the file that it reads and is saved to, as the caller gave it.
  std::optional<WString> const& FileName() const { return fileName_; }
  struct OwnFile {
    explicit OwnFile(WString const& path);

    WString name;
    std::string place;  // the same, wherever the process goes
  };
  void SetOwnFile(OwnFile file) noexcept;
  void SetSourceName(WString const& path) { fileName_ = path; }  // of a file in another format, which is never saved to
  bool HasOwnFile() const { return !place_.empty(); }
  bool IsOwnFile(WString const& path) const;

  std::shared_ptr<CoreFileHolder> file;           // the caller's stream that it reads from, or null
  std::vector<CoreReference<CoreFont>> ocrFonts;  // of recognised text, until they are embedded

 private:
  void Release() override;

  CoreDocumentHolder document_;
  uint64_t const call_;  // that opened it
  std::optional<WString> fileName_;
  std::string place_;  // as in OwnFile; empty without one
};

class CDocument : public HasImplementation<CDocumentImpl> {
 public:
  // ---- Making and opening one (opening.cpp) -------------------------------------------------------------------------

  CDocument();  // without pages

  explicit CDocument(WString const& path);

  // Opens a file with a password that must permit the operation. Without `repair`, a damaged file is refused.
  CDocument(WString const& path, Password const& password, PermOperation operation, bool repair);

  // Converts an XPS file.
  CDocument(WString const& path, CXPSConvertParams const& parameters);

  // Opens a stream, which the document reads until it is closed.
  explicit CDocument(CDotNetStreamFile* stream);
  CDocument(CDotNetStreamFile* stream, Password const& password, PermOperation operation, bool repair);

  explicit CDocument(CoreDocumentHolder document) : CDocument(CDocumentImpl::For(std::move(document))) {}
  explicit CDocument(boost::intrusive_ptr<CDocumentImpl> implementation)
      : HasImplementation(std::move(implementation)) {}

  // Another handle of the same document. Whatever version the next save is to write stays with the first one.
  CDocument(CDocument const& other) : HasImplementation(other) {}
  CDocument& operator=(CDocument const&) = delete;

  CoreDoc GetCoreDocument() const { return implementation_->CoreDocument(); }

  // ---- Its pages (pages.cpp) ----------------------------------------------------------------------------------------
  // They count from 0. `after` is a PagePosition.

  int32_t GetNumPages() const;
  CPage GetPage(int32_t index) const;
  CPage CreatePage(int32_t after, CRect const& mediaBox);  // a blank one
  void DeletePages(int32_t first, int32_t last);
  void MovePage(int32_t after, int32_t page);  // both as they are numbered before

  // Copies pages of any document, with what belongs to them. A count may be PagePosition::All.
  void InsertPages(int32_t after, CDocument const& source, int32_t first, int32_t count, InsertFlags flags);

  // The same in the place of as many pages. Without their own annotations, the copies take over the old ones.
  void ReplacePages(int32_t start, CDocument const& source, int32_t first, int32_t count, bool withAnnotations);

  PageMode GetPageMode() const;
  void SetPageMode(PageMode mode);

  // ---- Saving and closing (saving.cpp) ------------------------------------------------------------------------------
  // A failed or cancelled save throws and leaves document and target as they were. Monitor and cancel may be null.

  // Saves, with SaveFlags::Full, a whole new file, from which the document reads from then on, unless there is Copy,
  // too. Without Full only the changes, behind the old bytes; then the path must be that of the document's own file.
  void Save(SaveFlags flags, WString const& path, CProgressMonitor* monitor = nullptr, CCancelProc* cancel = nullptr);
  void Save(SaveFlags flags, CProgressMonitor* monitor = nullptr, CCancelProc* cancel = nullptr);  // to its own file

  // A copy; whole, unless the document is closed afterwards.
  void Save(SaveFlags flags, CDotNetStreamFile* target, CProgressMonitor* monitor = nullptr,
            CCancelProc* cancel = nullptr);

  void Close();  // ends all that was obtained from the document

  // ---- Printing (printing.cpp) --------------------------------------------------------------------------------------
  // Both procedures may be null.

  void Print(CPrintUserParams& params, CPrintCancelProc* cancel = nullptr, CPrintProgressProc* progress = nullptr);

  // What the printer would get.
  void PrintToFile(CPrintUserParams& params, CPrintCancelProc* cancel, CPrintProgressProc* progress,
                   WString const& path);
  void PrintToFile(CPrintUserParams& params, CPrintCancelProc* cancel, WString const& path) {
    PrintToFile(params, cancel, nullptr, path);
  }
  void PrintToFile(CPrintUserParams& params, WString const& path) { PrintToFile(params, nullptr, nullptr, path); }

  // Writes PostScript for no printer in particular.
  void ExportAsPostScript(CPrintUserParams& params, CPrintCancelProc* cancel, CPrintProgressProc* progress,
                          WString const& path);
  void ExportAsPostScript(CPrintUserParams& params, CPrintCancelProc* cancel, WString const& path) {
    ExportAsPostScript(params, cancel, nullptr, path);
  }
  void ExportAsPostScript(CPrintUserParams& params, WString const& path) {
    ExportAsPostScript(params, nullptr, nullptr, path);
  }

  // ---- Protection (security.cpp) ------------------------------------------------------------------------------------

  // Protects the document with the next save. The user's password only opens, the owner's gives all rights. Without a
  // user password anybody opens it, without one for the owner the user's counts as both.
  void Secure(Permissions permissions, Password const* ownerPassword, Password const* userPassword,
              EncryptionType type = EncryptionType::Current, bool encryptMetadata = true);
  void Unsecure();

  // Whether an operation is permitted. A right password widens what is, for as long as the document is open.
  bool PermRequest(PermOperation operation) const;
  bool PermRequest(Password const& password, PermOperation operation) const;

  Permissions GetPermissionFlags() const;  // none for an unprotected document
  bool GetHasSignature() const;

  // ---- Its state (state.cpp) ----------------------------------------------------------------------------------------

  bool Is(DocumentFlags flag) const;
  void Set(DocumentFlags flag, bool on);
  CompressionLevel GetCompressionLevel() const;
  std::optional<WString> GetFileName() const { return implementation_->FileName(); }

  int16_t GetMajorVersion() const { return GetVersion().major; }
  int16_t GetMinorVersion() const { return GetVersion().minor; }
  void SetMinorVersion(int16_t minor);  // for the next save through this handle
  WString GetVersionString() const;     // "1.7"

  // ---- What it says of itself (metadata.cpp) ------------------------------------------------------------------------
  // Information entries and XMP metadata are kept in step. What is missing is empty, and an empty entry is removed.

  WString GetInfo(WString const& key) const;  // "Title", "Author" …
  void SetInfo(WString const& key, WString const& value);
  CPDFDict GetInfoDict() const;

  WString GetXMPMetadata() const;  // all of it, as XML
  void SetXMPMetadata(WString const& packet);

  // Paths are such as "xmpMM:History[0]/stEvt:when". Items count from 0; writing at their count adds one.
  WString GetXMPMetadataProperty(WString const& namespaceURI, WString const& path) const;
  void SetXMPMetadataProperty(WString const& namespaceURI, WString const& prefix, WString const& path,
                              WString const& value);
  int32_t CountXMPMetadataArrayItems(WString const& namespaceURI, WString const& path) const;
  WString GetXMPMetadataArrayItem(WString const& namespaceURI, WString const& path, int32_t index) const;
  void SetXMPMetadataArrayItem(WString const& namespaceURI, WString const& prefix, WString const& path, int32_t index,
                               WString const& value);

  // The keywords from all places that have some, each once. Merging writes them to all.
  WString GetMergedXMPKeywords() const;
  void MergeXMPKeywords();

  WString GetBaseURI() const;  // for links that are relative
  void SetBaseURI(WString const& uri);

  // The file's identifier: one part stays for life, the other changes with each save. Null for a file without.
  std::unique_ptr<std::vector<uint8_t>> GetPermanentID() const;
  std::unique_ptr<std::vector<uint8_t>> GetInstanceID() const;

  // ---- Finding one's way in it (navigation.cpp) ---------------------------------------------------------------------

  CBookmark GetBookmarkRoot() const;  // there is always one

  // The first one with exactly that title, down to so many levels; null when there is none.
  std::unique_ptr<CBookmark> FindBookmark(WString const& title, int32_t depth = BookmarkDepth::AllLevels) const;

  // One for each range of pages that are numbered alike; none when they just count from 1.
  std::vector<CPageLabel> GetPageLabels() const;
  void SetPageLabels(std::vector<CPageLabel> const& labels);  // instead of all old ones; ends of ranges do not count
  WString FindLabelForPageNum(int32_t page) const;            // empty when there is no such page
  int32_t FindPageNumForLabel(WString const& label) const;    // -1 when no page has it

  // ---- What it has under names (attachments.cpp) --------------------------------------------------------------------

  // Finds a tree by its key in the catalog's name dictionary, such as "Dests".
  std::unique_ptr<CNameTree> GetNameTree(WString const& name) const;  // null when there is none
  CNameTree CreateNameTree(WString const& name) const;                // the one that there is, or a new one
  void RemoveNameTree(WString const& name);

  // The embedded files but for broken ones, in the order of their names. Throws std::runtime_error when there are none.
  using Attachments = std::vector<boost::shared_ptr<CFileAttachment>>;
  Attachments GetAttachments() const;

  // The same for a part of such a tree: adds what is in a "Names" array, or below a node.
  void CollectNamesOfTree(CPDFArray const& names, Attachments& attachments) const;
  void LookForKidsInNameTree(CPDFDict const& node, Attachments& attachments) const;

  // The portfolio that viewers show of them.
  std::unique_ptr<CCollection> GetCollection() const;  // null when there is none
  void CreateCollection();                             // if there is none
  void RemoveCollection();                             // the files stay

  // ---- Its layers (layers.cpp) --------------------------------------------------------------------------------------

  std::vector<COptionalContentGroup> GetOptionalContentGroups() const;
  void RemoveOCG(COptionalContentGroup const& group);  // its content stays, and is always shown
  void RemoveDuplicateOCG();                           // of groups with the same name, the first one takes over all

  COptionalContentContext GetOptionalContentContext() const;  // what is shown now

  // What the file says. The default one is null in a document without layers; the list begins with it.
  std::unique_ptr<COptionalContentConfig> GetDefaultOptionalContentConfig() const;
  std::vector<COptionalContentConfig> GetOptionalContentConfigs() const;

  // Deletes what is hidden and makes the rest ordinary content.
  bool FlattenOptionalContent();
  bool FlattenOptionalContent(COptionalContentContext const& context);

  // ---- Services (services/) -----------------------------------------------------------------------------------------

  // Stamps pages with the look of a page, of any document, or with text.
  void Watermark(CPage const& source, CWatermarkParams const& placement);
  void Watermark(CWatermarkTextParams const& text, CWatermarkParams const& placement);

  // ---- Redaction (redaction.cpp) ------------------------------------------------------------------------------------

  // Removes what a mark covers, or all marks (null), with the marks, for good. Always false; throws std::runtime_error,
  // with nothing changed.
  bool ApplyRedactions(CRedaction const* redaction = nullptr);
  // A copy for archives or print shops, which looks the same and is to be saved with the flags that it tells; null when
  // it cannot comply.
  std::unique_ptr<CDocument> CloneAsPDFADocumentInternal(PdfAType type, CPDFAConvertParams const& parameters) const;
  std::unique_ptr<CDocument> CloneAsPDFXDocumentInternal(PdfXType type, CPDFXConvertParams const& parameters) const;
  SaveFlags RetrieveCloneAsPDFADocumentSaveFlags() const { return pdfASaveFlags_; }  // none for other documents
  SaveFlags RetrieveCloneAsPDFXDocumentSaveFlags() const { return pdfXSaveFlags_; }

  // ---- Its fonts (fonts.cpp) ----------------------------------------------------------------------------------------

  std::vector<CFont> GetFonts(int32_t first, int32_t last) const;  // on these pages, with forms and annotations
  std::vector<CFont> GetLoadedFonts() const;                       // that were read since it was opened

  // Embeds as much as is shown of each font that the file only names, without changing the text. What cannot be
  // embedded is reported. All three procedures may be null.
  void EmbedFonts(EmbedFlags flags = EmbedFlags::None, CProgressMonitor* monitor = nullptr,
                  CCancelProc* cancel = nullptr, CReportProc* report = nullptr);
  // The same for some of the document's fonts. Throws std::runtime_error when one is another document's.
  void EmbedFonts(std::vector<CFont> const& fonts, EmbedFlags flags = EmbedFlags::None,
                  CProgressMonitor* monitor = nullptr, CCancelProc* cancel = nullptr, CReportProc* report = nullptr);
  void AddOCRFont(CoreFont font) const;  // of recognised text, for the next save
  void EmbedOCRFonts();                  // at once

  // ---- Conversions (services) ---------------------------------------------------------------------------------------

  // All pages, one after the other: those before a failure stay converted.
  bool ColorConvertPages(CColorConvertParams const& params);

  // Makes what is transparent opaque, and leaves the look. The answer is how many pages have changed.
  int32_t FlattenTransparency();
  int32_t FlattenTransparency(CFlattenTransparencyParams const& params, int32_t firstPage = 0,
                              int32_t lastPage = PagePosition::Last);

  // ---- Its objects --------------------------------------------------------------------------------------------------

  CPDFDict GetRoot() const;  // the catalog

  // The indirect object of that number; null when there is none.
  std::unique_ptr<CPDFObject> FindPDFObjectByID(int32_t number) const;

  // All indirect objects, each without a value.
  bool EnumIndirectPDFObjects(CPDFObjectEnumProc& procedure) const;

 private:
  struct Version {
    int16_t major = -1, minor = -1;
  };
  Version GetVersion() const;
  void Write(SaveFlags flags, CoreSaveRecord record, ErrorTitle const& title, CProgressMonitor* monitor,
             CCancelProc* cancel, WString const* newName = nullptr);

  template <class Convert>
  std::unique_ptr<CDocument> Clone(SaveFlags CDocument::*flags, Convert&& convert) const;

  std::shared_ptr<Version> const pendingVersion_ = std::make_shared<Version>();  // -1: as it is
  SaveFlags pdfASaveFlags_ = {}, pdfXSaveFlags_ = {};
};

// Null when the thread has not opened that document.
std::unique_ptr<CDocument> FindDocument(CoreDoc document);

// After a save, which may have found that a copy for archives or print shops follows its standard no more (services).
void LogLostStandard(CoreDoc document);
