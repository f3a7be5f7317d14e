// Names that colour spaces, functions, patterns and extended graphic states are made of, interned once.
#pragma once

#include "engine/objects/names.h"

namespace Names {

// Being inline, each of these is one variable for the whole program, however many files include
// the header. Identifier and text have to agree to the letter, as users see only the identifier.
inline Atom const AIS = MakeAtom("AIS");
// Like None, a colorant name with a meaning of its own in PDF, so it must not be treated as one
// particular ink.
inline Atom const All = MakeAtom("All");
inline Atom const Alternate = MakeAtom("Alternate");
inline Atom const BM = MakeAtom("BM");
inline Atom const Black = MakeAtom("Black");
inline Atom const BlackPoint = MakeAtom("BlackPoint");
inline Atom const Bounds = MakeAtom("Bounds");
inline Atom const BitsPerSample = MakeAtom("BitsPerSample");
inline Atom const C0 = MakeAtom("C0");
inline Atom const C1 = MakeAtom("C1");
inline Atom const CA = MakeAtom("CA");
// Unlike CalGray and CalRGB no calibrated family: ColorSpace takes it as another name of
// DeviceCMYK, so code that compares names from a file has to expect both.
inline Atom const CalCMYK = MakeAtom("CalCMYK");
inline Atom const CalGray = MakeAtom("CalGray");
inline Atom const CalRGB = MakeAtom("CalRGB");
inline Atom const Colorants = MakeAtom("Colorants");
inline Atom const Components = MakeAtom("Components");
inline Atom const Cyan = MakeAtom("Cyan");
inline Atom const Decode = MakeAtom("Decode");
inline Atom const DeviceCMYK = MakeAtom("DeviceCMYK");
inline Atom const DeviceGray = MakeAtom("DeviceGray");
inline Atom const DeviceN = MakeAtom("DeviceN");
inline Atom const DeviceRGB = MakeAtom("DeviceRGB");
// Like LabA, no family that PDF knows, though ColorSpace::Named takes both; other readers would
// not understand it in a file.
inline Atom const DeviceRGBA = MakeAtom("DeviceRGBA");
inline Atom const Domain = MakeAtom("Domain");
inline Atom const Encode = MakeAtom("Encode");
inline Atom const FunctionType = MakeAtom("FunctionType");
inline Atom const Functions = MakeAtom("Functions");
// In PDF a single number for CalGray, but an array of three for CalRGB.
inline Atom const Gamma = MakeAtom("Gamma");
inline Atom const ICCBased = MakeAtom("ICCBased");
inline Atom const Indexed = MakeAtom("Indexed");
inline Atom const Lab = MakeAtom("Lab");
inline Atom const LabA = MakeAtom("LabA");
inline Atom const Magenta = MakeAtom("Magenta");
// Nine numbers in CalRGB, but six in a pattern, so the length to expect depends on the owner.
inline Atom const Matrix = MakeAtom("Matrix");
inline Atom const None = MakeAtom("None");
inline Atom const Normal = MakeAtom("Normal");
inline Atom const OP = MakeAtom("OP");
inline Atom const OPM = MakeAtom("OPM");
inline Atom const Pattern = MakeAtom("Pattern");
inline Atom const PatternType = MakeAtom("PatternType");
inline Atom const Process = MakeAtom("Process");
inline Atom const Range = MakeAtom("Range");
inline Atom const SA = MakeAtom("SA");
inline Atom const Separation = MakeAtom("Separation");
inline Atom const Shading = MakeAtom("Shading");
inline Atom const TK = MakeAtom("TK");
inline Atom const WhitePoint = MakeAtom("WhitePoint");
inline Atom const Yellow = MakeAtom("Yellow");
// Differs from CA by case alone, as op does from OP. Case counts in PDF names, so neither pair may
// be merged.
inline Atom const ca = MakeAtom("ca");
inline Atom const op = MakeAtom("op");

}  // namespace Names
