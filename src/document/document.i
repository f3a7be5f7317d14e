%{
#include "document/document.h"
#include "navigation/attachment.h"
#include "navigation/bookmark.h"
#include "navigation/collection.h"
#include "optionalcontent/configuration.h"
#include "optionalcontent/context.h"
#include "page/page.h"
#include "pdfobjects/trees.h"
%}

// Texts that leave no copies behind.
%apply std::u16string const & { Password const &, Password const * };
%typemap(in) Password const & (std::optional<Password> password) %{
  if (!$input) RefuseNullText();
  $1 = &password.emplace(ViewOfBstr($input));
%}
%typemap(csin, pre="    var text_$csinput = Native.GivenText($csinput);",
         post="      Native.FreeText(text_$csinput);") Password const * "text_$csinput"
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
    global::System.Threading.Interlocked.Increment(ref alive);
  }
%}
%typemap(csconstruct) CDocument %{: this(Native.New(MakeRoom(), $imcall), true) {}
%}

EXPORT(Document)
class CDocument {
 public:
  CDocument();
  CDocument(WString const& path);
  CDocument(WString const& path, Password const& password, PermOperation operation, bool repair);
  CDocument(WString const& path, CXPSConvertParams parameters);
  CDocument(CDotNetStreamFile *stream);
  CDocument(CDotNetStreamFile *stream, Password const& password, PermOperation operation, bool repair);
  virtual ~CDocument();

  READ_ONLY(int32_t, NumPages)
  CPage GetPage(int32_t index);
  CPage CreatePage(int32_t after, CRect const& mediaBox);
  void DeletePages(int32_t first, int32_t last);
  void InsertPages(int32_t after, CDocument const& source, int32_t first, int32_t count, InsertFlags flags);
  void ReplacePages(int32_t start, CDocument const& source, int32_t first, int32_t count, bool withAnnotations);
  void MovePage(int32_t after, int32_t page);
  PROPERTY(PageMode, PageMode)

  void Save(SaveFlags flags, WString const& path);
  void Save(SaveFlags flags, WString const& path, CProgressMonitor *monitor, CCancelProc *cancel);
  void Save(SaveFlags flags);
  void Save(SaveFlags flags, CProgressMonitor *monitor, CCancelProc *cancel);
  %typemap(csin) SaveFlags "(int)($csinput & ~SaveFlags.Copy)"  // what goes to a stream is always a copy
  void Save(SaveFlags flags, CDotNetStreamFile *target, CProgressMonitor *monitor, CCancelProc *cancel);
  void Save(SaveFlags flags, CDotNetStreamFile *target);
  %typemap(csin) SaveFlags "(int)$csinput"
  void Close();

  bool PermRequest(Password const& password, PermOperation operation);
  bool PermRequest(PermOperation operation);
  READ_ONLY(Permissions, PermissionFlags)
  void Secure(Permissions permissions, Password const *ownerPassword, Password const *userPassword);
  void Secure(Permissions permissions, Password const *ownerPassword, Password const *userPassword, EncryptionType type);
  void Secure(Permissions permissions, Password const *ownerPassword, Password const *userPassword, EncryptionType type,
              bool encryptMetadata);
  void Unsecure();
  READ_ONLY(bool, HasSignature)

  CALLERS_STATE(NeedsSave)
  CALLERS_STATE(RequiresFullSave)
  CALLERS_STATE(DeleteOnClose)
  CALLERS_STATE(SuppressErrors)
  CALLERS_STATE(IsEmbedded)
  CALLERS_STATE(IsOptimized)
  STATE(IsModified)
  STATE(IsLinearized)
  STATE(IsPxDF)
  STATE(WasRepaired)
  STATE(MajorVersionIsNewerThanCurrentLibrary)
  STATE(MinorVersionIsNewerThanCurrentLibrary)
  STATE(VersionIsOlderThanCurrentLibrary)
  READ_ONLY(CompressionLevel, CompressionLevel)
  READ_ONLY(int16_t, MajorVersion)
  PROPERTY(int16_t, MinorVersion)
  READ_ONLY(WString, VersionString)
  READ_ONLY(std::optional<WString>, FileName)

  INFORMATION(Title)
  INFORMATION(Author)
  INFORMATION(Subject)
  INFORMATION(Keywords)
  INFORMATION(Creator)
  INFORMATION(Producer)
  WString GetInfo(WString const& key) const;
  void SetInfo(WString const& key, WString const& value);
  READ_ONLY(CPDFDict, InfoDict)
  PROPERTY(WString, XMPMetadata)
  WString GetXMPMetadataProperty(WString const& namespaceURI, WString const& path) const;
  void SetXMPMetadataProperty(WString const& namespaceURI, WString const& prefix, WString const& path,
                              WString const& value);
  int32_t CountXMPMetadataArrayItems(WString const& namespaceURI, WString const& path) const;
  WString GetXMPMetadataArrayItem(WString const& namespaceURI, WString const& path, int32_t index) const;
  void SetXMPMetadataArrayItem(WString const& namespaceURI, WString const& prefix, WString const& path, int32_t index,
                               WString const& value);
  READ_ONLY(WString, MergedXMPKeywords)
  void MergeXMPKeywords();
  PROPERTY(WString, BaseURI)
  READ_ONLY(std::unique_ptr<std::vector<uint8_t>>, PermanentID)
  READ_ONLY(std::unique_ptr<std::vector<uint8_t>>, InstanceID)

  READ_ONLY(CBookmark, BookmarkRoot)
  std::unique_ptr<CBookmark> FindBookmark(WString const& title, int32_t depth);
  std::unique_ptr<CBookmark> FindBookmark(WString const& title);
  PROPERTY(std::vector<CPageLabel>, PageLabels)
  WString FindLabelForPageNum(int32_t page);
  int32_t FindPageNumForLabel(WString const& label);

  std::unique_ptr<CNameTree> GetNameTree(WString const& name);
  CNameTree CreateNameTree(WString const& name);
  void RemoveNameTree(WString const& name);
  // The second and third make the property of C#, which is an empty list where the first refuses.
  READ_PROPERTY(std::vector<boost::shared_ptr<CFileAttachment>>, Attachments)
  %csmethodmodifiers CollectNamesOfTree "private";
  void CollectNamesOfTree(CPDFArray const& names, std::vector<boost::shared_ptr<CFileAttachment>>& found);
  %csmethodmodifiers LookForKidsInNameTree "private";
  void LookForKidsInNameTree(CPDFDict node, std::vector<boost::shared_ptr<CFileAttachment>>& found);
  READ_ONLY(std::unique_ptr<CCollection>, Collection)
  void CreateCollection();
  void RemoveCollection();

  READ_ONLY(std::vector<COptionalContentGroup>, OptionalContentGroups)
  void RemoveOCG(COptionalContentGroup group);
  void RemoveDuplicateOCG();
  READ_ONLY(COptionalContentContext, OptionalContentContext)
  READ_ONLY(std::unique_ptr<COptionalContentConfig>, DefaultOptionalContentConfig)
  READ_ONLY(std::vector<COptionalContentConfig>, OptionalContentConfigs)
  bool FlattenOptionalContent();
  bool FlattenOptionalContent(COptionalContentContext context);

  READ_ONLY(CPDFDict, Root)
  EQUAL_BY(CDocument, Root)
  std::unique_ptr<CPDFObject> FindPDFObjectByID(int32_t number) const;
  bool EnumIndirectPDFObjects(CPDFObjectEnumProc& procedure);
};
