/*
 * Adds a script to the JavaScript name tree of a document, making the dictionary and the tree
 * where they are missing. The action comes back without its text, which the caller has to put in.
 */
#include "engine/structure/document_scripts.h"

#include "engine/base/names.h"
#include "engine/document/containers.h"
#include "engine/document/tree.h"

namespace {

struct LastScript : DocumentPart {
  explicit LastScript(Document&) {}
  int number = 0;
};

}  // namespace

DocumentScript AddDocumentScript(Document& document, std::u16string const& stem) {
  static Atom const javaScript = MakeAtom("JavaScript");
  QorObj const catalog = document.Store().Catalog(), names = NeedDictionary(GetStore(catalog), catalog, Names::Names);
  if (!IsDictionary(GetEntry(names, javaScript))) PutEntry(names, javaScript, NewNameTree(document));
  NameTree tree(GetEntry(names, javaScript));
  DocumentScript script;
  do {
    // The count goes on for each document and skips names in the tree: when stem1 is there, the
    // first is stem2.
    script.name = stem + Utf8ToUtf16(std::to_string(++document.Part<LastScript>().number));
  } while (!IsNull(tree.Find(EncodeTextString(script.name))));
  script.action = NewDictionary(GetStore(catalog), Indirect::Yes);
  PutEntry(script.action, Names::S, NewName({}, javaScript));
  tree.Put(NewString({}, EncodeTextString(script.name)), script.action);
  return script;
}
