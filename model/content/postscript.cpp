#include "content/postscript.h"

#include "engine/api/kx_extras.h"
#include "engine/api/zuridid_write.h"
#include "framework/library.h"

namespace {

CoreReference<CoreElement> MakePostScript(BaseInputNozzle* source) {
  QorDoc const store = GetLibraryTempStore();
  CPDFDict const dictionary(CurrentLibrary(), Qor::NewDictionary(store, false, 3));
  for (auto const& [key, name] : {std::pair("Type", "XObject"), {"Subtype", "PS"}, {"Filter", "FlateDecode"}}) {
    Qor::PutByKey(dictionary.GetQorObj(), key, Qor::NewName(store, false, name));
  }
  CPDFStream const stream(source, dictionary, &dictionary, nullptr);
  QorObj const object = stream.GetQorObj();
  return CoreReference<CoreElement>(ZURIdidWrite::CreatePostScript(&object));
}

}  // namespace

CPostScript::CPostScript(BaseInputNozzle* source) : CElement(MakePostScript(source)) {}

CPDFStream CPostScript::GetStream() const {
  QorObj stream;
  KXExtras::GetPostScriptStream(GetPDEElement(), &stream);
  return {ContainerForQorObj(stream), stream};
}
