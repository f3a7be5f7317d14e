// Names that the store itself asks for, interned once.
#pragma once

#include "engine/base/atom.h"

namespace Names {

// Being inline, each name is one object for the whole program, however many files include this
// header. Code that runs before main in another file cannot count on it being set, unless MakeAtom
// works at compile time. The order is that of the bytes, with capitals before small letters, so DL
// and DP precede DecodeParms.
inline Atom const BitsPerComponent = MakeAtom("BitsPerComponent");
// Its mere presence makes IsSignature take a dictionary for a signature.
inline Atom const ByteRange = MakeAtom("ByteRange");
inline Atom const Catalog = MakeAtom("Catalog");
inline Atom const Colors = MakeAtom("Colors");
inline Atom const Columns = MakeAtom("Columns");
inline Atom const Contents = MakeAtom("Contents");
inline Atom const Crypt = MakeAtom("Crypt");
inline Atom const DL = MakeAtom("DL");
inline Atom const DP = MakeAtom("DP");
inline Atom const DecodeParms = MakeAtom("DecodeParms");
inline Atom const EarlyChange = MakeAtom("EarlyChange");
inline Atom const EmbeddedFile = MakeAtom("EmbeddedFile");
// ReadLock looks for it in the trailer; without it, the file counts as not encrypted.
inline Atom const Encrypt = MakeAtom("Encrypt");
inline Atom const F = MakeAtom("F");
inline Atom const FDecodeParms = MakeAtom("FDecodeParms");
inline Atom const FFilter = MakeAtom("FFilter");
inline Atom const Filter = MakeAtom("Filter");
inline Atom const First = MakeAtom("First");
inline Atom const ID = MakeAtom("ID");
// Names a method that does not encrypt, and needs no entry in "CF".
inline Atom const Identity = MakeAtom("Identity");
inline Atom const Index = MakeAtom("Index");
inline Atom const Info = MakeAtom("Info");
inline Atom const Length = MakeAtom("Length");
inline Atom const Linearized = MakeAtom("Linearized");
inline Atom const Metadata = MakeAtom("Metadata");
inline Atom const N = MakeAtom("N");
inline Atom const Name = MakeAtom("Name");
inline Atom const ObjStm = MakeAtom("ObjStm");
inline Atom const Page = MakeAtom("Page");
inline Atom const Pages = MakeAtom("Pages");
inline Atom const Params = MakeAtom("Params");
inline Atom const Predictor = MakeAtom("Predictor");
inline Atom const Prev = MakeAtom("Prev");
inline Atom const Root = MakeAtom("Root");
inline Atom const Size = MakeAtom("Size");
inline Atom const Type = MakeAtom("Type");
inline Atom const W = MakeAtom("W");
inline Atom const XRef = MakeAtom("XRef");
inline Atom const XRefStm = MakeAtom("XRefStm");

}  // namespace Names
