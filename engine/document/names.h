// Names that documents are made of, interned once. Those that the object store asks for too come from there.
#pragma once

#include "engine/objects/names.h"

namespace Names {

// Makes an atom for each name once, so that code compares and looks up atoms instead of texts.
// Each constant is called exactly what its text says, and case counts, as it does in PDF. Being
// inline, they are single objects for the whole program, set up before tables further down in a
// file that includes them, so those may use them as initial values, as kStyles and kBoxes do. Keep
// them sorted by character code, capitals before small letters: AP stands before AcroForm.
inline Atom const A = MakeAtom("A");
inline Atom const AA = MakeAtom("AA");
inline Atom const AP = MakeAtom("AP");
inline Atom const AcroForm = MakeAtom("AcroForm");
inline Atom const Annot = MakeAtom("Annot");
inline Atom const Annots = MakeAtom("Annots");
inline Atom const ArtBox = MakeAtom("ArtBox");
inline Atom const B = MakeAtom("B");
inline Atom const BaseFont = MakeAtom("BaseFont");
inline Atom const BaseState = MakeAtom("BaseState");
inline Atom const BleedBox = MakeAtom("BleedBox");
inline Atom const CO = MakeAtom("CO");
inline Atom const Count = MakeAtom("Count");
inline Atom const CropBox = MakeAtom("CropBox");
inline Atom const D = MakeAtom("D");
inline Atom const DA = MakeAtom("DA");
inline Atom const DPart = MakeAtom("DPart");
inline Atom const DR = MakeAtom("DR");
inline Atom const Dest = MakeAtom("Dest");
inline Atom const Dests = MakeAtom("Dests");
inline Atom const FT = MakeAtom("FT");
inline Atom const Fields = MakeAtom("Fields");
inline Atom const Font = MakeAtom("Font");
inline Atom const GoTo = MakeAtom("GoTo");
inline Atom const IRT = MakeAtom("IRT");
inline Atom const Kids = MakeAtom("Kids");
inline Atom const Limits = MakeAtom("Limits");
inline Atom const MediaBox = MakeAtom("MediaBox");
inline Atom const ModDate = MakeAtom("ModDate");
// From here to the end of the namespace a plain Names means this atom. Outside it is Names::Names,
// and Names alone is still the namespace.
inline Atom const Names = MakeAtom("Names");
inline Atom const NeedAppearances = MakeAtom("NeedAppearances");
inline Atom const Next = MakeAtom("Next");
// Number trees, such as that of the page labels, have their pairs under this key; name trees have
// theirs under Names.
inline Atom const Nums = MakeAtom("Nums");
inline Atom const OC = MakeAtom("OC");
inline Atom const OCGs = MakeAtom("OCGs");
inline Atom const OCProperties = MakeAtom("OCProperties");
inline Atom const OFF = MakeAtom("OFF");
inline Atom const ON = MakeAtom("ON");
inline Atom const Order = MakeAtom("Order");
inline Atom const P = MakeAtom("P");
inline Atom const PA = MakeAtom("PA");
inline Atom const PageLabels = MakeAtom("PageLabels");
inline Atom const PageMode = MakeAtom("PageMode");
inline Atom const Parent = MakeAtom("Parent");
inline Atom const Popup = MakeAtom("Popup");
inline Atom const Q = MakeAtom("Q");
inline Atom const Rect = MakeAtom("Rect");
inline Atom const Resources = MakeAtom("Resources");
inline Atom const Rotate = MakeAtom("Rotate");
inline Atom const S = MakeAtom("S");
inline Atom const Sig = MakeAtom("Sig");
inline Atom const SigFlags = MakeAtom("SigFlags");
inline Atom const Stamp = MakeAtom("Stamp");
inline Atom const Standard = MakeAtom("Standard");
// Not to be mixed up with the next: this one is for an object that is a whole item of the
// structure, the plural for content with marked parts.
inline Atom const StructParent = MakeAtom("StructParent");
inline Atom const StructParents = MakeAtom("StructParents");
inline Atom const Subtype = MakeAtom("Subtype");
inline Atom const T = MakeAtom("T");
inline Atom const TrimBox = MakeAtom("TrimBox");
inline Atom const V = MakeAtom("V");
inline Atom const Version = MakeAtom("Version");
inline Atom const Widget = MakeAtom("Widget");
inline Atom const XFA = MakeAtom("XFA");

}  // namespace Names
