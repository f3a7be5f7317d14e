/*
 * Converts the colors of a page or of a whole document by a list of rules. ColorConvertPages hands
 * each distinct page to ColorConvertContent, which translates the parameters into one engine
 * record and has the engine convert the page. The record merely points to rules and profiles;
 * CoreRules and the local profile holders own them and must live until that call returns. Failures
 * are thrown, not returned.
 */
#include <set>

#include "color/color_profiles.h"
#include "document/document.h"
#include "framework/core_errors.h"
#include "page/page.h"
#include "services/conversion_params.h"

namespace {

CoreProfileHolder Open(ColorProfile profile) {
  CoreProfileHolder opened;
  Require(RaisePassing(BrioColorHFT::ProfileFromCode(opened.Receive(), ProfileCode(profile))) == EngineError::None,
          "Unable to create the device profile from device profile code\n");
  return opened;
}

// Rules as the engine takes them. They hold the profiles for it.
class CoreRules {
 public:
  // Appends one record and one profile holder for each rule. A profile that cannot be had throws
  // before the record is added.
  void Add(CColorConvertActions const& rule) {
    CoreColorRuleRecord record;
    record.allAttributes = rule.GetMustMatchAllAttrs();
    record.anyAttributes = rule.GetMustMatchAnyAttrs();
    record.allSpaceAttributes = rule.GetMustMatchAllCSAttrs();
    record.anySpaceAttributes = rule.GetMustMatchAnyCSAttrs();
    record.intentToMatch = rule.IntentToMatch;
    record.minFontSize = rule.MinFontSizeMatch;
    record.maxFontSize = rule.MaxFontSizeMatch;
    record.action = rule.Action;
    record.intent = rule.ConvertIntent;
    record.embedProfile = rule.EmbedColorProfile;
    record.preserveBlack = rule.PreserveBlack;
    record.grayToCmyk = rule.PromoteGrayToCMYK;
    record.blackPointCompensation = rule.UseBlackPointCompensation;
    record.colorant = Core::MakeAtom(rule.ColorantName.c_str());
    record.alias = Core::MakeAtom(rule.InkAlias.c_str());
    record.isProcess = rule.IsProcessColor;
    record.keepCmykPrimaries = rule.PreserveCMYKPrimaries;
    if (rule.ConvertProfile != ColorProfile()) {
      // A profile code wins over a path: the path is not looked at when both are set.
      profiles_.push_back(Open(rule.ConvertProfile));
    } else if (!rule.ConvertProfilePath.empty()) {
      profiles_.push_back(LoadColorProfileFromFile(rule.ConvertProfilePath));
      Require(bool(profiles_.back()), "The profile could not be loaded from the specified path.\n");
    } else {
      // Ink rules, and color rules with an action other than Convert, may go without a profile.
      Require(rule.Action != ConvertAction::Convert || rule.IsInkAction, "A rule that converts colors needs a profile");
      // The empty holder keeps the two lists in step. Without it, back() below would be the
      // previous rule's profile, or nothing at all for the first rule.
      profiles_.emplace_back();
    }
    record.profile = profiles_.back().Get();
    records_.push_back(record);
  }

  uint32_t Count() const { return uint32_t(records_.size()); }
  // The pointer holds until the next Add, which may move the records.
  CoreColorRuleRecord const* Records() const { return records_.empty() ? nullptr : records_.data(); }

 private:
  std::vector<CoreColorRuleRecord> records_;
  std::vector<CoreProfileHolder> profiles_;
};

}  // namespace

bool CPage::ColorConvertContent(CColorConvertParams const& params) {
  Require(!params.ColorConvActions.empty(), "No color conversion action or ink action was specified.\n");
  CoreColorConvertRecord record;
  record.cmykIntent = params.IntentCMYK;
  record.rgbIntent = params.IntentRGB;
  record.grayIntent = params.IntentGray;

  // Declared outside the conditions because the record keeps their handles until the page is
  // converted. A default that is not set leaves its holder empty.
  CoreProfileHolder cmyk, gray, rgb;
  if (params.DefaultCMYK != ColorProfile()) cmyk = Open(params.DefaultCMYK);
  if (params.DefaultGray != ColorProfile()) gray = Open(params.DefaultGray);
  if (params.DefaultRGB != ColorProfile()) rgb = Open(params.DefaultRGB);
  record.cmykProfile = cmyk.Get();
  record.grayProfile = gray.Get();
  record.rgbProfile = rgb.Get();

  CoreRules colors, inks;
  // Splits the rules but keeps their order, since the first match decides: color A, ink X, color B
  // become the lists A, B and X.
  for (CColorConvertActions const& rule : params.ColorConvActions) (rule.IsInkAction ? inks : colors).Add(rule);
  // Counts and pointers are taken only now that both lists are complete.
  record.colorRuleCount = colors.Count();
  record.colorRules = colors.Records();
  record.inkRuleCount = inks.Count();
  record.inkRules = inks.Records();

  CorePage const page = GetCorePage();
  int32_t const number = RARuziv::GetPageIndex(page);
  uint64_t scratch = 0;
  EngineError const error = CatchCoreError([&] {
    BrioColorHFT::ConvertPage(RARuziv::GetPageDocument(page), &record, number, nullptr, nullptr, nullptr, nullptr,
                              &scratch);
  });
  if (error != EngineError::None) {
    std::string const place = "An error was encountered while processing page " + std::to_string(number) +
                              " The parameter block is ill-formed\n";
    QuilleryError const cause = LastCoreError({});
    // Keeps the engine's error code and adds the page number and the engine's own reason to the
    // text.
    throw Coded<std::runtime_error>({error, {}, place + "Quillery Error: " + cause.Reason}, place + cause.what());
  }
  return true;
}

bool CDocument::ColorConvertPages(CColorConvertParams const& params) {
  std::set<uint64_t> converted;
  for (int32_t i = 0; i < GetNumPages(); i++) {
    CPage page = GetPage(i);
    // The second part of the result is false for a page already seen. Pages A, B, A convert A and
    // B once each; a second pass would apply the rules to colors already converted.
    bool const isNew = converted.insert(page.GetCorePage().value).second;  // some documents show a page twice
    // An exception ends the loop here, and the pages before it stay converted.
    if (isNew) page.ColorConvertContent(params);
  }
  // False means that the document has no pages.
  return !converted.empty();
}
