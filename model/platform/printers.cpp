/*
 * Looks up CUPS printers and sends PostScript files to them as jobs. Find opens a Server, asks it
 * for a queue and that queue's details, and copies what it learns into a Printer, which then needs
 * no connection. PrintFile takes such a Printer with a request, connects anew, and turns the
 * differences between the two into job options laid over the user's saved ones. Failures of the
 * connection, the lookup or the job end in Server::Fail, which throws with an error code. CUPS is
 * reached through the late-bound functions in lib, and what it allocates is freed by Close or by
 * Options.
 */
#include "platform/printers.h"

#include <cups/cups.h>
#include <cups/ppd.h>
#include <cups/pwg.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <optional>
#include <sstream>

#include "engine/api/late_library.h"
#include "framework/exceptions.h"

namespace {

namespace lib {

// The handler throws, so a caller that runs into it gets an InternalError with the code
// Unsupported and does not go on.
constexpr LateLibrary kCups{"libcups.so.2", "libcups2", "Printing", [](std::string what) {
                              throw Coded<InternalError>(EngineError::Unsupported, what + " is not supported");
                            }};
// The code below calls CUPS through these entries, so a CUPS function that is newly used needs a
// line here too.
LATE_FUNCTION(kCups, cupsAddOption)
LATE_FUNCTION(kCups, cupsCopyDestInfo)
LATE_FUNCTION(kCups, cupsDoRequest)
LATE_FUNCTION(kCups, cupsEncryption)
LATE_FUNCTION(kCups, cupsFindDestDefault)
LATE_FUNCTION(kCups, cupsFindDestSupported)
LATE_FUNCTION(kCups, cupsFreeDestInfo)
LATE_FUNCTION(kCups, cupsFreeDests)
LATE_FUNCTION(kCups, cupsFreeOptions)
LATE_FUNCTION(kCups, cupsGetFd)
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
LATE_FUNCTION(kCups, ippDelete)
LATE_FUNCTION(kCups, ippGetCount)
LATE_FUNCTION(kCups, ippGetString)
LATE_FUNCTION(kCups, ippNewRequest)
LATE_FUNCTION(kCups, ippPort)
LATE_FUNCTION(kCups, pwgMediaForLegacy)
LATE_FUNCTION(kCups, pwgMediaForPPD)
LATE_FUNCTION(kCups, pwgMediaForPWG)

// Nothing else tells what makes a printer take paper from a tray.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
LATE_FUNCTION(kCups, ppdClose)
LATE_FUNCTION(kCups, ppdFindOption)
LATE_FUNCTION(kCups, ppdOpenFd)
#pragma GCC diagnostic pop

}  // namespace lib

constexpr int kConnectMilliseconds = 5000;
constexpr double kAnswerSeconds = 30;
// CUPS gives media sizes in hundredths of a millimetre. One point is about 35.28 of them, so the
// 21000 of an A4 width become about 595.28 points.
constexpr double kPoint = 2540.0 / 72;  // in hundredths of a millimetre

// One deleter for four CUPS handles: overloading picks the matching release function. unique_ptr
// does not call it for null, so failed lookups need no check here.
struct Close {
  void operator()(http_t* server) const { lib::httpClose(server); }
  void operator()(cups_dest_t* printer) const { lib::cupsFreeDests(1, printer); }
  void operator()(cups_dinfo_t* details) const { lib::cupsFreeDestInfo(details); }
  void operator()(ppd_file_t* description) const { lib::ppdClose(description); }
};

// A connection that has proved that it answers. The constructor either gets a reply to a first
// request or throws, so the functions that take a Server can start asking at once.
class Server {
 public:
  Server() {
    // Nobody sits at the terminal of a service.
    lib::cupsSetPasswordCB2(
        [](char const*, http_t*, char const*, char const*, void*) -> char const* { return nullptr; }, nullptr);
    // Blocks for at most kConnectMilliseconds, over IPv4 or IPv6. This limit is in milliseconds,
    // while the one given to httpSetTimeout is in seconds.
    http_.reset(lib::httpConnect2(lib::cupsServer(), lib::ippPort(), nullptr, AF_UNSPEC, lib::cupsEncryption(), 1,
                                  kConnectMilliseconds, nullptr));
    if (!http_) Fail(EngineError::NoPrintServer, std::string("There is no print server at ") + lib::cupsServer());
    // Must come before the first request, which would otherwise not be bound by kAnswerSeconds.
    // CUPS keeps `this` for the callback, so the object must stay where it is while the connection
    // lives.
    lib::httpSetTimeout(http_.get(), kAnswerSeconds, GiveUp, this);
    // Any question will do: later ones go over several connections, and each would wait.
    lib::ippDelete(lib::cupsDoRequest(http_.get(), lib::ippNewRequest(IPP_OP_CUPS_GET_DEFAULT), "/"));
    // The content of the reply does not matter: even an error is an answer. No text is given
    // because Fail words this case itself.
    if (isSilent_) Fail(EngineError::NoPrintServer, {});
  }
  Server(Server const&) = delete;
  Server& operator=(Server const&) = delete;

  http_t* Get() const { return http_.get(); }

  // With the reason, which is another one when the server does not answer.
  [[noreturn]] void Fail(EngineError code, std::string const& what) const {
    // Silence outranks the caller's code: a lookup that fails with NoPrinter because the server
    // timed out is reported as NoPrintServer.
    if (isSilent_) {
      throw Coded<std::runtime_error>(EngineError::NoPrintServer,
                                      std::string("The print server at ") + lib::cupsServer() + " does not answer");
    }
    // This is the error of the latest CUPS call, so Fail has to follow the failed call before
    // another one replaces the text.
    char const* const reason = lib::cupsLastErrorString();
    throw Coded<std::runtime_error>(code, what + (reason ? std::string(": ") + reason : std::string()));
  }

 private:
  // Whoever has not answered once is not waited for again.
  static int GiveUp(http_t* http, void* server) {
    static_cast<Server*>(server)->isSilent_ = true;
    // Cuts the wait from 30 seconds to a millisecond, so that further requests on this connection
    // fail almost at once instead of adding up their waits.
    lib::httpSetTimeout(http, 1e-3, GiveUp, server);
    // Zero tells CUPS to abandon the request; any other value would make it wait again.
    return 0;
  }

  std::unique_ptr<http_t, Close> http_;
  bool isSilent_ = false;
};

// Copies the strings out, so the result outlives the attribute. A null attribute gives an empty
// list, and values that are not strings are left out.
std::vector<std::string> Texts(ipp_attribute_t* attribute) {
  std::vector<std::string> texts;
  for (int i = 0; attribute && i < lib::ippGetCount(attribute); i++) {
    char const* const text = lib::ippGetString(attribute, i, nullptr);
    if (text) texts.emplace_back(text);
  }
  return texts;
}

// The size that the name says, such as iso_a4_210x297mm or A4: what printers tell besides is rounded in many ways.
std::optional<Paper> PaperOf(std::string const& name) {
  pwg_media_t const* known = lib::pwgMediaForPWG(name.c_str());
  if (!known) known = lib::pwgMediaForLegacy(name.c_str());
  if (!known) known = lib::pwgMediaForPPD(name.c_str());
  if (!known || known->width <= 0 || known->length <= 0) return {};
  // The name is the PWG one whichever spelling was found, so A4 and iso_a4_210x297mm give the same
  // Paper name. PrintFile relies on this when it compares papers by name.
  return Paper{known->pwg, known->width / kPoint, known->length / kPoint};
}

// Knows both the IPP keywords and the choices of a PPD. Anything else gives PrinterDefault, which
// Find takes as undecided and tries its next source.
Duplex SidesOf(std::string const& name) {
  if (name == CUPS_SIDES_ONE_SIDED || name == "None") return Duplex::OneSided;
  if (name == CUPS_SIDES_TWO_SIDED_PORTRAIT || name == "DuplexNoTumble") return Duplex::LongEdge;
  if (name == CUPS_SIDES_TWO_SIDED_LANDSCAPE || name == "DuplexTumble") return Duplex::ShortEdge;
  return Duplex::PrinterDefault;
}

// Without a name, the one that is used when nobody names any.
std::unique_ptr<cups_dest_t, Close> FindQueue(Server const& server, char const* name) {
  // For "office/draft" the queue is "office" and the saved settings are "draft". Without a slash
  // the whole name is the queue.
  char const* const slash =
      name ? strchr(name, '/') : nullptr;  // behind it, the name of settings that a user has saved
  std::string const queue = name ? std::string(name, slash ? slash - name : strlen(name)) : "";
  std::unique_ptr<cups_dest_t, Close> found(
      lib::cupsGetNamedDest(server.Get(), name ? queue.c_str() : nullptr, slash ? slash + 1 : nullptr));
  if (found) return found;
  server.Fail(EngineError::NoPrinter,
              name ? std::string("There is no printer named ") + name : "There is no default printer");
}

// Adds what the printer's own description says of its trays: the server has them in the same order.
void DescribeTrays(Server const& server, std::string const& queue, std::vector<Tray>& trays) {
  // A file in memory gives cupsGetFd a descriptor to write to and leaves nothing on disk. On
  // failure here or below, the trays keep what they had, as the description is optional.
  int const file = memfd_create("printer", MFD_CLOEXEC);
  if (file < 0) return;
  if (lib::cupsGetFd(server.Get(), ("/printers/" + queue + ".ppd").c_str(), file) != HTTP_STATUS_OK) {
    close(file);
    return;
  }
  // The download left the position at the end, where the parser would find nothing to read.
  lseek(file, 0, SEEK_SET);
  std::unique_ptr<ppd_file_t, Close> const description(lib::ppdOpenFd(file));  // which closes it
  ppd_option_t const* option = description ? lib::ppdFindOption(description.get(), "InputSlot") : nullptr;
  // Trays and choices are paired by position alone. If their numbers differ, say four choices for
  // three trays, a pairing could name the wrong tray, so none is made.
  if (!option || size_t(option->num_choices) != trays.size()) return;
  for (size_t i = 0; i < trays.size(); i++) {
    ppd_choice_t const& choice = option->choices[i];
    trays[i].label = choice.text;
    trays[i].choice = choice.choice;
    // The code may be null, which a std::string must not be assigned from. The other two are
    // arrays inside the choice.
    if (choice.code) trays[i].program = choice.code;
  }
}

// What a job asks for, each by its name.
class Options {
 public:
  explicit Options(cups_dest_t const& printer) {
    for (int i = 0; i < printer.num_options; i++) Add(printer.options[i].name, printer.options[i].value);
  }
  // The array belongs to this object, which is why copying is forbidden: two owners would free it
  // twice.
  ~Options() { lib::cupsFreeOptions(count_, options_); }
  Options(Options const&) = delete;
  Options& operator=(Options const&) = delete;

  void Add(char const* name, std::string const& value) {
    // An option of the same name is replaced, so later calls override saved settings. The array
    // may move, so a pointer from Get() holds only until the next change.
    count_ = lib::cupsAddOption(name, value.c_str(), count_, &options_);
  }
  void Remove(char const* name) { count_ = lib::cupsRemoveOption(name, count_, &options_); }
  int Count() const { return count_; }
  cups_option_t* Get() const { return options_; }

 private:
  cups_option_t* options_ = nullptr;
  int count_ = 0;
};

// Null asks for the default printer. The server is declared first and so destroyed last, after the
// queue and its details have been freed.
Printer Find(char const* name) {
  Server const server;
  std::unique_ptr<cups_dest_t, Close> const found = FindQueue(server, name);
  std::unique_ptr<cups_dinfo_t, Close> const details(lib::cupsCopyDestInfo(server.Get(), found.get()));
  if (!details) server.Fail(EngineError::NoPrinter, std::string("The printer ") + found->name + " does not answer");

  auto const option = [&](char const* key) {
    char const* const value = lib::cupsGetOption(key, found->num_options, found->options);
    return std::string(value ? value : "");
  };
  auto const supported = [&](char const* key) {
    return Texts(lib::cupsFindDestSupported(server.Get(), found.get(), details.get(), key));
  };
  auto const usual = [&](char const* key) {
    auto const texts = Texts(lib::cupsFindDestDefault(server.Get(), found.get(), details.get(), key));
    return texts.empty() ? std::string() : texts.front();
  };

  Printer printer;
  printer.name = found->name;
  // The saved settings stay part of the name, so that PrintFile finds the same ones again through
  // FindQueue.
  if (found->instance) printer.name += std::string("/") + found->instance;
  printer.model = option("printer-make-and-model");
  printer.address = option("device-uri");
  // Says how the printer was asked for: the default printer looked up by its name gets false.
  printer.isDefault = !name;
  for (std::string const& paper : supported(CUPS_MEDIA)) {
    if (auto known = PaperOf(paper)) printer.papers.push_back(*std::move(known));
  }
  // The order counts: a tray's number is its place in this list plus one, and DescribeTrays pairs
  // by the same order.
  for (std::string const& keyword : supported(CUPS_MEDIA_SOURCE)) {
    char const* const label =
        lib::cupsLocalizeDestValue(server.Get(), found.get(), details.get(), CUPS_MEDIA_SOURCE, keyword.c_str());
    printer.trays.push_back({label ? label : keyword, keyword, {}, {}, {}});
  }
  // Has to precede the search below, where TrayNamed can match a saved InputSlot such as "Upper"
  // only once the choices are filled in.
  if (!printer.trays.empty()) DescribeTrays(server, found->name, printer.trays);

  // What users have saved counts, first in the words of the printer's description. Media may be "A4,Upper".
  std::istringstream words(option("PageSize") + "," + option("InputSlot") + "," + option(CUPS_MEDIA) + "," +
                           usual(CUPS_MEDIA) + "," + usual(CUPS_MEDIA_SOURCE));
  // Each word is tried as a paper and as a tray, and the first hit of either kind stays. With
  // "A4,Upper", A4 sets the paper and Upper the tray, if a tray has that name.
  for (std::string word; std::getline(words, word, ',');) {
    if (printer.paper.name.empty()) printer.paper = PaperOf(word).value_or(Paper());
    if (!printer.tray) printer.tray = printer.TrayNamed(word);
  }
  // The first source that decides wins: a saved Duplex of "None" gives OneSided, and the later two
  // are ignored.
  for (std::string const& sides : {option("Duplex"), option(CUPS_SIDES), usual(CUPS_SIDES)}) {
    if (printer.sides == Duplex::PrinterDefault) printer.sides = SidesOf(sides);
  }
  return printer;
}

}  // namespace

int32_t Printer::TrayNamed(std::string const& wanted) const {
  // Trays without a description have empty labels and choices, so an empty name would match the
  // first of them.
  if (wanted.empty()) return 0;
  // Goes through all trays by one kind of name before the next kind, so a name shown to users wins
  // over another tray's keyword. Among equals the first tray is taken.
  for (auto const part : {&Tray::name, &Tray::label, &Tray::keyword, &Tray::choice}) {
    for (size_t i = 0; i < trays.size(); i++) {
      if (trays[i].*part == wanted) return int32_t(i) + 1;
    }
  }
  return 0;
}

void PrintFile(Printer const& printer, PrintRequest const& request, std::string const& title, std::string const& path) {
  Server const server;
  std::unique_ptr<cups_dest_t, Close> const found = FindQueue(server, printer.name.c_str());
  Options options(*found);  // with those that its user has saved
  options.Add("document-format", "application/postscript");
  // Zero or negative counts become one copy.
  options.Add(CUPS_COPIES, std::to_string(std::max(request.copies, 1)));
  options.Add("multiple-document-handling",
              request.collate ? "separate-documents-collated-copies" : "separate-documents-uncollated-copies");
  options.Add("collate", request.collate ? "true" : "false");
  // What is saved in the words of the printer's description would count before all else.
  if (request.sides != printer.sides) options.Remove("Duplex");
  if (request.sides == Duplex::OneSided) options.Add(CUPS_SIDES, CUPS_SIDES_ONE_SIDED);
  if (request.sides == Duplex::LongEdge) options.Add(CUPS_SIDES, CUPS_SIDES_TWO_SIDED_PORTRAIT);
  if (request.sides == Duplex::ShortEdge) options.Add(CUPS_SIDES, CUPS_SIDES_TWO_SIDED_LANDSCAPE);
  // An open paper falls back to the printer's own, which may be nameless too; then no media is
  // asked for.
  Paper const& paper = request.paper.name.empty() ? printer.paper : request.paper;
  if (paper.name != printer.paper.name) options.Remove("PageSize");
  if (!paper.name.empty()) options.Add(CUPS_MEDIA, paper.name);
  if (request.tray != printer.tray) options.Remove("InputSlot");
  if (request.tray > 0 && size_t(request.tray) <= printer.trays.size() && !paper.name.empty()) {
    // Servers ignore a tray without a paper.
    auto const size = [](double points) { return std::to_string(std::lround(points * kPoint)); };
    // IPP takes either media or media-col in a job, not both.
    options.Remove(CUPS_MEDIA);
    // For A4 from tray-2 this reads {media-size={x-dimension=21000 y-dimension=29700}
    // media-source=tray-2}. Rounding restores the whole numbers that the division by kPoint may
    // have missed by a hair. Trays count from 1, hence the index less one.
    options.Add("media-col", "{media-size={x-dimension=" + size(paper.width) + " y-dimension=" + size(paper.height) +
                                 "} media-source=" + printer.trays[request.tray - 1].keyword + "}");
  }
  // Takes the bare queue name, as the saved settings are already among the options. The result is
  // the job's number, or 0 on failure.
  int const job =
      lib::cupsPrintFile2(server.Get(), found->name, path.c_str(), title.c_str(), options.Count(), options.Get());
  if (!job) server.Fail(EngineError::PrinterRefuses, "The printer " + printer.name + " takes no job");
}

Printer FindPrinter(std::string const& name) { return Find(name.c_str()); }
Printer FindDefaultPrinter() { return Find(nullptr); }
