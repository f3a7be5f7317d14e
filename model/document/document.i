%{
#include "content/font.h"
#include "document/document.h"
#include "navigation/attachment.h"
#include "navigation/bookmark.h"
#include "navigation/collection.h"
#include "optionalcontent/configuration.h"
#include "optionalcontent/context.h"
#include "page/page.h"
#include "pdfobjects/trees.h"
#include "services/print_user_params.h"
%}

// Texts that leave no copies behind.
%apply std::u16string const & { Password const &, Password const * };
%typemap(in) Password const & (std::optional<Password> password) %{
  if (!$input) RefuseNullText();
  $1 = &password.emplace(ViewOfBstr($input));
%}
%typemap(csin, pre="    var text_$csinput = Native.GivenText($csinput);",
         post="      Native.FreeText(text_$csinput);") Password const * "text_$csinput"
%typemap(csin, pre="    var text_$csinput = Native.GivenText(Limits.Passwords(ownerPassword, userPassword));",
         post="      Native.FreeText(text_$csinput);") Password const *ownerPassword "text_$csinput"
%typemap(in) Password const * (std::optional<Password> password) %{
  if ($input) $1 = &password.emplace(ViewOfBstr($input));
%}

%typemap(cstype) std::vector<boost::shared_ptr<CFileAttachment>>& found "FileAttachmentPtrVector"
%typemap(csin) std::vector<boost::shared_ptr<CFileAttachment>>& found "NativeObject.Handle($csinput)"

// What the engine keeps as a DocumentFlags of that name.
%define STATE(NAME)
  %feature("action") Get##NAME "result = arg1->Is(DocumentFlags::" #NAME ");"
  READ_ONLY(bool, NAME)
%enddef
%define CALLERS_STATE(NAME)
  %feature("action") Get##NAME "result = arg1->Is(DocumentFlags::" #NAME ");"
  %feature("action") Set##NAME "arg1->Set(DocumentFlags::" #NAME ", arg2);"
  PROPERTY(bool, NAME)
%enddef


// A text that the document has under that name.
%define INFORMATION(NAME)
  %feature("action") Get##NAME "result = arg1->GetInfo(u\"" #NAME "\");"
  %feature("action") Set##NAME "arg1->SetInfo(u\"" #NAME "\", *arg2);"
  PROPERTY_OF(WString, WString const&, NAME)
%enddef

%typemap(csbody) CDocument %{
  internal Document(global::System.IntPtr pointer, bool owned) : base(pointer, owned) {
    Weigh(1 << 20);  // more or less, so that no more than a hundred are left open
  }
%}

%typemap(csin) SaveFlags "Limits.Flags($csinput)"
/// A PDF document. It belongs to the thread that opened it, and so does all that is obtained from it, which ends with
/// it. Dispose of it to close its file.
EXPORT(Document)
class CDocument {
 public:
  /// A new document without pages.
  CDocument();
  /// Opens a file. Damage is repaired; `WasRepaired` tells. Throws a PasswordException for one that needs a password.
  CDocument(WString const& path);
  /// Opens a protected file with a password that permits an operation. Throws a PasswordException for one that does
  /// not. Without `repair`, a damaged file is refused.
  CDocument(WString const& path, Password const& password, PermOperation operation, bool repair);
  /// Converts an XPS or OpenXPS file. Save the document with a path: its `FileName` is that of the XPS file.
  CDocument(WString const& path, CXPSConvertParams parameters);
  /// Opens a document from a stream, which it reads until it is closed: always from the beginning. A stream that cannot
  /// seek is read into memory at once.
  CDocument(CDotNetStreamFile *stream);
  /// Opens a protected document from a stream with a password that permits an operation. Throws a PasswordException for
  /// one that does not. Without `repair`, a damaged one is refused.
  CDocument(CDotNetStreamFile *stream, Password const& password, PermOperation operation, bool repair);
  virtual ~CDocument();

  /// How many pages it has.
  READ_ONLY(int32_t, NumPages)
  /// The page with that number, counted from 0. Throws when there is none.
  CPage GetPage(int32_t index);
  /// Adds a blank page after the one with that number, or at a PagePosition such as `PagePosition.Last`.
  CPage CreatePage(int32_t after, CRect const& mediaBox);
  /// Deletes pages from the first to the last, both included and counted from 0. What shows only on them is no longer in
  /// the file once it was saved with `SaveFlags.Full`. Bookmarks that led to them stay, with their titles, and lead
  /// nowhere: remove them with `Bookmark.Destroy`.
  void DeletePages(int32_t first, int32_t last);
  /// Copies pages of another document, or of this one, with their links, fields, layers and tags; bookmarks come along only
  /// with `InsertFlags.WithBookmarks`. They come after the page with that number, or at a PagePosition. The count may be
  /// `PagePosition.All`. Page labels, attachments and scripts of the other document stay there: fields that
  /// call functions of these scripts compute no more.
  void InsertPages(int32_t after, CDocument const& source, int32_t first, int32_t count, InsertFlags flags);
  /// Puts copies of pages of another document in the place of as many pages of this one. Without their own annotations,
  /// they take over the old ones.
  void ReplacePages(int32_t start, CDocument const& source, int32_t first, int32_t count, bool withAnnotations);
  /// Moves a page to behind another one, both numbered as before, or to a PagePosition.
  void MovePage(int32_t after, int32_t page);
  /// What viewers show beside the pages when they open it.
  PROPERTY(PageMode, PageMode)

  /// Saves it to a file. With `SaveFlags.Full` a whole new one, from which it reads from then on, unless there is
  /// `SaveFlags.Copy`, too. Without Full the changes only, behind the old content of its own file, so that signatures
  /// stay valid. A failed save changes nothing.
  void Save(SaveFlags flags, WString const& path);
  /// Writes it to a file. The monitor hears how far it is, the cancel procedure can stop it; both may be null.
  void Save(SaveFlags flags, WString const& path, CProgressMonitor *monitor, CCancelProc *cancel);
  /// Saves it to its own file: with `SaveFlags.Full` anew, without it by adding the changes behind the old content, so
  /// that signatures stay valid.
  void Save(SaveFlags flags);
  /// Saves it to its own file. The monitor hears how far it is, the cancel procedure can stop it; both may be null.
  void Save(SaveFlags flags, CProgressMonitor *monitor, CCancelProc *cancel);
  %typemap(csin) SaveFlags "Limits.Flags($csinput & ~SaveFlags.Copy)"  // what goes to a stream is always a copy
  /// Writes a copy to a stream, from the position of the stream on: a whole new file, which breaks signatures. Only
  /// with `SaveFlags.CloseAfterSave` and without Full, it is the old file with the changes behind it, and they stay
  /// valid. The monitor hears how far it is, the cancel procedure can stop it; both may be null.
  void Save(SaveFlags flags, CDotNetStreamFile *target, CProgressMonitor *monitor, CCancelProc *cancel);
  /// Writes a copy to a stream, from the position of the stream on: a whole new file, which breaks signatures. Only
  /// with `SaveFlags.CloseAfterSave` and without Full, it is the old file with the changes behind it, and they stay
  /// valid.
  void Save(SaveFlags flags, CDotNetStreamFile *target);
  %typemap(csin) SaveFlags "Limits.Flags($csinput)"
  /// Closes it and its file. Whatever was obtained from it ends, but for elements of its content, which can go on to
  /// other documents: for their pictures, its file may stay open. Changes that were not saved are lost.
  void Close();

  /// Prints it on the printer that the parameters name, or else on the default one.
  void Print(CPrintUserParams &parameters);
  /// Prints it on that printer. The cancel procedure can stop it; it may be null.
  void Print(CPrintUserParams &parameters, CPrintCancelProc *cancel);
  /// Prints it on that printer. The cancel procedure can stop it, the other hears how far it is; both may be null.
  void Print(CPrintUserParams &parameters, CPrintCancelProc *cancel, CPrintProgressProc *progress);
  /// Writes what the printer would get to a file.
  void PrintToFile(CPrintUserParams &parameters, WString const &path);
  /// Writes what the printer would get to a file. The cancel procedure can stop it; it may be null.
  void PrintToFile(CPrintUserParams &parameters, CPrintCancelProc *cancel, WString const &path);
  /// Writes what the printer would get to a file. The cancel procedure can stop it, the other hears how far it is; both
  /// may be null.
  void PrintToFile(CPrintUserParams &parameters, CPrintCancelProc *cancel, CPrintProgressProc *progress,
                   WString const &path);
  /// Writes PostScript to a file, for no printer in particular.
  void ExportAsPostScript(CPrintUserParams &parameters, WString const &path);
  /// Writes PostScript to a file. The cancel procedure can stop it; it may be null.
  void ExportAsPostScript(CPrintUserParams &parameters, CPrintCancelProc *cancel, WString const &path);
  /// Writes PostScript to a file. The cancel procedure can stop it, the other hears how far it is; both may be null.
  void ExportAsPostScript(CPrintUserParams &parameters, CPrintCancelProc *cancel, CPrintProgressProc *progress,
                          WString const &path);

  /// Whether an operation is permitted with a password. A right one widens what is permitted for as long as the
  /// document is open.
  bool PermRequest(Password const& password, PermOperation operation);
  /// Whether an operation is permitted.
  bool PermRequest(PermOperation operation);
  /// What people may do who open the document with the user's password; 0 when it is not protected. These members ask for
  /// it: `Page.Content`, pictures of pages, printing, new attachments and copies of links. Words, redaction and changes of
  /// pages do not.
  READ_ONLY(Permissions, PermissionFlags)
  /// Protects the document, from the next save on. The user's password only opens it, with these permissions; the owner's
  /// gives all rights. Without one for the user (null) anybody opens it; one for the user alone counts as both. Throws
  /// without any password.
  void Secure(Permissions permissions, Password const *ownerPassword, Password const *userPassword);
  /// Protects it by a certain kind of encryption.
  void Secure(Permissions permissions, Password const *ownerPassword, Password const *userPassword, EncryptionType type);
  /// Protects it by a certain kind of encryption, perhaps with metadata that stay readable for everybody.
  void Secure(Permissions permissions, Password const *ownerPassword, Password const *userPassword, EncryptionType type,
              bool encryptMetadata);
  /// Removes the protection, from the next save on. Throws unless the document was opened with the owner's password.
  void Unsecure();
  /// Whether it has been signed, or has usage rights, which are a signature, too. Two ways to save leave signatures
  /// valid, both without `SaveFlags.Full`: to its own file, and to a stream with `SaveFlags.CloseAfterSave`.
  READ_ONLY(bool, HasSignature)

  /// Whether there are changes that were not saved.
  CALLERS_STATE(NeedsSave)
  /// Whether the next save needs `SaveFlags.Full`: it could only be opened repaired, was redacted or protected anew, or
  /// has no file yet.
  CALLERS_STATE(RequiresFullSave)
  /// Whether its file is deleted when it is closed: of a new document, the first that it is saved to. Saving under another
  /// name deletes the old file at once and keeps the new one.
  CALLERS_STATE(DeleteOnClose)
  /// Whether damaged objects read as null in place of throwing.
  CALLERS_STATE(SuppressErrors)
  /// A mark for your own use.
  CALLERS_STATE(IsEmbedded)
  /// Whether the file is linearized and nothing has been added since. Setting it changes this answer only, not the file.
  CALLERS_STATE(IsOptimized)
  /// Whether there are changes that were not saved.
  STATE(IsModified)
  /// Whether the file is ordered for reading it over a network from its first page on.
  STATE(IsLinearized)
  /// Always false.
  STATE(IsPxDF)
  /// Whether the file was damaged and has been repaired in memory, or its last changes were not saved completely and are
  /// left out. Saving it writes a sound one.
  STATE(WasRepaired)
  /// Whether the file says PDF 2.0 or higher.
  STATE(MajorVersionIsNewerThanCurrentLibrary)
  /// Whether the file says PDF 1.8 or 1.9.
  STATE(MinorVersionIsNewerThanCurrentLibrary)
  /// Whether the file says less than PDF 1.7.
  STATE(VersionIsOlderThanCurrentLibrary)
  /// How the objects of the file are stored.
  READ_ONLY(CompressionLevel, CompressionLevel)
  /// The 1 of PDF 1.7.
  READ_ONLY(int16_t, MajorVersion)
  /// The 7 of PDF 1.7. A new one is written by the next save.
  LIMITED(Digit, PROPERTY, int16_t, MinorVersion)
  /// Such as "1.7".
  READ_ONLY(WString, VersionString)
  /// The file that it came from or was last saved to; null when there is none.
  READ_ONLY(std::optional<WString>, FileName)

  /// Its title; empty when there is none.
  INFORMATION(Title)
  /// Who wrote it; empty when nobody is named.
  INFORMATION(Author)
  /// What it is about; empty when it does not say.
  INFORMATION(Subject)
  /// Its keywords; empty when there are none.
  INFORMATION(Keywords)
  /// The program that it was written in; empty when none is named.
  INFORMATION(Creator)
  /// The program that made a PDF of it; empty when none is named.
  INFORMATION(Producer)
  /// What it says of itself under a key, such as "Title"; empty when there is nothing.
  WString GetInfo(WString const& key) const;
  /// Sets what it says of itself under a key. An empty text removes the entry.
  void SetInfo(WString const& key, WString const& value);
  /// All that it says of itself, as an object of the file.
  READ_ONLY(CPDFDict, InfoDict)
  /// The XMP metadata as XML; empty when the file has none. `Title` and the like are stored apart from it. Throws when you
  /// set a text that is not XML.
  PROPERTY(WString, XMPMetadata)
  /// A property of its XMP metadata, such as "xmpMM:History[0]/stEvt:when"; empty when there is none.
  WString GetXMPMetadataProperty(WString const& namespaceURI, WString const& path) const;
  /// Sets a property of its XMP metadata.
  void SetXMPMetadataProperty(WString const& namespaceURI, WString const& prefix, WString const& path,
                              WString const& value);
  /// How many items a property of its XMP metadata has.
  int32_t CountXMPMetadataArrayItems(WString const& namespaceURI, WString const& path) const;
  /// An item of a property of its XMP metadata, counted from 0; empty when there is none.
  WString GetXMPMetadataArrayItem(WString const& namespaceURI, WString const& path, int32_t index) const;
  /// Sets an item of a property of its XMP metadata, counted from 0. One more than there are adds one.
  void SetXMPMetadataArrayItem(WString const& namespaceURI, WString const& prefix, WString const& path, int32_t index,
                               WString const& value);
  /// The keywords from all places that have some, each once.
  READ_ONLY(WString, MergedXMPKeywords)
  /// Writes the keywords from all places that have some to all of them.
  void MergeXMPKeywords();
  /// What relative web addresses in its links begin with.
  PROPERTY(WString, BaseURI)
  /// Stays the same for as long as the document lives; null for a file without. A copy.
  READ_ONLY(std::unique_ptr<std::vector<uint8_t>>, PermanentID)
  /// Changes with every save; null for a file without. A copy.
  READ_ONLY(std::unique_ptr<std::vector<uint8_t>>, InstanceID)

  /// What all bookmarks are below. There is always one.
  READ_ONLY(CBookmark, BookmarkRoot)
  /// The first bookmark with exactly that title, down to so many levels; null when there is none.
  std::unique_ptr<CBookmark> FindBookmark(WString const& title, int32_t depth);
  /// The first bookmark with exactly that title; null when there is none.
  std::unique_ptr<CBookmark> FindBookmark(WString const& title);
  /// How its pages are numbered: one entry for each range, none when they just count from 1. The list is a copy: set a
  /// new one to change it.
  PROPERTY(std::vector<CPageLabel>, PageLabels)
  /// What people read as the number of a page, such as "iv". The page is counted from 0; empty when there is none.
  WString FindLabelForPageNum(int32_t page);
  /// The page, counted from 0, that people know by that number; -1 when there is none.
  int32_t FindPageNumForLabel(WString const& label);

  /// A table in the catalog's name dictionary, such as "Dests"; null when there is none.
  std::unique_ptr<CNameTree> GetNameTree(WString const& name);
  /// A table in the catalog's name dictionary, which is made when it is missing.
  CNameTree CreateNameTree(WString const& name);
  /// Removes a table from the catalog's name dictionary.
  void RemoveNameTree(WString const& name);
  // The second and third make the property of C#, which is an empty list where the first refuses.
  READ_PROPERTY(std::vector<boost::shared_ptr<CFileAttachment>>, Attachments)
  %csmethodmodifiers CollectNamesOfTree "private";
  void CollectNamesOfTree(CPDFArray const& names, std::vector<boost::shared_ptr<CFileAttachment>>& found);
  %csmethodmodifiers LookForKidsInNameTree "private";
  void LookForKidsInNameTree(CPDFDict node, std::vector<boost::shared_ptr<CFileAttachment>>& found);
  /// The portfolio that viewers show of its attachments; null when there is none.
  READ_ONLY(std::unique_ptr<CCollection>, Collection)
  /// Makes it a portfolio, if it is none yet.
  void CreateCollection();
  /// Makes it an ordinary document again. Its attachments stay.
  void RemoveCollection();

  /// Its layers. The list is a copy, the layers in it are not.
  READ_ONLY(std::vector<COptionalContentGroup>, OptionalContentGroups)
  /// Removes a layer. Its content stays, and is always shown.
  void RemoveOCG(COptionalContentGroup group);
  /// Makes one layer of those that have the same name.
  void RemoveDuplicateOCG();
  /// Which layers are shown now. `DefaultOptionalContentConfig` has those that the file shows when it is opened.
  READ_ONLY(COptionalContentContext, OptionalContentContext)
  /// What the file says of its layers; null when it has none.
  READ_ONLY(std::unique_ptr<COptionalContentConfig>, DefaultOptionalContentConfig)
  /// All that the file says of its layers: the default one first, then others to choose from.
  READ_ONLY(std::vector<COptionalContentConfig>, OptionalContentConfigs)
  /// Deletes what is hidden, and makes the rest ordinary content, on all pages. True when that is done.
  bool FlattenOptionalContent();
  /// Deletes what is hidden while the layers have these states, and makes the rest ordinary content. True when that is
  /// done.
  bool FlattenOptionalContent(COptionalContentContext context);

  /// Removes for good what a redaction covers, or all of them for null: text, drawings, pictures, annotations and form
  /// fields, seen or not. What else tells of them goes, too: descriptions in tags, previews, and the form's XFA data.
  /// All signatures go, which name people and reasons; their fields stay, empty. Each area gets its color and its text.
  /// Bookmarks, other metadata, destinations and attachments stay. Always false: throws, with nothing changed, where
  /// something cannot be removed faithfully. The next save needs `SaveFlags.Full`, since the old file still holds it
  /// all.
  bool ApplyRedactions(CRedaction *redaction);
  bool ApplyRedactions();
  /// Stamps pages with the look of a page, which may be of another document. Its annotations are left out.
  void Watermark(CPage& page, CWatermarkParams& placement);
  /// Stamps pages with text. Throws when its font is not installed, or lacks a character that no other one has.
  void Watermark(CWatermarkTextParams& text, CWatermarkParams& placement);

  %csmethodmodifiers CloneAsPDFADocumentInternal "private";
  std::unique_ptr<CDocument> CloneAsPDFADocumentInternal(PdfAType type, CPDFAConvertParams parameters);
  %csmethodmodifiers CloneAsPDFXDocumentInternal "private";
  std::unique_ptr<CDocument> CloneAsPDFXDocumentInternal(PdfXType type, CPDFXConvertParams parameters);
  /// How a copy for archives is to be saved. `None` for other documents.
  SaveFlags RetrieveCloneAsPDFADocumentSaveFlags() const;
  /// How a copy for print shops is to be saved. `None` for other documents.
  SaveFlags RetrieveCloneAsPDFXDocumentSaveFlags() const;

  /// The fonts on the pages from the first to the last, both included and counted from 0, with those of forms and
  /// annotations. `PagePosition` names the last page, too.
  std::vector<CFont> GetFonts(int32_t first, int32_t last) const;
  /// The fonts that were read since it was opened.
  READ_ONLY(std::vector<CFont>, LoadedFonts)
  /// Embeds the fonts that the file only names, as far as its text needs them, so that it looks the same everywhere.
  /// What is not installed, or may not be embedded, stays as it is.
  void EmbedFonts();
  /// Embeds the fonts that the file only names. The flags say whether whole, and whether the 14 standard fonts, too.
  void EmbedFonts(EmbedFlags flags);
  /// Embeds the fonts that the file only names. The monitor hears how far it is, the cancel procedure can stop it, the
  /// report procedure hears of each font that cannot be embedded; all three may be null.
  void EmbedFonts(EmbedFlags flags, CProgressMonitor *monitor, CCancelProc *cancel, CReportProc *report);
  /// Embeds some of the document's fonts. Throws when one of them is another document's.
  void EmbedFonts(std::vector<CFont>& fonts);
  /// Embeds some of the document's fonts, perhaps whole.
  void EmbedFonts(std::vector<CFont>& fonts, EmbedFlags flags);
  /// Embeds some of the document's fonts. The monitor hears how far it is, the cancel procedure can stop it, the report
  /// procedure hears of each font that cannot be embedded; all three may be null.
  void EmbedFonts(std::vector<CFont>& fonts, EmbedFlags flags, CProgressMonitor *monitor, CCancelProc *cancel,
                  CReportProc *report);
  /// Embeds the fonts of recognised text. Saving does that, too.
  void EmbedOCRFonts();

  /// Converts the colors on all pages, annotations included, by the first rule that fits. Pictures that pages share stay
  /// shared. After a failure, the pages before that one are converted.
  bool ColorConvertPages(CColorConvertParams params);

  /// Makes what is transparent opaque on all pages, for archives, presses and printers that know no transparency. They
  /// look as before: only what something transparent touches becomes a picture, under which text can still be found. What
  /// layers hide now is left out where it is transparent. The answer is how many pages had any transparency; all others
  /// stay as they are.
  int32_t FlattenTransparency();
  /// Makes what is transparent opaque on all pages, in the way that the settings say. The answer is how many pages had any
  /// transparency.
  int32_t FlattenTransparency(CFlattenTransparencyParams params);
  /// Makes what is transparent opaque on the pages from the first to the last, both included and counted from 0. The last
  /// may be `PagePosition.Last`. The answer is how many pages had any transparency.
  int32_t FlattenTransparency(CFlattenTransparencyParams params, int32_t firstPage, int32_t lastPage);

  /// The catalog: the dictionary that all else in the file hangs on.
  READ_ONLY(CPDFDict, Root)
  EQUAL_BY(CDocument, Root)
  /// The indirect object with that number; null when there is none.
  std::unique_ptr<CPDFObject> FindPDFObjectByID(int32_t number) const;
  /// Gives a procedure all indirect objects, each without a value, until it answers false. Answers whether it got them
  /// all.
  bool EnumIndirectPDFObjects(CPDFObjectEnumProc& procedure);
};
