#include "page/callbacks.h"

#include <algorithm>
#include <string_view>

#include "engine/api/raruziv_documents.h"

namespace {

// Stages that the engine reports under one of its own names; the caller gets their numbers without it. Others of the
// same name are not for callers.
struct EngineStages {
  std::string_view name;  // or what it begins with
  int32_t first, last;
  int32_t base = 0;  // added for the caller
};
constexpr EngineStages kRenderStages[] = {{"VXKL", 0, int32_t(RenderStage::End)},
                                          {"Flattening", 0, 7, kFlattenStageBase}};
constexpr EngineStages kPrintStages[] = {{"PlumePrint", 1, int32_t(PrintStage::End)},
                                         {"PrintingProgressName", 1, int32_t(PrintStage::End)},
                                         {"Flattening", 0, 7, kFlattenStageBase}};

// `call` gets the name and the stage, unless the report is not for callers.
template <size_t count, class Call>
void Report(EngineStages const (&known)[count], char const* name, int32_t stage, Call const& call) {
  if (!name) return;
  auto const* const end = known + count;
  auto const* const own = std::find_if(known, end, [name = std::string_view(name)](EngineStages const& stages) {
    return name.substr(0, stages.name.size()) == stages.name;
  });
  if (own == end) return call(StringToWString(name), stage);
  if (stage >= own->first && stage <= own->last) call(WString(), stage + own->base);
}

// What is above 1 is a percentage.
float Fraction(float progress) {
  progress = std::max(progress, 0.0F);
  return progress > 1 ? float(progress / 100.0) : progress;
}

void ReportPage(CoreDoc document, int32_t page, float progress, void* proc) {
  static_cast<CPrintProgressProc*>(proc)->Call(page, RARuziv::CountPages(document), progress, {},
                                               int32_t(PrintStage::PageNotification));
}

}  // namespace

Bool16 CancelTrampoline(void* cancelProc) { return static_cast<CCancelProc*>(cancelProc)->Call(); }

Bool16 RenderProgressTrampoline(float progress, char const* stageName, int32_t stage, void* renderProgressProc) {
  Report(kRenderStages, stageName, stage, [&](WString const& name, int32_t number) {
    bool const begins = name.empty() && number == int32_t(RenderStage::Begin);
    static_cast<CRenderProgressProc*>(renderProgressProc)->Call(begins ? 0 : Fraction(progress), name, number);
  });
  return 0;
}

Bool16 PrintCancelTrampoline(void*, void* printCancelProc) {
  return static_cast<CPrintCancelProc*>(printCancelProc)->Call();
}

Bool16 PrintProgressTrampoline(int32_t page, int32_t pageCount, float progress, char const* phase, int32_t stage,
                               void* printProgressProc) {
  Report(kPrintStages, phase, stage, [&](WString const& name, int32_t number) {
    static_cast<CPrintProgressProc*>(printProgressProc)->Call(page, pageCount, Fraction(progress), name, number);
  });
  return 0;
}

void PrintNotifyBeginTrampoline(CoreDoc document, int32_t page, void*, void* printProgressProc) {
  ReportPage(document, page, 0, printProgressProc);
}

void PrintNotifyEndTrampoline(CoreDoc document, int32_t page, void*, void*, void* printProgressProc) {
  ReportPage(document, page, 1, printProgressProc);
}
