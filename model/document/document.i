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
%typemap(csin) CRect const& mediaBox "NativeObject.Handle(Limits.Area($csinput, nameof($csinput)))"

LIST_VERSION(CDocument, Attachments, RARuziv::GetListVersion(owner.GetCoreDocument(), DocumentList::Attachments))
LIST_VERSION(CDocument, OptionalContentGroups, RARuziv::GetListVersion(owner.GetCoreDocument(), DocumentList::Layers))

/// A PDF document. It belongs to the thread that opened it, and so does everything obtained from it, which ends with
/// it. Dispose of it to close its file.
EXPORT(Document)
class CDocument {
 public:
  /// Creates a document without pages.
  CDocument();
  /// Opens a file. Damage is repaired; `WasRepaired` tells. Throws a PasswordException for a file that needs a
  /// password.
  CDocument(WString const& path);
  /// Opens a protected file with a password that permits an operation. Throws a PasswordException for one that does
  /// not.
  CDocument(WString const& path, Password const& password, PermOperation operation, bool repair);
  /// Converts an XPS or OpenXPS file. Save the document with a path: its `FileName` is that of the XPS file.
  CDocument(WString const& path, CXPSConvertParams parameters);
  /// Opens a document from a stream. A stream that cannot seek is read into memory at once. Throws a PasswordException
  /// for a document that needs a password.
  CDocument(CDotNetStreamFile *stream);
  /// Opens a protected document from a stream with a password that permits an operation. Throws a PasswordException for
  /// one that does not.
  CDocument(CDotNetStreamFile *stream, Password const& password, PermOperation operation, bool repair);
  virtual ~CDocument();

  /// The number of pages.
  READ_ONLY(int32_t, NumPages)
  /// A page of the document. Throws when there is none with that number.
  CPage GetPage(int32_t index);
  /// Adds an empty page.
  CPage CreatePage(int32_t after, CRect const& mediaBox);
  /// Deletes pages from the first to the last, both included. Content that only they show is gone from the file once it
  /// was saved with `SaveFlags.Full`. Bookmarks that led to them stay, with their titles, and lead nowhere: remove them
  /// with `Bookmark.Destroy`.
  void DeletePages(int32_t first, int32_t last);
  /// Copies pages of another document, or of this one, with their links, fields, layers and tags; bookmarks come along
  /// only with `InsertFlags.WithBookmarks`. Page labels and attachments of the other document stay there, and its
  /// scripts but for the functions and variables that fields use. Fields whose names are taken get others.
  void InsertPages(int32_t after, CDocument const& source, int32_t first, int32_t count, InsertFlags flags);
  /// Replaces pages by copies of as many pages of another document. Links of these to pages that do not come along lead
  /// to those here that have the same text, though corrected, or to which the old pages led, too, and else nowhere.
  void ReplacePages(int32_t start, CDocument const& source, int32_t first, int32_t count, bool withAnnotations);
  /// Moves a page after another one. Both have the numbers from before the move.
  void MovePage(int32_t after, int32_t page);
  /// What viewers show beside the pages when they open the document.
  PROPERTY(PageMode, PageMode)

  /// Saves the document to a file. With `SaveFlags.Full`, that is a new file, from which the document reads from then
  /// on, unless `SaveFlags.Copy` is set, too. Without it, only the changes are added at the end of the document's own
  /// file, so that signatures stay valid. A failed save changes nothing.
  void Save(SaveFlags flags, WString const& path);
  /// Saves the document to a file. The operation can be followed and stopped.
  void Save(SaveFlags flags, WString const& path, CProgressMonitor *monitor, CCancelProc *cancel);
  /// Saves the document to its own file: with `SaveFlags.Full` as a new one, without it by adding the changes at the
  /// end, so that signatures stay valid. Throws when the document has no file yet.
  void Save(SaveFlags flags);
  /// Saves the document to its own file. The operation can be followed and stopped. Throws when the document has no
  /// file yet.
  void Save(SaveFlags flags, CProgressMonitor *monitor, CCancelProc *cancel);
  %typemap(csin) SaveFlags "Limits.Flags($csinput & ~SaveFlags.Copy)"  // what goes to a stream is always a copy
  /// Writes a copy to a stream: a new file, which breaks signatures. Only with `SaveFlags.CloseAfterSave` and without
  /// `SaveFlags.Full`, it is the old file with the changes at its end, and signatures stay valid. The operation can be
  /// followed and stopped.
  void Save(SaveFlags flags, CDotNetStreamFile *target, CProgressMonitor *monitor, CCancelProc *cancel);
  /// Writes a copy to a stream: a new file, which breaks signatures. Only with `SaveFlags.CloseAfterSave` and without
  /// `SaveFlags.Full`, it is the old file with the changes at its end, and signatures stay valid.
  void Save(SaveFlags flags, CDotNetStreamFile *target);
  %typemap(csin) SaveFlags "Limits.Flags($csinput)"
  /// Closes the document and its file. Everything obtained from it ends, except elements of its content, which can go
  /// on to other documents: for their images, the file may stay open. Changes that were not saved are lost.
  void Close();

  /// Prints the document on the printer that the settings name, or else on the default one.
  void Print(CPrintUserParams &parameters);
  /// Prints the document. The operation can be stopped.
  void Print(CPrintUserParams &parameters, CPrintCancelProc *cancel);
  /// Prints the document. The operation can be followed and stopped.
  void Print(CPrintUserParams &parameters, CPrintCancelProc *cancel, CPrintProgressProc *progress);
  /// Writes what the printer would get to a file.
  void PrintToFile(CPrintUserParams &parameters, WString const &path);
  /// Writes what the printer would get to a file. The operation can be stopped.
  void PrintToFile(CPrintUserParams &parameters, CPrintCancelProc *cancel, WString const &path);
  /// Writes what the printer would get to a file. The operation can be followed and stopped.
  void PrintToFile(CPrintUserParams &parameters, CPrintCancelProc *cancel, CPrintProgressProc *progress,
                   WString const &path);
  /// Writes the document to a file as PostScript, for no printer in particular.
  void ExportAsPostScript(CPrintUserParams &parameters, WString const &path);
  /// Writes the document to a file as PostScript. The operation can be stopped.
  void ExportAsPostScript(CPrintUserParams &parameters, CPrintCancelProc *cancel, WString const &path);
  /// Writes the document to a file as PostScript. The operation can be followed and stopped.
  void ExportAsPostScript(CPrintUserParams &parameters, CPrintCancelProc *cancel, CPrintProgressProc *progress,
                          WString const &path);

  /// Whether an operation is permitted with a password. The right password widens what is permitted for as long as the
  /// document is open.
  bool PermRequest(Password const& password, PermOperation operation);
  /// Whether an operation is permitted.
  bool PermRequest(PermOperation operation);
  /// What people may do who open the document with the user's password; 0 when it is not protected. These members
  /// respect it: `Page.Content`, images of pages, printing, new attachments and copies of links. Words, redaction and
  /// changes of pages do not.
  READ_ONLY(Permissions, PermissionFlags)
  /// Protects the document, from the next save on. The user's password only opens it, with these permissions; the
  /// owner's gives all rights. Without one for the user, anybody can open it. One for the user alone counts as both.
  /// Throws without any password, and for a protected document that was not opened with the owner's.
  void Secure(Permissions permissions, Password const *ownerPassword, Password const *userPassword);
  /// Protects the document by a certain kind of encryption, from the next save on. Throws without any password, and for
  /// a protected document that was not opened with the owner's.
  void Secure(Permissions permissions, Password const *ownerPassword, Password const *userPassword, EncryptionType type);
  /// Protects the document by a certain kind of encryption, from the next save on, and chooses whether everybody can
  /// read its metadata. Throws without any password, and for a protected document that was not opened with the owner's.
  void Secure(Permissions permissions, Password const *ownerPassword, Password const *userPassword, EncryptionType type,
              bool encryptMetadata);
  /// Removes the protection, from the next save on. Throws unless the document was opened with the owner's password.
  void Unsecure();
  /// Whether the document has been signed, or has usage rights, which are a signature, too. Two ways to save leave
  /// signatures valid, both without `SaveFlags.Full`: to its own file, and to a stream with `SaveFlags.CloseAfterSave`.
  READ_ONLY(bool, HasSignature)

  /// Whether there are changes that were not saved.
  CALLERS_STATE(NeedsSave)
  /// Whether the next save needs `SaveFlags.Full`: the document had to be repaired, was redacted, got another
  /// protection, or has no file yet.
  CALLERS_STATE(RequiresFullSave)
  /// Whether the file is deleted when the document is closed. For a new document, that is the first file that it is
  /// saved to. Saving under another name deletes the old file at once and keeps the new one.
  CALLERS_STATE(DeleteOnClose)
  /// Whether what a damaged file has lost, such as the end of an upload or its last changes, is left out instead of
  /// throwing: when reading, saving and merging.
  CALLERS_STATE(SuppressErrors)
  /// A mark for your own use.
  CALLERS_STATE(IsEmbedded)
  /// Whether the file is linearized and nothing has been added since. Setting it changes this value only, not the file.
  CALLERS_STATE(IsOptimized)
  /// Whether there are changes that were not saved.
  STATE(IsModified)
  /// Whether the file was written in an order for reading over a network from the first page on. Appended changes undo
  /// that: `IsOptimized` tells whether there are any.
  STATE(IsLinearized)
  /// Always false.
  STATE(IsPxDF)
  /// Whether the file was damaged and has been repaired in memory, or its last changes were not saved completely and
  /// are left out. Saving writes a sound file, or throws where something is lost: see `SuppressErrors`.
  STATE(WasRepaired)
  /// Whether the version of the file is PDF 2.0 or higher.
  STATE(MajorVersionIsNewerThanCurrentLibrary)
  /// Whether the version of the file is PDF 1.8 or 1.9.
  STATE(MinorVersionIsNewerThanCurrentLibrary)
  /// Whether the version of the file is below PDF 1.7.
  STATE(VersionIsOlderThanCurrentLibrary)
  /// How the objects of the file are stored.
  READ_ONLY(CompressionLevel, CompressionLevel)
  /// The first number of the PDF version: the 1 of PDF 1.7.
  READ_ONLY(int16_t, MajorVersion)
  /// The second number of the PDF version: the 7 of PDF 1.7. The next save writes a new one.
  LIMITED(Digit, PROPERTY, int16_t, MinorVersion)
  /// The PDF version, such as "1.7".
  READ_ONLY(WString, VersionString)
  /// The path of the file that the document came from or was last saved to; null when there is none.
  READ_ONLY(std::optional<WString>, FileName)

  /// The title; empty when there is none.
  INFORMATION(Title)
  /// The author; empty when nobody is named.
  INFORMATION(Author)
  /// The subject; empty when there is none.
  INFORMATION(Subject)
  /// The keywords; empty when there are none.
  INFORMATION(Keywords)
  /// The program in which the document was written; empty when none is named.
  INFORMATION(Creator)
  /// The program that made the PDF file; empty when none is named.
  INFORMATION(Producer)
  /// An entry of the document's information, such as its title; empty when there is none.
  WString GetInfo(WString const& key) const;
  /// Sets an entry of the document's information, such as its title.
  void SetInfo(WString const& key, WString const& value);
  /// The dictionary with the title, the author and the like.
  READ_ONLY(CPDFDict, InfoDict)
  /// The XMP metadata as XML; empty when the file has none. `Title` and the like are stored apart from it. Throws when you
  /// set a text that is not XML.
  PROPERTY(WString, XMPMetadata)
  /// A property of the XMP metadata, such as "xmpMM:History[0]/stEvt:when"; empty when there is none.
  WString GetXMPMetadataProperty(WString const& namespaceURI, WString const& path) const;
  /// Sets a property of the XMP metadata.
  void SetXMPMetadataProperty(WString const& namespaceURI, WString const& prefix, WString const& path,
                              WString const& value);
  /// The number of items that a property of the XMP metadata has.
  int32_t CountXMPMetadataArrayItems(WString const& namespaceURI, WString const& path) const;
  /// An item of a property of the XMP metadata; empty when there is none.
  WString GetXMPMetadataArrayItem(WString const& namespaceURI, WString const& path, int32_t index) const;
  /// Sets an item of a property of the XMP metadata.
  void SetXMPMetadataArrayItem(WString const& namespaceURI, WString const& prefix, WString const& path, int32_t index,
                               WString const& value);
  /// The keywords from the metadata and from `Keywords`, each once.
  READ_ONLY(WString, MergedXMPKeywords)
  /// Writes the keywords from the metadata and from `Keywords` to both.
  void MergeXMPKeywords();
  /// The beginning of relative web addresses in links; empty when there is none.
  PROPERTY(WString, BaseURI)
  /// An identifier that stays the same for as long as the document lives; null for a file without one. A copy.
  READ_ONLY(std::unique_ptr<std::vector<uint8_t>>, PermanentID)
  /// An identifier that changes with every save; null for a file without one. A copy.
  READ_ONLY(std::unique_ptr<std::vector<uint8_t>>, InstanceID)

  /// The root of all bookmarks. There is always one.
  READ_ONLY(CBookmark, BookmarkRoot)
  /// Finds the first bookmark with exactly this title, down to a certain level. Returns null when there is none.
  std::unique_ptr<CBookmark> FindBookmark(WString const& title, int32_t depth);
  /// Finds the first bookmark with exactly this title. Returns null when there is none.
  std::unique_ptr<CBookmark> FindBookmark(WString const& title);
  /// The numbering of the pages: one entry for each range, none when they just count from 1. The list is a copy: set a
  /// new one to change it.
  PROPERTY(std::vector<CPageLabel>, PageLabels)
  /// The number that people read for a page, such as "iv"; empty when there is none.
  WString FindLabelForPageNum(int32_t page);
  /// Finds the page that people know by a number. Returns its own number, counted from 0, or -1 when there is none.
  int32_t FindPageNumForLabel(WString const& label);

  /// A table in the catalog's name dictionary, such as "Dests"; null when there is none.
  std::unique_ptr<CNameTree> GetNameTree(WString const& name);
  /// A table in the catalog's name dictionary, which is created when it is missing.
  CNameTree CreateNameTree(WString const& name);
  /// Removes a table from the catalog's name dictionary.
  void RemoveNameTree(WString const& name);
  // The second and third make the property of C#, which is an empty list where the first refuses.
  READ_PROPERTY(std::vector<boost::shared_ptr<CFileAttachment>>, Attachments)
  KEPT_LIST(std::vector<boost::shared_ptr<CFileAttachment>>, Attachments, ReadAttachments)
  %csmethodmodifiers CollectNamesOfTree "private";
  void CollectNamesOfTree(CPDFArray const& names, std::vector<boost::shared_ptr<CFileAttachment>>& found);
  %csmethodmodifiers LookForKidsInNameTree "private";
  void LookForKidsInNameTree(CPDFDict node, std::vector<boost::shared_ptr<CFileAttachment>>& found);
  /// The portfolio in which viewers show the attachments; null when there is none.
  READ_ONLY(std::unique_ptr<CCollection>, Collection)
  /// Makes the document a portfolio, unless it is one already.
  void CreateCollection();
  /// Makes the document an ordinary one again. Its attachments stay.
  void RemoveCollection();

  /// The layers. The list is a copy, the layers in it are not.
  LIST(std::vector<COptionalContentGroup>, OptionalContentGroups)
  /// Removes a layer. Its content stays, and is always shown.
  void RemoveOCG(COptionalContentGroup group);
  /// Merges the layers that have the same name.
  void RemoveDuplicateOCG();
  /// The layers that are shown now. `DefaultOptionalContentConfig` has those that are shown when the file is opened.
  READ_ONLY(COptionalContentContext, OptionalContentContext)
  /// What the file says of the layers; null when it has none.
  READ_ONLY(std::unique_ptr<COptionalContentConfig>, DefaultOptionalContentConfig)
  /// Everything that the file says of the layers: the default configuration first, then others to choose from.
  READ_ONLY(std::vector<COptionalContentConfig>, OptionalContentConfigs)
  /// Removes what is hidden, and makes the rest ordinary content, on all pages. The file is rid of it once it was saved
  /// with `SaveFlags.Full`. Returns true when that is done.
  bool FlattenOptionalContent();
  /// Removes what is hidden while the layers have these states, and makes the rest ordinary content. The file is rid of
  /// it once it was saved with `SaveFlags.Full`. Returns true when that is done.
  bool FlattenOptionalContent(COptionalContentContext context);

  /// Removes for good what a redaction covers: text, drawings, images, annotations and form fields, visible or not. Of
  /// the words that were recognised in a scan, whole ones go. Descriptions in tags, previews and the form's XFA data
  /// that tell of it go, too, and so do all signatures, which name people and reasons; their fields stay, empty. In
  /// other descriptions, in scripts and in names of destinations, words of it that no page shows any more become
  /// "redacted1" and so on. Links to a redacted address, or to the page of somebody with a redacted name, go where
  /// nothing shows that any more. Each area gets its color and its text. The title, bookmarks, other metadata, comments
  /// elsewhere, labels of pages, names of layers, names and tooltips of fields, addresses of other links and
  /// attachments stay, and so does what hidden layers and places off the page have elsewhere: check them yourself. The
  /// next save needs `SaveFlags.Full`, since the old file still holds everything. Returns false always. Throws where
  /// something cannot be removed faithfully; nothing is changed then.
  bool ApplyRedactions(CRedaction *redaction);
  /// Removes for good what all redactions cover: text, drawings, images, annotations and form fields, visible or not.
  /// Of the words that were recognised in a scan, whole ones go. Descriptions in tags, previews and the form's XFA data
  /// that tell of it go, too, and so do all signatures, which name people and reasons; their fields stay, empty. In
  /// other descriptions, in scripts and in names of destinations, words of it that no page shows any more become
  /// "redacted1" and so on. Links to a redacted address, or to the page of somebody with a redacted name, go where
  /// nothing shows that any more. Each area gets its color and its text. The title, bookmarks, other metadata, comments
  /// elsewhere, labels of pages, names of layers, names and tooltips of fields, addresses of other links and
  /// attachments stay, and so does what hidden layers and places off the page have elsewhere: check them yourself. The
  /// next save needs `SaveFlags.Full`, since the old file still holds everything. Returns false always. Throws where
  /// something cannot be removed faithfully; nothing is changed then.
  bool ApplyRedactions();
  /// Stamps pages with the content of a page, which may be of another document. Its annotations are left out.
  void Watermark(CPage& page, CWatermarkParams& placement);
  /// Stamps pages with text. Throws when the font is not installed, or when no font has one of the characters.
  void Watermark(CWatermarkTextParams& text, CWatermarkParams& placement);

  %csmethodmodifiers CloneAsPDFADocumentInternal "private";
  std::unique_ptr<CDocument> CloneAsPDFADocumentInternal(PdfAType type, CPDFAConvertParams parameters);
  %csmethodmodifiers CloneAsPDFXDocumentInternal "private";
  std::unique_ptr<CDocument> CloneAsPDFXDocumentInternal(PdfXType type, CPDFXConvertParams parameters);
  /// The flags to save a copy for archives with; `None` for other documents.
  SaveFlags RetrieveCloneAsPDFADocumentSaveFlags() const;
  /// The flags to save a copy for print shops with; `None` for other documents.
  SaveFlags RetrieveCloneAsPDFXDocumentSaveFlags() const;

  /// The fonts on the pages from the first to the last, both included, with those of forms and annotations.
  std::vector<CFont> GetFonts(int32_t first, int32_t last) const;
  /// The fonts that were read since the document was opened.
  READ_ONLY(std::vector<CFont>, LoadedFonts)
  /// Embeds the fonts that the file only names, as far as its text needs them, so that it looks the same everywhere.
  /// Fonts that are not installed, or may not be embedded, stay as they are.
  void EmbedFonts();
  /// Embeds the fonts that the file only names.
  void EmbedFonts(EmbedFlags flags);
  /// Embeds the fonts that the file only names. The operation can be followed and stopped.
  void EmbedFonts(EmbedFlags flags, CProgressMonitor *monitor, CCancelProc *cancel, CReportProc *report);
  /// Embeds some of the document's fonts. Throws when one of them belongs to another document.
  void EmbedFonts(std::vector<CFont>& fonts);
  void EmbedFonts(std::vector<CFont>& fonts, EmbedFlags flags);
  /// Embeds some of the document's fonts. The operation can be followed and stopped. Throws when one of the fonts
  /// belongs to another document.
  void EmbedFonts(std::vector<CFont>& fonts, EmbedFlags flags, CProgressMonitor *monitor, CCancelProc *cancel,
                  CReportProc *report);
  /// Embeds the fonts of recognised text. Saving does that, too.
  void EmbedOCRFonts();

  /// Converts the colors on all pages, annotations included, by the first rule that fits. Images that pages share stay
  /// shared. Returns true when that is done. Throws when a page cannot be converted; those before it then have their
  /// new colors.
  bool ColorConvertPages(CColorConvertParams params);

  /// Makes transparent things opaque on all pages, for archives, presses and printers that know no transparency. The
  /// pages look as before: only what something transparent touches becomes an image, under which text can still be
  /// found. What layers hide now is left out where it is transparent. Returns how many pages had any transparency; all
  /// others stay as they are.
  int32_t FlattenTransparency();
  /// Makes transparent things opaque on all pages, in the way that the settings say. Returns how many pages had any
  /// transparency.
  int32_t FlattenTransparency(CFlattenTransparencyParams params);
  /// Makes transparent things opaque on the pages from the first to the last, both included. Returns how many pages had
  /// any transparency.
  int32_t FlattenTransparency(CFlattenTransparencyParams params, int32_t firstPage, int32_t lastPage);

  /// The catalog: the dictionary from which everything else in the file can be reached.
  READ_ONLY(CPDFDict, Root)
  EQUAL_BY(CDocument, Root)
  /// Finds an indirect object by its number. Returns null when there is none.
  std::unique_ptr<CPDFObject> FindPDFObjectByID(int32_t number) const;
  /// Passes all indirect objects to a procedure, each without a value, until it returns false. Returns whether the
  /// procedure got them all.
  bool EnumIndirectPDFObjects(CPDFObjectEnumProc& procedure);
};
