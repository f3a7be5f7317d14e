// What callers say for printing, and what printers have. Printers run with the server of tests/print-server.
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "document/document.h"
#include "framework/library.h"
#include "optionalcontent/context.h"
#include "page/page.h"
#include "services/print_user_params.h"
#include "tests/model/caller.h"

namespace {

class Printing : public testing::Test {
 protected:
  Printing() {
    for (int i = 0; i < 3; i++) document_.CreatePage(PagePosition::BeforeFirst, {0, 0, 595, 842});
  }

  CLibrary const library_;
  CDocument document_;
  CPrintUserParams params_;
};
using Printers = Printing;

TEST_F(Printing, OptionsReachTheRecordOfTheEngine) {
  Object const params = CSharp_new_PrintUserParams();
  Object options = CSharp_PrintUserParams_PrintParams_get(params);
  CSharp_PrintParams_Negative_set(options, 5);
  CSharp_PrintParams_IncCIDFonts_set(options, -1);
  CSharp_PrintParams_Duplex_set(options, 2);
  Object const box = CSharp_new_Rect__SWIG_1(100, 200, 0, 0.5);
  CSharp_PrintParams_BoundingBox_set(options, box);
  Returned<CSharp_delete_PageRangeVector> ranges(CSharp_new_PageRangeVector());
  Object const range = CSharp_new_PageRange__SWIG_2(1, 2, int(PageSpec::OddPages), 3);
  for (int i = 0; i < 2; i++) CSharp_PageRangeVector_Add(ranges, range);
  CSharp_PrintParams_PageRanges_set(options, ranges);
  CSharp_PageRangeVector_Clear(ranges);
  options.Delete();  // not the caller's

  CorePrintJobRecord const& job = static_cast<CPrintUserParams*>(static_cast<void*>(params))->record;
  CorePrintRecord const& record = *job.options;
  EXPECT_EQ(1, record.negative);
  EXPECT_EQ(-1, record.incCidFonts);
  EXPECT_EQ(Duplex::LongEdge, record.duplex);
  EXPECT_EQ(CRect(record.boundingBox).ToString(), CRect(0, 0.5, 100, 200).ToString());
  ASSERT_EQ(2u, record.pageRangeCount);
  EXPECT_EQ(2, record.pageRanges[1].last);
  EXPECT_EQ(PageSpec::OddPages, record.pageRanges[1].pages);
  EXPECT_EQ(3, record.pageRanges[1].paperSource);
  EXPECT_EQ("", TakeFailure());
}

TEST_F(Printing, WithoutAServerSaysSoAtOnce) {
  std::string const server = getenv("CUPS_SERVER") ? getenv("CUPS_SERVER") : "";
  setenv("CUPS_SERVER", "/nowhere/cups.sock", 1);
  std::thread([&] {  // the server's name is known by thread
    params_.DeviceName = u"tray";
    EXPECT_EQ(0u, ErrorOf([&] { params_.EnumeratePaperSources(); }).find("There is no print server at /nowhere"));
  })
      .join();
  server.empty() ? unsetenv("CUPS_SERVER") : setenv("CUPS_SERVER", server.c_str(), 1);
  params_.DeviceName.clear();
  EXPECT_EQ("Printer name has not been specified.", ErrorOf([&] { params_.EnumeratePaperSources(); }));
}

TEST_F(Printers, TheDefaultOneIsAskedForAllPagesOnItsPaper) {
  ASSERT_TRUE(params_.PosePrintDialog(document_));
  EXPECT_EQ(u"tray", params_.DeviceName);
  EXPECT_EQ(u"Test Printer", params_.DriverName);
  EXPECT_EQ(595, params_.record.paperWidth);
  EXPECT_EQ(842, params_.record.paperHeight);
  EXPECT_EQ(2, params_.record.endPage);
  ASSERT_EQ(1u, params_.PrintParams.GetPageRanges().size());
  EXPECT_EQ(2, params_.PrintParams.GetPageRanges()[0].EndPage);
  EXPECT_EQ(Duplex::OneSided, params_.PrintParams.record.duplex);
}

TEST_F(Printers, HavePaperAndTraysThatCallersChoose) {
  params_.DeviceName = u"tray";
  EXPECT_EQ((std::vector<WString>{u"top", u"bottom", u"manual"}), params_.EnumeratePaperSources());
  EXPECT_EQ(2, params_.PaperSourceIdByName(u"bottom"));
  EXPECT_EQ("Unknown tray name has been specified", ErrorOf([&] { params_.PaperSourceIdByName(u"Bottom"); }));

  auto const paper = [&] {
    params_.UpdateDevModeFromPrintUserParamsInternal();
    params_.UpdatePrintUserParamsFromDevModeInternal();
    return std::pair(params_.record.paperWidth, params_.record.paperHeight);
  };
  auto const size = [](uint16_t width, uint16_t height) { return std::pair(width, height); };
  EXPECT_EQ(size(595, 842), paper());
  params_.ChoosePaperSourceBySize(792, 612);  // a wide page
  EXPECT_EQ(size(612, 792), paper());
  params_.ChoosePaperSourceBySize(595, 842);
  EXPECT_EQ(size(595, 842), paper());
  params_.record.paperWidth = 600;  // what is set later counts
  EXPECT_EQ(size(842, 1191), paper());
  EXPECT_EQ("an appropriate paper size could not be found",
            ErrorOf([&] { params_.ChoosePaperSourceBySize(842, 1300); }));
  EXPECT_EQ(size(842, 1191), paper());

  params_.SetPaperSource(4);
  params_.record.copies = 7;
  EXPECT_EQ("The printer has no paper source of this number",
            ErrorOf([&] { params_.UpdateDevModeFromPrintUserParamsInternal(); }));
  params_.UpdatePrintUserParamsFromDevModeInternal();
  EXPECT_EQ(1, params_.record.copies);  // nothing of a failed update remains
}

TEST_F(Printers, AreFoundByTheirWholeName) {
  for (WString const name : {u"tra", u"tray2", u"tray -o raw"}) {
    params_.DeviceName = name;
    EXPECT_EQ(0u, ErrorOf([&] {
                    params_.EnumeratePaperSources();
                  }).find("There is no printer named " + WStringToString(name)));
  }
}

}  // namespace
