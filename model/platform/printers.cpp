#include "platform/printers.h"

#include <cups/cups.h>
#include <cups/pwg.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <optional>

#include "engine/api/late_library.h"
#include "framework/exceptions.h"

namespace {

namespace lib {

constexpr LateLibrary kCups{"libcups.so.2", "libcups2", "Printing", [](std::string what) {
                              throw Coded<InternalError>(EngineError::Unsupported, what + " is not supported");
                            }};
LATE_FUNCTION(kCups, cupsAddOption)
LATE_FUNCTION(kCups, cupsCopyDestInfo)
LATE_FUNCTION(kCups, cupsEncryption)
LATE_FUNCTION(kCups, cupsFindDestDefault)
LATE_FUNCTION(kCups, cupsFindDestSupported)
LATE_FUNCTION(kCups, cupsFreeDestInfo)
LATE_FUNCTION(kCups, cupsFreeDests)
LATE_FUNCTION(kCups, cupsFreeOptions)
LATE_FUNCTION(kCups, cupsGetNamedDest)
LATE_FUNCTION(kCups, cupsGetOption)
LATE_FUNCTION(kCups, cupsLastErrorString)
LATE_FUNCTION(kCups, cupsLocalizeDestValue)
LATE_FUNCTION(kCups, cupsPrintFile2)
LATE_FUNCTION(kCups, cupsRemoveOption)
LATE_FUNCTION(kCups, cupsServer)
LATE_FUNCTION(kCups, cupsSetPasswordCB2)
LATE_FUNCTION(kCups, httpClose)
LATE_FUNCTION(kCups, httpConnect2)
LATE_FUNCTION(kCups, httpSetTimeout)
LATE_FUNCTION(kCups, ippGetCount)
LATE_FUNCTION(kCups, ippGetString)
LATE_FUNCTION(kCups, ippPort)
LATE_FUNCTION(kCups, pwgMediaForPWG)

}  // namespace lib

constexpr int kConnectMilliseconds = 5000;
constexpr double kAnswerSeconds = 30;
constexpr double kPoint = 2540.0 / 72;  // in hundredths of a millimetre

struct Close {
  void operator()(http_t* server) const { lib::httpClose(server); }
  void operator()(cups_dest_t* printer) const { lib::cupsFreeDests(1, printer); }
  void operator()(cups_dinfo_t* details) const { lib::cupsFreeDestInfo(details); }
};

std::string LastError() {
  char const* const error = lib::cupsLastErrorString();
  return error ? std::string(": ") + error : std::string();
}

std::unique_ptr<http_t, Close> Connect() {
  // Nobody sits at the terminal of a service.
  lib::cupsSetPasswordCB2([](char const*, http_t*, char const*, char const*, void*) -> char const* { return nullptr; },
                          nullptr);
  std::unique_ptr<http_t, Close> server(lib::httpConnect2(lib::cupsServer(), lib::ippPort(), nullptr, AF_UNSPEC,
                                                          lib::cupsEncryption(), 1, kConnectMilliseconds, nullptr));
  if (!server) throw NoPrinter(std::string("There is no print server at ") + lib::cupsServer() + LastError());
  lib::httpSetTimeout(
      server.get(), kAnswerSeconds, [](http_t*, void*) { return 0; }, nullptr);
  return server;
}

std::vector<std::string> Texts(ipp_attribute_t* attribute) {
  std::vector<std::string> texts;
  for (int i = 0; attribute && i < lib::ippGetCount(attribute); i++) {
    char const* const text = lib::ippGetString(attribute, i, nullptr);
    if (text) texts.emplace_back(text);
  }
  return texts;
}

// The size that the name says: what printers tell besides is rounded in many ways.
std::optional<Paper> PaperOf(std::string const& name) {
  pwg_media_t const* const known = lib::pwgMediaForPWG(name.c_str());
  if (!known || known->width <= 0 || known->length <= 0) return {};
  return Paper{name, known->width / kPoint, known->length / kPoint};
}

Duplex SidesOf(std::string const& name) {
  if (name == CUPS_SIDES_ONE_SIDED) return Duplex::OneSided;
  if (name == CUPS_SIDES_TWO_SIDED_PORTRAIT) return Duplex::LongEdge;
  if (name == CUPS_SIDES_TWO_SIDED_LANDSCAPE) return Duplex::ShortEdge;
  return Duplex::PrinterDefault;
}

// Without a name, the one that is used when nobody names any.
std::unique_ptr<cups_dest_t, Close> FindQueue(http_t* server, char const* name) {
  char const* const slash =
      name ? strchr(name, '/') : nullptr;  // behind it, the name of settings that a user has saved
  std::string const queue = name ? std::string(name, slash ? slash - name : strlen(name)) : "";
  std::unique_ptr<cups_dest_t, Close> found(
      lib::cupsGetNamedDest(server, name ? queue.c_str() : nullptr, slash ? slash + 1 : nullptr));
  if (found) return found;
  if (name) throw NoPrinter(std::string("There is no printer named ") + name + LastError());
  throw NoPrinter("There is no default printer" + LastError());
}

// What a job asks for, each by its name.
class Options {
 public:
  explicit Options(cups_dest_t const& printer) {
    for (int i = 0; i < printer.num_options; i++) Add(printer.options[i].name, printer.options[i].value);
  }
  ~Options() { lib::cupsFreeOptions(count_, options_); }
  Options(Options const&) = delete;
  Options& operator=(Options const&) = delete;

  void Add(char const* name, std::string const& value) {
    count_ = lib::cupsAddOption(name, value.c_str(), count_, &options_);
  }
  void Remove(char const* name) { count_ = lib::cupsRemoveOption(name, count_, &options_); }
  int Count() const { return count_; }
  cups_option_t* Get() const { return options_; }

 private:
  cups_option_t* options_ = nullptr;
  int count_ = 0;
};

Printer Find(char const* name) {
  std::unique_ptr<http_t, Close> const server = Connect();
  std::unique_ptr<cups_dest_t, Close> const found = FindQueue(server.get(), name);
  std::unique_ptr<cups_dinfo_t, Close> const details(lib::cupsCopyDestInfo(server.get(), found.get()));
  if (!details) throw NoPrinter(std::string("The printer ") + found->name + " does not answer" + LastError());

  auto const option = [&](char const* key) {
    char const* const value = lib::cupsGetOption(key, found->num_options, found->options);
    return std::string(value ? value : "");
  };
  auto const supported = [&](char const* key) {
    return Texts(lib::cupsFindDestSupported(server.get(), found.get(), details.get(), key));
  };
  auto const usual = [&](char const* key) {
    if (std::string set = option(key); !set.empty()) return set;
    auto const texts = Texts(lib::cupsFindDestDefault(server.get(), found.get(), details.get(), key));
    return texts.empty() ? std::string() : texts.front();
  };

  Printer printer;
  printer.name = found->name;
  if (found->instance) printer.name += std::string("/") + found->instance;
  printer.model = option("printer-make-and-model");
  printer.address = option("device-uri");
  for (std::string const& paper : supported(CUPS_MEDIA)) {
    if (auto known = PaperOf(paper)) printer.papers.push_back(*std::move(known));
  }
  std::vector<std::string> const& trays = printer.trayKeywords = supported(CUPS_MEDIA_SOURCE);
  for (std::string const& tray : trays) {
    char const* const label =
        lib::cupsLocalizeDestValue(server.get(), found.get(), details.get(), CUPS_MEDIA_SOURCE, tray.c_str());
    printer.trays.emplace_back(label ? label : tray);
  }
  printer.paper = PaperOf(usual(CUPS_MEDIA)).value_or(Paper());
  auto const tray = std::find(trays.begin(), trays.end(), usual(CUPS_MEDIA_SOURCE));
  if (tray != trays.end()) printer.tray = int32_t(tray - trays.begin()) + 1;
  printer.sides = SidesOf(usual(CUPS_SIDES));
  return printer;
}

}  // namespace

void PrintFile(Printer const& printer, PrintRequest const& request, std::string const& title, std::string const& path) {
  std::unique_ptr<http_t, Close> const server = Connect();
  std::unique_ptr<cups_dest_t, Close> const found = FindQueue(server.get(), printer.name.c_str());
  Options options(*found);  // with those that its user has saved
  options.Add("document-format", "application/postscript");
  options.Add(CUPS_COPIES, std::to_string(std::max(request.copies, 1)));
  options.Add("multiple-document-handling",
              request.collate ? "separate-documents-collated-copies" : "separate-documents-uncollated-copies");
  options.Add("collate", request.collate ? "true" : "false");
  if (request.sides == Duplex::OneSided) options.Add(CUPS_SIDES, CUPS_SIDES_ONE_SIDED);
  if (request.sides == Duplex::LongEdge) options.Add(CUPS_SIDES, CUPS_SIDES_TWO_SIDED_PORTRAIT);
  if (request.sides == Duplex::ShortEdge) options.Add(CUPS_SIDES, CUPS_SIDES_TWO_SIDED_LANDSCAPE);
  Paper const& paper = request.paper.name.empty() ? printer.paper : request.paper;
  if (!paper.name.empty()) options.Add(CUPS_MEDIA, paper.name);
  if (request.tray > 0 && size_t(request.tray) <= printer.trayKeywords.size() && !paper.name.empty()) {
    // Servers ignore a tray without a paper.
    auto const size = [](double points) { return std::to_string(std::lround(points * kPoint)); };
    options.Remove(CUPS_MEDIA);
    options.Add("media-col", "{media-size={x-dimension=" + size(paper.width) + " y-dimension=" + size(paper.height) +
                                 "} media-source=" + printer.trayKeywords[request.tray - 1] + "}");
  }
  int const job =
      lib::cupsPrintFile2(server.get(), found->name, path.c_str(), title.c_str(), options.Count(), options.Get());
  if (!job) throw InternalError("The printer " + printer.name + " takes no job" + LastError());
}

Printer FindPrinter(std::string const& name) { return Find(name.c_str()); }
Printer FindDefaultPrinter() { return Find(nullptr); }
