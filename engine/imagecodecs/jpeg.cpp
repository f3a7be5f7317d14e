#include <algorithm>
#include <csetjmp>
#include <cstdio>  // which jpeglib.h needs
#include <cstring>
#include <exception>
#include <string>
#include <utility>
#include <vector>

#include <jerror.h>
#include <jpeglib.h>

#include "engine/base/error.h"
#include "engine/codecs/codec.h"
#include "engine/imagecodecs/image_codecs.h"

namespace {

// The library leaves its functions by a jump when it fails. So that this passes nobody's destructor, it is only called
// from Run, with lambdas that own nothing; and what the callers' streams throw waits until it has been left.
class Library {
 public:
  Library() {
    jpeg_std_error(&errors_);
    errors_.error_exit = [](j_common_ptr info) { Of(info).Leave(); };
    errors_.output_message = [](j_common_ptr) {};
    errors_.emit_message = [](j_common_ptr info, int level) {  // also of damage that it gets over
      if (level < 0) Of(info).Meet(info->err->msg_code, info->err->msg_parm.i[0]);
    };
  }

  template <class Info>
  void Attach(Info& info) {
    info.err = &errors_;
    info.client_data = this;
  }
  template <class Info>
  static Library& Of(Info* info) {
    return *static_cast<Library*>(info->client_data);
  }

  template <class Calls>
  bool Try(Calls calls) {
    if (setjmp(place_)) return false;
    calls();
    return true;
  }
  template <class Calls>
  void Run(Calls calls) {
    if (!Try(calls)) Raise();
  }

  // For the library's callbacks: `action` may throw.
  template <class Action>
  void Call(Action action) {
    try {
      action();
      return;
    } catch (...) {
      thrown_ = std::current_exception();
    }
    Leave();
  }
  [[noreturn]] void Leave() { longjmp(place_, 1); }

  int Reason() const { return errors_.msg_code; }
  PictureState State() const { return state_; }
  // Whether it was no damage that made the last call fail.
  bool HasThrown() const { return thrown_ || Reason() == JERR_OUT_OF_MEMORY; }

  [[noreturn]] void Raise() {
    if (thrown_) std::rethrow_exception(std::exchange(thrown_, nullptr));
    if (Reason() == JERR_OUT_OF_MEMORY) throw std::bad_alloc();
    if (Reason() == JERR_BAD_PRECISION) Refuse("A JPEG image with other than 8 bits for a sample");
    if (Reason() == JERR_SOF_UNSUPPORTED) Refuse("A lossless or hierarchical JPEG image");
    char text[JMSG_LENGTH_MAX];
    jpeg_common_struct info{};
    info.err = &errors_;
    errors_.format_message(&info, text);
    Fail(EngineError::Damaged, text);
  }

 private:
  void Meet(int warning, int extraBytes) {
    bool const isUnseen = warning == JWRN_ADOBE_XFORM || warning == JWRN_BOGUS_PROGRESSION ||
                          warning == JWRN_JFIF_MAJOR || warning == JWRN_NOT_SEQUENTIAL ||
                          (warning == JWRN_EXTRANEOUS_DATA && extraBytes <= kJpegPadding);
    state_ = std::max(state_, isUnseen ? PictureState::Odd : PictureState::Damaged);
  }

  jpeg_error_mgr errors_;
  PictureState state_ = PictureState::Sound;
  jmp_buf place_;
  std::exception_ptr thrown_;
};

// ---- Reading --------------------------------------------------------------------------------------------------------

class Decompressor {
 public:
  explicit Decompressor(std::unique_ptr<Reader> data) : data_(std::move(data)) {
    library_.Attach(info);
    library_.Run([this] { jpeg_create_decompress(&info); });
    source_.init_source = [](j_decompress_ptr) {};
    source_.fill_input_buffer = [](j_decompress_ptr info) -> boolean {
      Library::Of(info).Call([info] { Of(info).Fill(); });
      return TRUE;
    };
    source_.skip_input_data = [](j_decompress_ptr info, long count) {
      for (; count > long(info->src->bytes_in_buffer); info->src->fill_input_buffer(info)) {
        count -= long(info->src->bytes_in_buffer);
        if (Of(info).hasEnded_) return;
      }
      if (count <= 0) return;
      info->src->next_input_byte += count;
      info->src->bytes_in_buffer -= size_t(count);
    };
    source_.resync_to_restart = jpeg_resync_to_restart;
    source_.term_source = [](j_decompress_ptr) {};
    source_.owner = this;
    info.src = &source_;
    progress_.progress_monitor = [](j_common_ptr info) {
      Library::Of(info).Call([info] { Of(reinterpret_cast<j_decompress_ptr>(info)).CheckWork(); });
    };
  }
  ~Decompressor() { jpeg_destroy_decompress(&info); }
  Decompressor(Decompressor const&) = delete;

  Library& Calls() { return library_; }

  void ReadHeader(bool keepsSegments = false) {
    FindStart();
    constexpr unsigned kLongest = 0xFFFF;
    for (int i = 0; keepsSegments && i < 16; i++) {
      library_.Run([&] { jpeg_save_markers(&info, JPEG_APP0 + i, kLongest); });
    }
    if (keepsSegments) library_.Run([&] { jpeg_save_markers(&info, JPEG_COM, kLongest); });
    auto const read = [this] { jpeg_read_header(&info, TRUE); };
    if (!library_.Try(read)) {
      if (library_.HasThrown() || library_.Reason() != JERR_EMPTY_IMAGE || !FindHeight()) library_.Raise();
      jpeg_abort_decompress(&info);
      library_.Run(read);
    }
    isHeader_ = false;
    if (jpeg_has_multiple_scans(&info)) info.progress = &progress_;
    for (int i = 0; i < info.num_components; i++) {
      jpeg_component_info const& part = info.comp_info[i];
      blocks_ += uint64_t{part.width_in_blocks} * part.height_in_blocks;
    }
  }

  uint64_t Blocks() const { return blocks_; }

  jpeg_decompress_struct info{};

 private:
  struct Source : jpeg_source_mgr {
    Decompressor* owner;
  };
  static Decompressor& Of(j_decompress_ptr info) { return *static_cast<Source*>(info->src)->owner; }

  void Point(size_t position) {
    source_.next_input_byte = reinterpret_cast<JOCTET const*>(buffer_.data()) + position;
    source_.bytes_in_buffer = buffer_.size() - position;
  }

  // Keeps what it has read until the header is complete.
  void Fill() {
    size_t const kept = isHeader_ ? buffer_.size() : 0;
    if (!hasEnded_) {
      buffer_.resize(kept + kPiece);
      size_t const count = data_->Read(&buffer_[kept], kPiece);
      buffer_.resize(kept + count);
      read_ += count;
      hasEnded_ = count == 0;
    }
    if (hasEnded_) buffer_.replace(kept, std::string::npos, "\xFF\xD9");  // the library wants an end
    Point(kept);
  }

  // Some have a few bytes before the picture, such as a line end.
  void FindStart() {
    for (size_t found; (found = buffer_.find("\xFF\xD8")) != 0;) {
      if (found != std::string::npos) {
        buffer_.erase(0, found);
      } else {
        if (hasEnded_) Fail(EngineError::Damaged, "no JPEG image");
        if (!buffer_.empty()) buffer_.erase(0, buffer_.size() - 1);
        Fill();
      }
    }
    Point(0);
  }

  // Scanners that learn the height last put 0 in the header, and the height behind the first scan.
  bool FindHeight() {
    while (!hasEnded_) Fill();
    auto const byte = [this](size_t at) { return at < buffer_.size() ? uint8_t(buffer_[at]) : 0; };
    auto const isFrame = [](uint8_t marker) {
      return marker == 0xC0 || (marker > 0xC0 && marker < 0xD0 && marker % 4 != 0);
    };
    size_t at = 2;
    for (; !isFrame(byte(at + 1)); at += 2u + byte(at + 2) * 256u + byte(at + 3)) {
      if (byte(at) != 0xFF) return false;
    }
    size_t const lines = buffer_.find(std::string_view("\xFF\xDC\x00\x04", 4), at);
    if (lines == std::string::npos || lines + 6 > buffer_.size()) return false;
    buffer_.replace(at + 5, 2, std::string(buffer_, lines + 4, 2));
    Point(0);
    return byte(at + 5) + byte(at + 6) > 0;
  }

  // A picture in several scans is kept in memory as a whole, where a few bytes can claim very many blocks, and pass
  // them again and again. In an honest one, the first scan has a bit at least for each of its blocks.
  void CheckWork() {
    constexpr uint64_t kFree = 1 << 19, kBlocksOfByte = 32, kMostScans = 100;
    uint64_t const scans = std::max(info.input_scan_number, 1) - 1;
    uint64_t const done = blocks_ * scans + blocks_ * info.input_iMCU_row / std::max(info.total_iMCU_rows, 1u);
    uint64_t const allowed = kFree + (read_ - source_.bytes_in_buffer) * kBlocksOfByte;
    if (done > allowed * std::min(scans + 1, kMostScans)) Fail(EngineError::MemoryLimit);
  }

  Library library_;
  Source source_{};
  jpeg_progress_mgr progress_{};
  std::unique_ptr<Reader> data_;
  std::string buffer_;
  uint64_t read_ = 0, blocks_ = 0;
  bool isHeader_ = true, hasEnded_ = false;
};

class JpegRows : public RowReader {
 public:
  JpegRows(PictureShape shape, std::unique_ptr<Decompressor> picture)
      : RowReader(shape), picture_(std::move(picture)) {}

  bool Next(uint8_t* row) override {
    if (next_ == shape_.height) return false;
    if (!isBroken_) {
      bool const isRead = picture_->Calls().Try([&] {
        if (next_ == 0) jpeg_start_decompress(&picture_->info);
        jpeg_read_scanlines(&picture_->info, &row, 1);
      });
      if (!isRead && (next_ == 0 || picture_->Calls().HasThrown())) picture_->Calls().Raise();
      isBroken_ = !isRead;
    }
    if (isBroken_) std::memset(row, 0, shape_.RowBytes());
    next_++;
    return true;
  }

 private:
  std::unique_ptr<Decompressor> picture_;
  uint32_t next_ = 0;
  bool isBroken_ = false;
};

// What the data say holds over the image's dictionary.
void ChooseColors(jpeg_decompress_struct& info, int colorTransform) {
  bool const isGiven = colorTransform >= 0 && !info.saw_Adobe_marker;
  if (info.num_components == 3) {
    if (isGiven) info.jpeg_color_space = colorTransform ? JCS_YCbCr : JCS_RGB;
    info.out_color_space = JCS_RGB;
  } else if (info.num_components == 4) {
    if (isGiven) info.jpeg_color_space = colorTransform ? JCS_YCCK : JCS_CMYK;
    info.out_color_space = JCS_CMYK;
  }
}

// ---- Writing --------------------------------------------------------------------------------------------------------

class Compressor {
 public:
  explicit Compressor(Writer& target) : target_(target), buffer_(new char[kPiece]) {
    library_.Attach(info);
    library_.Run([this] { jpeg_create_compress(&info); });
    destination_.init_destination = [](j_compress_ptr info) { Of(info).Point(); };
    destination_.empty_output_buffer = [](j_compress_ptr info) -> boolean {
      Library::Of(info).Call([info] { Of(info).Flush(kPiece); });
      return TRUE;
    };
    destination_.term_destination = [](j_compress_ptr info) {
      Library::Of(info).Call([info] { Of(info).Flush(kPiece - info->dest->free_in_buffer); });
    };
    destination_.owner = this;
    info.dest = &destination_;
  }
  ~Compressor() { jpeg_destroy_compress(&info); }
  Compressor(Compressor const&) = delete;

  Library& Calls() { return library_; }

  jpeg_compress_struct info{};

 private:
  struct Destination : jpeg_destination_mgr {
    Compressor* owner;
  };
  static Compressor& Of(j_compress_ptr info) { return *static_cast<Destination*>(info->dest)->owner; }

  void Point() {
    destination_.next_output_byte = reinterpret_cast<JOCTET*>(buffer_.get());
    destination_.free_in_buffer = kPiece;
  }
  void Flush(size_t count) {
    target_.Write({buffer_.get(), count});
    Point();
  }

  Library library_;
  Destination destination_{};
  Writer& target_;
  std::unique_ptr<char[]> buffer_;
};

}  // namespace

std::unique_ptr<RowReader> ReadJpeg(std::unique_ptr<Reader> data, JpegOptions const& options) {
  auto picture = std::make_unique<Decompressor>(std::move(data));
  picture->ReadHeader();
  jpeg_decompress_struct& info = picture->info;
  ChooseColors(info, options.colorTransform);
  info.scale_num = 1;
  info.scale_denom = 1u << std::clamp(options.shrink, 0, 3);
  picture->Calls().Run([&] { jpeg_calc_output_dimensions(&info); });
  PictureShape const shape{info.output_width, info.output_height, uint8_t(info.output_components), 8};
  return std::make_unique<JpegRows>(shape, std::move(picture));
}

PictureState CheckJpegByDecoding(std::string_view data) {
  Decompressor picture(std::make_unique<ViewReader>(data));
  picture.ReadHeader();
  jpeg_decompress_struct& info = picture.info;
  info.scale_denom = 8;  // a point for each block, so that most of the work falls away
  info.out_color_space = info.jpeg_color_space;
  picture.Calls().Run([&] { jpeg_start_decompress(&info); });
  std::vector<uint8_t> row(size_t{info.output_width} * info.output_components);
  uint8_t* samples = row.data();
  picture.Calls().Run([&] {
    while (info.output_scanline < info.output_height && picture.Calls().State() != PictureState::Damaged) {
      jpeg_read_scanlines(&info, &samples, 1);
    }
    if (info.output_scanline == info.output_height) jpeg_finish_decompress(&info);
  });
  return picture.Calls().State();
}

namespace {

// `begin` says how, and starts the compression. It may own nothing.
template <class Begin>
void Write(RowReader& rows, Writer& target, Begin const& begin) {
  PictureShape const& shape = rows.Shape();
  constexpr J_COLOR_SPACE kSpaces[] = {JCS_UNKNOWN, JCS_GRAYSCALE, JCS_UNKNOWN, JCS_RGB, JCS_CMYK};
  J_COLOR_SPACE const space = shape.components <= 4 ? kSpaces[shape.components] : JCS_UNKNOWN;
  if (space == JCS_UNKNOWN || shape.bits != 8) Fail(EngineError::BadArgument);

  Compressor picture(target);
  jpeg_compress_struct& info = picture.info;
  info.image_width = shape.width;
  info.image_height = shape.height;
  info.input_components = shape.components;
  info.in_color_space = space;
  picture.Calls().Run([&] {
    jpeg_set_defaults(&info);
    begin(info);
  });
  std::vector<uint8_t> row(shape.RowBytes());
  for (uint32_t i = 0; i < shape.height; i++) {
    if (!rows.Next(row.data())) std::fill(row.begin(), row.end(), uint8_t{0});
    uint8_t* const samples = row.data();
    picture.Calls().Run([&] { jpeg_write_scanlines(&info, const_cast<uint8_t**>(&samples), 1); });
  }
  picture.Calls().Run([&] { jpeg_finish_compress(&info); });
}

bool StartsWith(std::string_view text, std::string_view start) { return text.substr(0, start.size()) == start; }

// The library writes these itself.
bool DescribesData(JpegStyle::Segment const& segment) {
  return (segment.marker == JPEG_APP0 && StartsWith(segment.bytes, "JF")) ||
         (segment.marker == JPEG_APP0 + 14 && StartsWith(segment.bytes, "Adobe"));
}

}  // namespace

void WriteJpeg(RowReader& rows, int quality, Writer& target) {
  Write(rows, target, [&](jpeg_compress_struct& info) {
    if (info.in_color_space == JCS_CMYK) jpeg_set_colorspace(&info, JCS_YCCK);
    jpeg_set_quality(&info, quality, TRUE);
    // Whoever asks for the best wants the colors in full, too.
    constexpr int kFullColor = 90;
    if (quality >= kFullColor) {
      for (int i = 0; i < info.num_components; i++)
        info.comp_info[i].h_samp_factor = info.comp_info[i].v_samp_factor = 1;
    }
    jpeg_start_compress(&info, TRUE);
  });
}

void WriteJpeg(RowReader& rows, int quality, JpegLabels const& labels, Writer& target) {
  auto const bytes = [](std::string const& text) { return reinterpret_cast<JOCTET const*>(text.data()); };
  Write(rows, target, [&](jpeg_compress_struct& info) {
    if (labels.dpiAcross > 0) {
      info.density_unit = 1;
      info.X_density = UINT16(std::clamp(labels.dpiAcross + 0.5, 1., 65535.));
      info.Y_density = UINT16(std::clamp(labels.dpiDown + 0.5, 1., 65535.));
    }
    jpeg_set_quality(&info, quality, TRUE);
    jpeg_start_compress(&info, TRUE);
    if (!labels.exif.empty()) jpeg_write_marker(&info, JPEG_APP0 + 1, bytes(labels.exif), unsigned(labels.exif.size()));
    if (!labels.profile.empty()) jpeg_write_icc_profile(&info, bytes(labels.profile), unsigned(labels.profile.size()));
  });
}

JpegStyle ReadJpegStyle(std::unique_ptr<Reader> data, int colorTransform) {
  Decompressor picture(std::move(data));
  picture.ReadHeader(true);
  jpeg_decompress_struct& info = picture.info;
  ChooseColors(info, colorTransform);
  JpegStyle style;
  style.isPlain = info.jpeg_color_space == JCS_RGB || info.jpeg_color_space == JCS_CMYK;
  style.isProgressive = info.progressive_mode;
  for (int i = 0; i < info.num_components; i++) {
    jpeg_component_info const& part = info.comp_info[i];
    JQUANT_TBL const* const table = info.quant_tbl_ptrs[std::clamp(part.quant_tbl_no, 0, NUM_QUANT_TBLS - 1)];
    if (!table) Fail(EngineError::Damaged);
    JpegStyle::Component& component = style.components.emplace_back();
    std::copy_n(table->quantval, component.table.size(), component.table.begin());
    component.across = part.h_samp_factor;
    component.down = part.v_samp_factor;
  }
  for (jpeg_saved_marker_ptr marker = info.marker_list; marker; marker = marker->next) {
    JpegStyle::Segment segment{marker->marker, {reinterpret_cast<char const*>(marker->data), marker->data_length}};
    if (!DescribesData(segment)) style.segments.push_back(std::move(segment));
  }
  return style;
}

void WriteJpeg(RowReader& rows, JpegStyle const& style, Writer& target) {
  Write(rows, target, [&](jpeg_compress_struct& info) {
    if (info.in_color_space == JCS_CMYK && !style.isPlain) jpeg_set_colorspace(&info, JCS_YCCK);
    if (info.in_color_space == JCS_RGB && style.isPlain) jpeg_set_colorspace(&info, JCS_RGB);
    // What one color has two or three get, too. Black has the tables of brightness, but coarser ones where it is new:
    // it repeats what brightness says.
    auto const like = [&](int i) -> JpegStyle::Component const& {
      return style.components[size_t(i) < style.components.size() && i < 3 ? i : 0];
    };
    constexpr double kNewBlack = 2.5;
    int blocks = 0;
    for (int i = 0; i < info.num_components; i++) {
      unsigned table[DCTSIZE2];
      std::copy(like(i).table.begin(), like(i).table.end(), table);
      if (i == 3 && style.components.size() < 4) {
        for (unsigned& step : table) step = static_cast<unsigned>(std::min(255.0, step * kNewBlack));
        while (table[0] & (table[0] - 1)) table[0] &= table[0] - 1;  // a power of two, so that no ink stays none
      }
      jpeg_add_quant_table(&info, i, table, 100, FALSE);
      jpeg_component_info& part = info.comp_info[i];
      part.quant_tbl_no = i;
      part.h_samp_factor = like(i).across;
      part.v_samp_factor = like(i).down;
      blocks += part.h_samp_factor * part.v_samp_factor;
    }
    bool const isTooMuch = blocks > C_MAX_BLOCKS_IN_MCU || info.num_components == 1;
    for (int i = 0; isTooMuch && i < info.num_components; i++) {
      info.comp_info[i].h_samp_factor = info.comp_info[i].v_samp_factor = 1;
    }
    info.optimize_coding = TRUE;
    if (style.isProgressive) jpeg_simple_progression(&info);
    jpeg_start_compress(&info, TRUE);
    for (JpegStyle::Segment const& segment : style.segments) {
      jpeg_write_marker(&info, segment.marker, reinterpret_cast<JOCTET const*>(segment.bytes.data()),
                        unsigned(segment.bytes.size()));
    }
  });
}

namespace {

// Its blocks, each packed anew.
std::string Recode(Decompressor& old, jvirt_barray_ptr* blocks, bool isProgressive) {
  TextWriter target;
  Compressor picture(target);
  jpeg_compress_struct& info = picture.info;
  picture.Calls().Run([&] {
    jpeg_copy_critical_parameters(&old.info, &info);
    // Readers learn the colors from these.
    info.write_JFIF_header = old.info.saw_JFIF_marker;
    info.write_Adobe_marker = old.info.saw_Adobe_marker;
    info.arith_code = FALSE;
    info.optimize_coding = TRUE;
    if (isProgressive) jpeg_simple_progression(&info);
    jpeg_write_coefficients(&info, blocks);
  });
  for (jpeg_saved_marker_ptr marker = old.info.marker_list; marker; marker = marker->next) {
    if (DescribesData({marker->marker, {reinterpret_cast<char const*>(marker->data), marker->data_length}})) continue;
    picture.Calls().Run([&] { jpeg_write_marker(&info, marker->marker, marker->data, marker->data_length); });
  }
  picture.Calls().Run([&] { jpeg_finish_compress(&info); });
  return std::move(target.text);
}

jvirt_barray_ptr* ReadBlocks(Decompressor& picture, uint64_t most) {
  picture.ReadHeader(true);
  if (picture.Blocks() > most) Fail(EngineError::MemoryLimit);
  jvirt_barray_ptr* blocks = nullptr;
  picture.Calls().Run([&] { blocks = jpeg_read_coefficients(&picture.info); });
  return blocks;
}

constexpr uint64_t kMostBlocks = 1 << 19, kBlocksOfByte = 32;  // of 128 bytes

}  // namespace

std::string RepackJpeg(std::string_view data) {
  Decompressor old(std::make_unique<ViewReader>(data));
  jvirt_barray_ptr* const blocks = ReadBlocks(old, std::min<uint64_t>(kMostBlocks, data.size() * kBlocksOfByte));
  if (old.Calls().State() != PictureState::Sound) Fail(EngineError::Damaged);
  return Recode(old, blocks, true);
}

std::string MendJpeg(std::string_view data, PictureState& state) {
  Decompressor old(std::make_unique<ViewReader>(data));
  jvirt_barray_ptr* const blocks = ReadBlocks(old, kMostBlocks + data.size() * kBlocksOfByte);
  state = std::max(state, old.Calls().State());
  return Recode(old, blocks, false);
}

std::string DropJpegNotes(std::string_view data) {
  constexpr int kScan = 0xDA;
  std::string kept(data.substr(0, 2));
  size_t at = kept.size();
  while (at + 4 <= data.size() && data[at] == '\xFF' && uint8_t(data[at + 1]) != kScan) {
    int const marker = uint8_t(data[at + 1]);
    size_t const length = uint8_t(data[at + 2]) * size_t{256} + uint8_t(data[at + 3]);
    bool const isFilling = marker == 0xFF;
    std::string_view const segment = data.substr(at, isFilling ? 1 : 2 + length);
    bool const mayTell = marker == JPEG_COM || (marker >= JPEG_APP0 && marker < JPEG_APP0 + 16);
    std::string_view const content = segment.substr(std::min<size_t>(segment.size(), 4));
    if (!mayTell || DescribesData({marker, std::string(content)}) || StartsWith(content, "ICC_PROFILE"))
      kept += segment;
    at += segment.size();
  }
  return kept.append(data.substr(at));
}
