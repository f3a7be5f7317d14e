#include "engine/postscript/device_state.h"

#include <algorithm>
#include <cmath>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/function.h"
#include "engine/objects/object.h"
#include "engine/postscript/program_text.h"

namespace {

// ---- Functions ------------------------------------------------------------------------------------------------------

// Of one number, as a table: functions of a file do not become program.
void AddTable(ProgramText& text, QorObj object, double low) {
  std::shared_ptr<Function const> const function = Function::From(object);
  if (function->Inputs() != 1 || function->Outputs() != 1) Fail(EngineError::BadArgument);
  std::string bytes;
  for (int i = 0; i < 256; i++) {
    double const input = i / 255.0;
    double output = 0;
    function->Evaluate(&input, &output);
    bytes += static_cast<char>(std::lround((Limits{low, 1}.Clip(output) - low) / (1 - low) * 255));
  }
  text.Add("{255 mul round cvi ").Hex(bytes).Add("exch get 255 div ");
  if (low != 0) text.Number(1 - low).Add("mul ").Number(low).Add("add ");
  text.Add("}");
}

// The same for a function of a place within a cell, from -1 to 1.
void AddSpotTable(ProgramText& text, QorObj object) {
  std::shared_ptr<Function const> const function = Function::From(object);
  if (function->Inputs() != 2 || function->Outputs() != 1) Fail(EngineError::BadArgument);
  constexpr int kSteps = 64;
  std::string bytes;
  for (int i = 0; i < kSteps * kSteps; i++) {
    auto const place = [](int step) { return step * 2.0 / (kSteps - 1) - 1; };
    double const inputs[] = {place(i % kSteps), place(i / kSteps)};
    double output = 0;
    function->Evaluate(inputs, &output);
    bytes += static_cast<char>(std::lround((Limits{-1, 1}.Clip(output) + 1) / 2 * 255));
  }
  text.Add("{1 add 31.5 mul round cvi 64 mul exch 1 add 31.5 mul round cvi add ").Hex(bytes);
  text.Add("exch get 127.5 div 1 sub}");
}

// ---- Halftones ------------------------------------------------------------------------------------------------------

constexpr char kRoundDot[] = "{dup mul exch dup mul add 1 exch sub}";

constexpr std::pair<std::string_view, std::string_view> kSpots[] = {
    {"SimpleDot", kRoundDot},
    {"InvertedSimpleDot", "{dup mul exch dup mul add 1 sub}"},
    {"DoubleDot", "{360 mul sin 2 div exch 360 mul sin 2 div add}"},
    {"InvertedDoubleDot", "{360 mul sin 2 div exch 360 mul sin 2 div add neg}"},
    {"CosineDot", "{180 mul cos exch 180 mul cos add 2 div}"},
    {"Double", "{360 mul sin 2 div exch 2 div 360 mul sin 2 div add}"},
    {"InvertedDouble", "{360 mul sin 2 div exch 2 div 360 mul sin 2 div add neg}"},
    {"Line", "{exch pop abs neg}"},
    {"LineX", "{pop}"},
    {"LineY", "{exch pop}"},
    {"Round",
     "{abs exch abs 2 copy add 1 le{dup mul exch dup mul add 1 exch sub}{1 sub dup mul exch 1 sub dup mul add 1 sub}"
     "ifelse}"},
    {"Ellipse",
     "{abs exch abs 2 copy 3 mul exch 4 mul add 3 sub dup 0 lt{pop dup mul exch .75 div dup mul add 4 div 1 exch sub}"
     "{dup 1 gt{pop 1 exch sub dup mul exch 1 exch sub .75 div dup mul add 4 div 1 sub}"
     "{.5 exch sub exch pop exch pop}ifelse}ifelse}"},
    {"EllipseA", "{dup mul .9 mul exch dup mul add 1 exch sub}"},
    {"InvertedEllipseA", "{dup mul .9 mul exch dup mul add 1 sub}"},
    {"EllipseB", "{dup 5 mul 8 div mul exch dup mul exch add sqrt 1 exch sub}"},
    {"EllipseC", "{dup mul exch dup mul .9 mul add 1 exch sub}"},
    {"InvertedEllipseC", "{dup mul exch dup mul .9 mul add 1 sub}"},
    {"Square", "{abs exch abs 2 copy lt{exch}if pop neg}"},
    {"Cross", "{abs exch abs 2 copy gt{exch}if pop neg}"},
    {"Rhomboid", "{abs exch abs .9 mul add 2 div}"},
    {"Diamond",
     "{abs exch abs 2 copy add .75 le{dup mul exch dup mul add 1 exch sub}{2 copy add 1.23 le"
     "{.85 mul add 1 exch sub}{1 sub dup mul exch 1 sub dup mul add 1 sub}ifelse}ifelse}"},
};

void AddSpot(ProgramText& text, QorObj function) {
  if (IsArray(function)) function = GetItem(function, 0);  // the first that is known
  if (TypeOf(function) == ObjectType::Name) {
    std::string_view const name = AtomText(GetName(function));
    auto const known =
        std::find_if(std::begin(kSpots), std::end(kSpots), [&](auto const& spot) { return spot.first == name; });
    text.Add(known == std::end(kSpots) ? kRoundDot : known->second);
  } else {
    AddSpotTable(text, function);
  }
}

void AddHalftone(ProgramText& text, QorObj halftone, bool isInner = false) {
  auto const number = [&](Atom key) {
    text.Add("/").Add(AtomText(key)).Add(" ").Number(GetDouble(GetEntry(halftone, key)));
  };
  int const type = GetInteger(GetEntry(halftone, Names::HalftoneType));
  if (type == 1) {
    text.Add("<</HalftoneType 1");
    number(Names::Frequency);
    number(Names::Angle);
    text.Add("/SpotFunction");
    AddSpot(text, GetEntry(halftone, Names::SpotFunction));
    if (GetBoolean(GetEntry(halftone, Names::AccurateScreens))) text.Add("/AccurateScreens true");
  } else if (type == 6 || type == 10) {
    constexpr size_t kMostBytes = 65535;  // of a string
    std::string const thresholds = BytesOf(halftone, kMostBytes);
    text.Add(type == 6 ? "<</HalftoneType 3" : "<</HalftoneType 10");
    for (Atom const key : {type == 6 ? Names::Width : Names::Xsquare, type == 6 ? Names::Height : Names::Ysquare}) {
      number(key);
    }
    text.Add("/Thresholds").Hex(thresholds);
  } else if (type == 5 && !isInner) {
    text.Add("<</HalftoneType 5");
    EnumerateEntries(halftone, [&](QorObj key, QorObj value) {
      if (!IsDictionary(value) && TypeOf(value) != ObjectType::Stream) return true;
      text.String(AtomText(GetName(key))).Add("cvn");
      AddHalftone(text, value, true);
      return true;
    });
  } else {
    Refuse("Printing with a halftone of type " + std::to_string(type));
  }
  QorObj const transfer = GetEntry(halftone, Names::TransferFunction);
  if (!IsNull(transfer)) {
    text.Add("/TransferFunction");
    if (TypeOf(transfer) == ObjectType::Name) text.Add("{}");
    if (TypeOf(transfer) != ObjectType::Name) AddTable(text, transfer, 0);
  }
  text.Add(">>");
}

void AddTransfer(ProgramText& text, QorObj transfer) {
  for (int i = 0; i < 4; i++) {
    QorObj const function = IsArray(transfer) ? GetItem(transfer, i) : transfer;
    if (TypeOf(function) == ObjectType::Name) {
      text.Add("{}");
    } else {
      AddTable(text, function, 0);
    }
  }
}

// "Default" is the device's own, as is null.
bool IsDefault(QorObj setting) { return IsNull(setting) || GetName(setting) == Names::Default; }

}  // namespace

std::string DeviceState(GraphicState const& state, DeviceSettings const& settings) {
  Effects const& effects = *state.effects;
  ProgramText text;
  if (settings.halftones) {
    if (IsDefault(effects.halftone)) {
      text.Add("hd");
    } else {
      AddHalftone(text, effects.halftone);
    }
    text.Add("{sethalftone}stopped{pop}if\n");  // one that is damaged must not end the job
  }
  if (settings.transfer) {
    if (IsDefault(effects.transfer)) {
      text.Add("td aload pop");
    } else {
      AddTransfer(text, effects.transfer);
    }
    text.Add(" setcolortransfer\n");
  }
  if (settings.blackGeneration) {
    if (IsDefault(effects.blackGeneration)) {
      text.Add("/bd load");
    } else {
      AddTable(text, effects.blackGeneration, 0);
    }
    text.Add(" setblackgeneration\n");
  }
  if (settings.undercolorRemoval) {
    if (IsDefault(effects.undercolorRemoval)) {
      text.Add("/ud load");
    } else {
      AddTable(text, effects.undercolorRemoval, -1);
    }
    text.Add(" setundercolorremoval\n");
  }
  if (settings.flatness) {
    if (state.flatness > 0) {
      text.Number(std::min(state.flatness, 100.0));
    } else {
      text.Add("fd ");
    }
    text.Add("setflat\n");
  }
  return text.Take();
}

std::string DeviceDefaults(DeviceSettings const& settings) {
  std::string text;
  if (settings.halftones) text += "/hd currenthalftone def\n";
  if (settings.transfer) text += "/td[currentcolortransfer]def\n";
  if (settings.blackGeneration) text += "/bd currentblackgeneration def\n";
  if (settings.undercolorRemoval) text += "/ud currentundercolorremoval def\n";
  if (settings.flatness) text += "/fd currentflat def\n";
  return text;
}

std::string ScreenProgram(double frequency, double angle) {
  ProgramText text;
  return text.Number(frequency).Number(angle).Add(kRoundDot).Add("setscreen\n").Take();
}
