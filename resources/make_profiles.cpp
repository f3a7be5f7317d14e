// Writes the built-in color profiles: make_profiles FOLDER CHARACTERISATION
//
// Each is named by its four-character code. They are of ICC version 2, which every reader takes and every PDF version
// may embed, and come out the same in every build.
#include <lcms2.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <exception>
#include <fstream>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "resources/press.h"

namespace {

constexpr char kFree[] = "Free for any use: copy, change and pass on as you like.";
constexpr char kPressSource[] =
    "Free for any use: copy, change and pass on as you like. Derived from the characterization data of "
    "ANSI/CGATS/SWOP TR 005-2007.";

using CurvePtr = std::unique_ptr<cmsToneCurve, decltype(&cmsFreeToneCurve)>;

CurvePtr Tabulate(int entries, std::function<double(double)> const& function) {
  std::vector<uint16_t> table(entries);
  for (int i = 0; i < entries; ++i)
    table[i] = std::lround(65535 * std::clamp(function(double(i) / (entries - 1)), 0.0, 1.0));
  return {cmsBuildTabulatedToneCurve16(nullptr, entries, table.data()), cmsFreeToneCurve};
}

CurvePtr Gamma(double gamma) { return {cmsBuildGamma(nullptr, gamma), cmsFreeToneCurve}; }

double SrgbToLinear(double value) { return value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4); }

// One profile being written.
class Profile {
 public:
  Profile(cmsProfileClassSignature kind, cmsColorSpaceSignature colors, cmsColorSpaceSignature connection,
          char const* description, char const* copyright = kFree)
      : profile_(cmsCreateProfilePlaceholder(nullptr)) {
    cmsSetProfileVersion(profile_, 2.4);
    cmsSetDeviceClass(profile_, kind);
    cmsSetColorSpace(profile_, colors);
    cmsSetPCS(profile_, connection);
    Text(cmsSigProfileDescriptionTag, description);
    Text(cmsSigCopyrightTag, copyright);
  }
  ~Profile() { cmsCloseProfile(profile_); }
  Profile(Profile const&) = delete;
  Profile& operator=(Profile const&) = delete;

  void Write(cmsTagSignature tag, void const* value) { Check(cmsWriteTag(profile_, tag, value)); }
  void SameAs(cmsTagSignature tag, cmsTagSignature other) { Check(cmsLinkTag(profile_, tag, other)); }

  void Table(cmsTagSignature tag, std::vector<CurvePtr> const& before, int nodes, std::vector<uint16_t> const& table,
             std::vector<CurvePtr> const& after) {
    auto curves = [](std::vector<CurvePtr> const& from) {
      std::vector<cmsToneCurve*> plain;
      for (CurvePtr const& curve : from) plain.push_back(curve.get());
      return cmsStageAllocToneCurves(nullptr, plain.size(), plain.data());
    };
    std::unique_ptr<cmsPipeline, decltype(&cmsPipelineFree)> steps(
        cmsPipelineAlloc(nullptr, before.size(), after.size()), cmsPipelineFree);
    Check(cmsPipelineInsertStage(steps.get(), cmsAT_END, curves(before)) &&
          cmsPipelineInsertStage(steps.get(), cmsAT_END,
                                 cmsStageAllocCLut16bit(nullptr, nodes, before.size(), after.size(), table.data())) &&
          cmsPipelineInsertStage(steps.get(), cmsAT_END, curves(after)));
    Write(tag, steps.get());
  }

  void Save(std::string const& path) {
    cmsUInt32Number size = 0;
    Check(cmsSaveProfileToMem(profile_, nullptr, &size));
    std::vector<char> bytes(size);
    Check(cmsSaveProfileToMem(profile_, bytes.data(), &size));
    constexpr char kDate[] = {7, char(0xE8), 0, 1, 0, 1, 0, 0, 0, 0, 0, 0};  // 1 January 2024, whenever it is built
    std::copy(std::begin(kDate), std::end(kDate), bytes.begin() + 24);
    std::ofstream file(path, std::ios::binary);
    if (!file.write(bytes.data(), size).flush()) throw std::runtime_error(path + " cannot be written");
  }

 private:
  static void Check(bool done) {
    if (!done) throw std::runtime_error("a profile cannot be made");
  }
  void Text(cmsTagSignature tag, char const* text) {
    std::unique_ptr<cmsMLU, decltype(&cmsMLUfree)> value(cmsMLUalloc(nullptr, 1), cmsMLUfree);
    Check(cmsMLUsetASCII(value.get(), "en", "US", text));
    Write(tag, value.get());
  }

  cmsHPROFILE profile_;
};

struct RgbSpace {
  char const *code, *description;
  double white[2], red[2], green[2], blue[2];  // chromaticities
  double gamma;                                // 0: the sRGB curve
};
constexpr double kD65[] = {0.3127, 0.3290};
constexpr RgbSpace kRgbSpaces[] = {
    {"sRGB", "sRGB", {kD65[0], kD65[1]}, {0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}, 0},
    {"aRGB", "Desktop RGB, gamma 1.8", {kD65[0], kD65[1]}, {0.625, 0.34}, {0.28, 0.595}, {0.155, 0.07}, 1.8},
    {"AS98", "Wide-gamut RGB, gamma 2.2", {kD65[0], kD65[1]}, {0.64, 0.33}, {0.21, 0.71}, {0.15, 0.06}, 2.2},
    {"cmat", "Monitor-proofing RGB, gamma 1.8", {0.3457, 0.3585}, {0.63, 0.34}, {0.295, 0.605}, {0.15, 0.075}, 1.8},
};

void WriteRgb(std::string const& folder, RgbSpace const& space) {
  CurvePtr const curve = space.gamma > 0 ? Gamma(space.gamma) : Tabulate(1024, SrgbToLinear);
  cmsToneCurve* const curves[] = {curve.get(), curve.get(), curve.get()};
  auto point = [](double const* xy) { return cmsCIExyY{xy[0], xy[1], 1}; };
  cmsCIExyY const white = point(space.white);
  cmsCIExyYTRIPLE const primaries{point(space.red), point(space.green), point(space.blue)};
  // The library works out the primaries as seen under D50, but writes them in its own version of the format.
  std::unique_ptr<void, decltype(&cmsCloseProfile)> const draft(cmsCreateRGBProfile(&white, &primaries, curves),
                                                                cmsCloseProfile);
  Profile profile(cmsSigDisplayClass, cmsSigRgbData, cmsSigXYZData, space.description);
  for (cmsTagSignature tag : {cmsSigMediaWhitePointTag, cmsSigRedColorantTag, cmsSigGreenColorantTag,
                              cmsSigBlueColorantTag, cmsSigChromaticAdaptationTag})
    profile.Write(tag, cmsReadTag(draft.get(), tag));
  profile.Write(cmsSigRedTRCTag, curve.get());
  profile.SameAs(cmsSigGreenTRCTag, cmsSigRedTRCTag);
  profile.SameAs(cmsSigBlueTRCTag, cmsSigRedTRCTag);
  profile.Save(folder + "/" + space.code + ".icc");
}

// A halftone of tone value t whose dots gain as light scatters in the paper reflects (1 - t)^n, where n follows from
// the gain at t = 0.5: a power curve, as the gamma spaces have.
double GammaOfDotGain(double gain) { return -std::log2(0.5 - gain); }

struct GraySpace {
  char const *code, *description;
  double gamma;
};
GraySpace const kGraySpaces[] = {
    {"GG18", "Gray, gamma 1.8", 1.8},
    {"GG22", "Gray, gamma 2.2", 2.2},
    {"DG10", "Gray, dot gain 10 %", GammaOfDotGain(0.10)},
    {"DG15", "Gray, dot gain 15 %", GammaOfDotGain(0.15)},
    {"DG20", "Gray, dot gain 20 %", GammaOfDotGain(0.20)},
    {"DG25", "Gray, dot gain 25 %", GammaOfDotGain(0.25)},
    {"DG30", "Gray, dot gain 30 %", GammaOfDotGain(0.30)},
};

void WriteGray(std::string const& folder, GraySpace const& space) {
  Profile profile(cmsSigDisplayClass, cmsSigGrayData, cmsSigXYZData, space.description);
  profile.Write(cmsSigMediaWhitePointTag, cmsD50_XYZ());
  profile.Write(cmsSigGrayTRCTag, Gamma(space.gamma).get());
  profile.Save(folder + "/" + space.code + ".icc");
}

std::vector<CurvePtr> Straight(int count) {
  std::vector<CurvePtr> curves;
  while (count--) curves.push_back(Tabulate(2, [](double x) { return x; }));
  return curves;
}

// A connection space as a color space of its own: both ways are the identity.
void WriteConnectionSpace(std::string const& path, cmsColorSpaceSignature space, char const* description) {
  Profile profile(cmsSigColorSpaceClass, space, space, description);
  profile.Write(cmsSigMediaWhitePointTag, cmsD50_XYZ());
  std::vector<uint16_t> corners;
  for (int corner = 0; corner < 8; ++corner)
    for (int bit : {4, 2, 1}) corners.push_back(corner & bit ? 65535 : 0);
  profile.Table(cmsSigAToB0Tag, Straight(3), 2, corners, Straight(3));
  profile.SameAs(cmsSigBToA0Tag, cmsSigAToB0Tag);
  profile.Save(path);
}

// Lab as version 2 writes it in 16 bits: 0xFF00 is lightness 100, 0x8000 is a or b 0.
uint16_t EncodeLab(Triple const& lab, int channel) {
  double const value = channel == 0 ? lab[0] * 652.8 : (lab[channel] + 128) * 256;
  return std::lround(std::clamp(value, 0.0, 65535.0));
}

// The table from Lab to ink has its nodes closer together near the neutral axis, where the eye is keenest. Both ways
// between a or b, as a part of 128, and the place among the nodes, from -1 to 1.
double NodePlace(double part) { return 2 * part / (1 + std::abs(part)); }
double NodePart(double place) { return place / (2 - std::abs(place)); }

constexpr int kInkNodes = 29;  // odd: the neutral axis is on nodes

std::vector<CurvePtr> ToNodes() {
  std::vector<CurvePtr> curves;
  curves.push_back(Tabulate(1024, [](double x) { return x * 65535 / 65280; }));
  for (int i = 0; i < 2; ++i)
    curves.push_back(Tabulate(1024, [](double x) { return (1 + NodePlace((x * 65535 / 256 - 128) / 128)) / 2; }));
  return curves;
}

std::vector<Press::Print> Separate(Press const& press, std::function<Triple(Triple const&)> const& wanted) {
  constexpr int last = kInkNodes - 1;
  auto color = [](int node) { return 128 * NodePart(2.0 * node / last - 1); };
  std::vector<Press::Print> prints;
  for (int l = 0; l <= last; ++l)
    for (int a = 0; a <= last; ++a)
      for (int b = 0; b <= last; ++b) prints.push_back(press.Match(wanted({100.0 * l / last, color(a), color(b)})));
  return prints;
}

void WriteCmyk(std::string const& path, std::string const& characterisation) {
  Press const press(characterisation);
  Profile profile(cmsSigOutputClass, cmsSigCmykData, cmsSigLabData, "Coated web offset, grade 5 paper", kPressSource);
  Triple const paper = press.Paper();
  cmsCIEXYZ const white{paper[0], paper[1], paper[2]};
  profile.Write(cmsSigMediaWhitePointTag, &white);

  std::vector<CurvePtr> toCoverage, toTone;
  for (int ink = 0; ink < 4; ++ink) {
    toCoverage.push_back(Tabulate(1024, [&](double tone) { return press.Coverage(ink, tone); }));
    toTone.push_back(Tabulate(1024, [&](double coverage) { return press.Tone(ink, coverage); }));
  }
  std::vector<uint16_t> colors;
  for (Triple const& lab : press.Grid())
    for (int i = 0; i < 3; ++i) colors.push_back(EncodeLab(lab, i));
  profile.Table(cmsSigAToB0Tag, toCoverage, Press::kNodes, colors, Straight(3));
  profile.SameAs(cmsSigAToB1Tag, cmsSigAToB0Tag);
  profile.SameAs(cmsSigAToB2Tag, cmsSigAToB0Tag);

  auto writeInks = [&](cmsTagSignature tag, std::vector<Press::Print> const& prints) {
    std::vector<uint16_t> inks;
    for (Press::Print const& print : prints)
      for (double coverage : print.coverages) inks.push_back(std::lround(65535 * coverage));
    profile.Table(tag, ToNodes(), kInkNodes, inks, toTone);
  };
  // The colorimetric table prints what is too dark in the darkest neutral's lightness. The perceptual one maps black to
  // that neutral, and everything up to the paper in proportion.
  double darkest = 0;
  while (press.Match({darkest, 0, 0}).error > 0.5) darkest += 0.25;
  double const black = XyzFromLab({darkest, 0, 0})[1];
  std::vector<Press::Print> const exact = Separate(press, [&](Triple const& lab) -> Triple {
    return {std::max(lab[0], darkest), lab[1], lab[2]};
  });
  writeInks(cmsSigBToA0Tag, Separate(press, [&](Triple const& lab) {
              Triple xyz = XyzFromLab(lab);
              for (int i = 0; i < 3; ++i) xyz[i] = xyz[i] * (1 - black) + kD50[i] * black;
              return LabFromXyz(xyz);
            }));
  writeInks(cmsSigBToA1Tag, exact);
  profile.SameAs(cmsSigBToA2Tag, cmsSigBToA0Tag);

  std::vector<uint16_t> outside;  // 0 for what can be printed, then the distance to it
  for (size_t node = 0; node < exact.size(); ++node) {
    double const lightness = 100.0 * (node / (kInkNodes * kInkNodes)) / (kInkNodes - 1);
    double const distance = exact[node].error + std::max(0.0, darkest - lightness);
    outside.push_back(distance < 1 ? 0 : std::lround(std::min(65535.0, distance * 512)));
  }
  profile.Table(cmsSigGamutTag, ToNodes(), kInkNodes, outside, Straight(1));
  profile.Save(path);
}

}  // namespace

int main(int count, char** arguments) try {
  if (count != 3) throw std::runtime_error("needs a folder and a characterisation file");
  std::string const folder = arguments[1];
  for (RgbSpace const& space : kRgbSpaces) WriteRgb(folder, space);
  for (GraySpace const& space : kGraySpaces) WriteGray(folder, space);
  WriteConnectionSpace(folder + "/LD50.icc", cmsSigLabData, "Lab, D50");
  WriteConnectionSpace(folder + "/pXYZ.icc", cmsSigXYZData, "XYZ, D50");
  WriteCmyk(folder + "/zqv9.icc", arguments[2]);
  return 0;
} catch (std::exception const& error) {
  std::fprintf(stderr, "make_profiles: %s\n", error.what());
  return 1;
}
