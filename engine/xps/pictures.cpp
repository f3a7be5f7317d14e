#include "engine/xps/pictures.h"

#include <algorithm>
#include <cstring>

#include "engine/base/atom.h"
#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/images/file_image.h"
#include "engine/images/new_image.h"
#include "engine/writing/spelling.h"

namespace {

constexpr double kUnitsPerInch = 96, kQualityOfLossy = 0.15;

// Whether its points differ from their neighbours, as those of drawings and screens seldom do.
bool IsPhotograph(FilePicture const& picture) {
  if (!picture.palette.empty() || picture.shape.bits < 8) return false;
  std::unique_ptr<RowReader> const rows = picture.ColorRows();
  std::vector<uint8_t> row(rows->Shape().RowBytes());
  size_t const size = size_t{rows->Shape().components} * rows->Shape().bits / 8;
  uint64_t equal = 0, all = 0;
  while (rows->Next(row.data())) {
    for (size_t at = size; at < row.size(); at += size, all++) equal += !std::memcmp(&row[at], &row[at - size], size);
  }
  return equal * 2 < all;
}

QorObj NewPalette(std::string const& colors) {
  size_t const count = std::min<size_t>(colors.size() / 3, 256);
  std::string text = "[/Indexed/DeviceRGB " + std::to_string(count - 1);
  SpellString(std::string_view(colors).substr(0, 3 * count), true, text);
  return NewFromText(text + ']');
}

Atom DeviceSpace(int components) {
  return components == 1 ? Names::DeviceGray : components == 3 ? Names::DeviceRGB : Names::DeviceCMYK;
}

QorObj NewMask(QorDoc store, FilePicture const& picture) {
  std::unique_ptr<RowReader> rows = picture.OpacityRows();
  if (!rows) return {};
  QorObj const entries = NewFromText("<</ColorSpace/DeviceGray>>");
  if (picture.isPremultiplied) {
    PutEntry(entries, Names::Matte, NewFromText(picture.shape.components == 2 ? "[0]" : "[0 0 0]"));
  }
  return NewImage(store, entries, std::move(rows), {Names::FlateDecode});
}

QorObj NewPicture(QorDoc store, FilePicture const& picture, Ref<ColorSpace> const& space, double quality) {
  if (picture.isLab) return NewImage(store, picture);
  int const components = picture.shape.components - picture.hasOpacity;
  QorObj const entries = NewDictionary({});
  if (!picture.palette.empty()) {
    PutEntry(entries, Names::ColorSpace, NewPalette(picture.palette));
  } else if (space && space->Components() == components) {
    PutEntry(entries, Names::ColorSpace, space->Object());
  } else {
    PutEntry(entries, Names::ColorSpace, NewName({}, DeviceSpace(components)));
  }
  if (picture.isInverted) {
    std::string decode;
    for (int i = 0; i < components; i++) decode += "1 0 ";
    PutEntry(entries, Names::Decode, NewFromText('[' + decode + ']'));
  }
  if (QorObj const mask = NewMask(store, picture)) PutEntry(entries, Names::SMask, mask);
  if (!picture.key.empty()) {
    std::string key;
    for (uint32_t const sample : picture.key) key += std::to_string(sample) + ' ' + std::to_string(sample) + ' ';
    PutEntry(entries, Names::Mask, NewFromText('[' + key + ']'));
  }

  bool const isPacked = picture.packed && picture.filter != "LZWDecode";  // Flate packs better
  bool const mayLose = components != 2 && picture.shape.bits == 8 && picture.key.empty();
  if (!isPacked && picture.isLossy) quality = kQualityOfLossy;
  if (quality > 0 && mayLose && (!isPacked || !picture.isLossy) && (picture.isLossy || IsPhotograph(picture))) {
    QorObj const how = NewFromText("<</QFactor " + std::to_string(quality) + ">>");
    return NewImage(store, entries, picture.ColorRows(), {Names::DCTDecode, {}, how});
  }
  if (!isPacked) {
    std::string const parameters = "<</Predictor 15/Colors " + std::to_string(components) + "/BitsPerComponent " +
                                   std::to_string(picture.shape.bits) + "/Columns " +
                                   std::to_string(picture.shape.width) + ">>";
    QorObj const predictor = picture.shape.bits >= 8 && picture.palette.empty() ? NewFromText(parameters) : QorObj();
    return NewImage(store, entries, picture.ColorRows(), {Names::FlateDecode, predictor});
  }
  QorObj const parameters = picture.parameters.empty() ? QorObj() : NewFromText(picture.parameters);
  return NewImage(store, entries, *picture.packed(), picture.shape, {MakeAtom(picture.filter), parameters});
}

}  // namespace

XpsPicture const& XpsPictures::Get(std::string_view source, XpsNode const& brush, Document& document) {
  std::string_view profile;
  constexpr std::string_view kConverted = "{ColorConvertedBitmap ";
  if (source.substr(0, kConverted.size()) == kConverted) {
    source.remove_prefix(kConverted.size());
    source = source.substr(0, source.find('}'));
    size_t const blank = std::min(source.find(' '), source.size());
    profile = source.substr(std::min(blank + 1, source.size()));
    source = source.substr(0, blank);
  }
  std::string const part = brush.PartNamed(source);
  std::string const profilePart = profile.empty() ? std::string() : brush.PartNamed(profile);
  auto const [found, isNew] = known_.try_emplace(part + ' ' + profilePart);
  if (!isNew) return found->second;

  XpsPicture& result = found->second;
  try {
    FilePicture const picture = ReadFilePicture(package_.Read(part));
    std::string const bytes = profilePart.empty() ? picture.profile : package_.Read(profilePart);
    Ref<ColorSpace> const space = bytes.empty() ? nullptr : colors_.SpaceOf(bytes);
    bool const isGray = picture.shape.components - picture.hasOpacity == 1;
    result.image = NewPicture(document.Store().Handle(), picture, space, isGray ? quality_.gray : quality_.color);
    if (*picture.state == PictureState::Damaged) Fail(EngineError::Damaged, "The image is damaged.");
    double const across = picture.dpiAcross > 0 ? picture.dpiAcross : kUnitsPerInch;
    double const down = picture.dpiDown > 0 ? picture.dpiDown : kUnitsPerInch / picture.pointHeight;
    result.width = picture.shape.width * kUnitsPerInch / across;
    result.height = picture.shape.height * kUnitsPerInch / down;
  } catch (CoreError const& error) {
    if (IsPassing(error.Code()) || error.Detail().find(part) != std::string::npos) throw;
    if (error.Code() == EngineError::Unsupported) Refuse(error.Detail() + " (" + part + " in the XPS package)");
    std::string const why = error.Detail().empty() ? error.what() : error.Detail();
    Fail(EngineError::CannotRead, part + " in the XPS package: " + why);
  }
  return result;
}
