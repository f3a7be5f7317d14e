// Does with a document what callers do, for measuring:
//   document count FILE                prints the number of pages
//   document save FILE COPY [FLAG …]   compressed, uncompressed, linearized
//   document optimize FILE COPY
//   document append FILE               changes how it opens, and writes that behind the file
//   document insert FILE COPY          puts a copy of the first page before it
//   document cmyk FILE COPY [black]    for the printing press; black text and lines stay black ink
//   document flatten FILE COPY [whole] without transparency; whole pages as pictures
//   document standard FILE COPY KIND   1b 2b 2u 3b 3u of PDF/A, x1a x3 x4 of PDF/X; or says why it cannot comply
//   document print FILE COPY [OPTION …]  as PostScript, on paper as large as each page; options see kPrintOptions
//   document plates FILE PREFIX        the first page as PostScript for each ink, PREFIX-Cyan.ps and so on
//   document split FILE PREFIX         into files of one page, PREFIX-1.pdf and so on
#include <cstdio>
#include <fstream>
#include <list>
#include <map>
#include <string>
#include <vector>

#include "color/ink.h"
#include "document/document.h"
#include "framework/core_errors.h"
#include "framework/library.h"
#include "framework/log.h"
#include "page/page.h"
#include "page/separation_params.h"
#include "services/conversion_params.h"
#include "services/optimizer.h"
#include "services/print_user_params.h"

namespace {

using Arguments = std::vector<std::string>;

void Split(CDocument& document, std::string const& prefix) {
  for (int32_t page = 0; page < document.GetNumPages(); page++) {
    CDocument part;
    part.InsertPages(PagePosition::BeforeFirst, document, page, 1, InsertFlags::None);
    part.Save(SaveFlags::Full | SaveFlags::CloseAfterSave,
              StringToWString(prefix + "-" + std::to_string(page + 1) + ".pdf"));
  }
}

void MakeCmyk(CDocument& document, bool preserveBlack) {
  CColorConvertActions rule;
  rule.SetMustMatchAnyCSAttrs(ColorSpaceAttrs::Rgb | ColorSpaceAttrs::Lab);
  rule.Action = ConvertAction::Convert;
  rule.ConvertProfile = ColorProfile::zqv9;
  rule.ConvertIntent = RenderIntent::RelativeColorimetric;
  rule.UseBlackPointCompensation = true;
  rule.PreserveBlack = preserveBlack;
  document.ColorConvertPages(CColorConvertParams({rule}));
}

struct PlateFile : BaseOutputNozzle {
  explicit PlateFile(std::string const& path) : file(path, std::ios::binary) {}
  void write(std::vector<uint8_t>& bytes) override {
    file.write(reinterpret_cast<char const*>(bytes.data()), std::streamsize(bytes.size()));
  }
  std::ofstream file;
};

void MakePlates(CDocument& document, std::string const& prefix) {
  CPage const page = document.GetPage(0);
  std::vector<CInk> const inks = page.ListInks();
  std::vector<CSeparationPlate> plates(inks.begin(), inks.end());
  std::list<PlateFile> files;
  for (CSeparationPlate& plate : plates) {
    plate.AssignNozzleInternal(&files.emplace_back(prefix + "-" + WStringToString(plate.ColorantName) + ".ps"));
  }
  page.MakeSeparations(CSeparationParams(plates));
}

void FollowStandard(CDocument& document, std::string const& copy, std::string const& kind) {
  static std::map<std::string, PdfAType> const kArchives = {{"1b", PdfAType::A1b},
                                                            {"2b", PdfAType::A2b},
                                                            {"2u", PdfAType::A2u},
                                                            {"3b", PdfAType::A3b},
                                                            {"3u", PdfAType::A3u}};
  static std::map<std::string, PdfXType> const kPresses = {
      {"x1a", PdfXType::X1a}, {"x3", PdfXType::X3}, {"x4", PdfXType::X4}};
  bool const isForArchives = kArchives.count(kind);
  ApplyLogParams({});  // which says why it cannot comply
  std::unique_ptr<CDocument> const clone = isForArchives ? document.CloneAsPDFADocumentInternal(kArchives.at(kind), {})
                                                         : document.CloneAsPDFXDocumentInternal(kPresses.at(kind), {});
  if (!clone) return;
  clone->Save(clone->RetrieveCloneAsPDFADocumentSaveFlags() | clone->RetrieveCloneAsPDFXDocumentSaveFlags(),
              StringToWString(copy));
}

SaveFlags FlagsOf(Arguments const& names) {
  static std::map<std::string, SaveFlags> const kFlags = {{"compressed", SaveFlags::Compressed},
                                                          {"uncompressed", SaveFlags::Uncompressed},
                                                          {"linearized", SaveFlags::Linearized}};
  SaveFlags flags = SaveFlags::Full;
  for (std::string const& name : names) flags |= kFlags.at(name);
  return flags;
}

struct Command {
  size_t arguments;  // at least, after the file
  void (*run)(CDocument& document, Arguments const& arguments);
};
std::map<std::string, void (*)(CPrintUserParams&)> const kPrintOptions = {
    {"2", [](CPrintUserParams& params) { params.record.psLevel = 2; }},
    {"3", [](CPrintUserParams& params) { params.record.psLevel = 3; }},
    // without binary data
    {"text", [](CPrintUserParams& params) { params.PrintParams.record.binaryOk = 0; }},
    // showing what inks do that are printed over others
    {"overprint", [](CPrintUserParams& params) { params.PrintParams.record.doOpp = 1; }},
    // TrueType fonts as they are
    {"T42", [](CPrintUserParams& params) { params.PrintParams.record.ttAsT42 = 1; }},
    {"CID", [](CPrintUserParams& params) { params.PrintParams.record.ttAsCidT2 = 1; }},
    // what occurs several times stays in the printer
    {"forms", [](CPrintUserParams& params) { params.PrintParams.record.useExecForm = 1; }},
    // each page with its fonts
    {"alone", [](CPrintUserParams& params) { params.PrintParams.record.optimizeForSpeed = 0; }},
};

std::map<std::string, Command> const kCommands = {
    {"count", {0, [](CDocument& document, Arguments const&) { std::printf("%d\n", document.GetNumPages()); }}},
    {"save",
     {1,
      [](CDocument& document, Arguments const& arguments) {
        document.Save(FlagsOf({arguments.begin() + 1, arguments.end()}), StringToWString(arguments[0]));
      }}},
    {"cmyk",
     {1,
      [](CDocument& document, Arguments const& arguments) {
        MakeCmyk(document, arguments.size() > 1);
        document.Save(SaveFlags::Full | SaveFlags::Compressed, StringToWString(arguments[0]));
      }}},
    {"flatten",
     {1,
      [](CDocument& document, Arguments const& arguments) {
        CFlattenTransparencyParams params;
        if (arguments.size() > 1) params.SetQuality(0);
        std::printf("%d\n", document.FlattenTransparency(params));
        document.Save(SaveFlags::Full | SaveFlags::Compressed, StringToWString(arguments[0]));
      }}},
    {"optimize",
     {1, [](CDocument& document,
            Arguments const& arguments) { CPDFOptimizer().Optimize(document, StringToWString(arguments[0])); }}},
    {"append",
     {0,
      [](CDocument& document, Arguments const&) {
        document.SetPageMode(PageMode::UseOutlines);
        document.Save(SaveFlags::None);
      }}},
    {"insert",
     {1,
      [](CDocument& document, Arguments const& arguments) {
        document.InsertPages(PagePosition::BeforeFirst, document, 0, 1, InsertFlags::None);
        document.Save(SaveFlags::Full, StringToWString(arguments[0]));
      }}},
    {"standard",
     {2,
      [](CDocument& document, Arguments const& arguments) { FollowStandard(document, arguments[0], arguments[1]); }}},
    {"print",
     {1,
      [](CDocument& document, Arguments const& arguments) {
        CPrintUserParams params;
        params.PrintParams.record.setPageSize = 1;
        for (size_t i = 1; i < arguments.size(); i++) {
          auto const option = kPrintOptions.find(arguments[i]);
          if (option != kPrintOptions.end()) option->second(params);
        }
        document.ExportAsPostScript(params, StringToWString(arguments[0]));
      }}},
    {"plates", {1, [](CDocument& document, Arguments const& arguments) { MakePlates(document, arguments[0]); }}},
    {"split", {1, [](CDocument& document, Arguments const& arguments) { Split(document, arguments[0]); }}},
};

}  // namespace

int main(int count, char** texts) {
  Arguments const arguments(texts + 1, texts + count);
  auto const command = arguments.size() < 2 ? kCommands.end() : kCommands.find(arguments[0]);
  if (command == kCommands.end() || arguments.size() - 2 < command->second.arguments) {
    std::fprintf(
        stderr,
        "document count|save|optimize|append|insert|cmyk|flatten|standard|print|plates|split FILE [COPY [FLAG …]]\n");
    return 2;
  }
  try {
    CLibrary library;
    library.SetAllowOpeningXFA(true);
    CoreErrorHandlerScope const errors;
    CDocument document(StringToWString(arguments[1]));
    command->second.run(document, {arguments.begin() + 2, arguments.end()});
    return 0;
  } catch (std::exception const& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
