#include "document/document.h"
#include "engine/api/extensions.h"
#include "engine/api/quillery.h"
#include "framework/core_tables.h"
#include "framework/core_text.h"
#include "services/conversion_params.h"

int32_t CDocument::FlattenTransparency() { return FlattenTransparency(CFlattenTransparencyParams()); }

int32_t CDocument::FlattenTransparency(CFlattenTransparencyParams const& params, int32_t firstPage, int32_t lastPage) {
  CoreFlattenRecord flatten;
  flatten.useTextOutlines = params.UseTextOutlines;
  flatten.convertStrokesToOutlines = params.ConvertStrokesToOutlines;
  flatten.clipComplexRegions = params.ClipComplexRegions;
  flatten.internalDpi = float(params.GetInternalDPI());
  flatten.externalDpi = float(params.GetExternalDPI());
  flatten.preserveOverprint = params.PreserveOverprint;
  flatten.maxPageFlatteningTime = params.MaxPageFlatteningTime;

  CoreFlattenPagesRecord record;
  record.flatten = &flatten;
  record.quality = float(params.GetQuality());
  CoreText const profile = params.ProfileDescription.empty() ? CoreText(nullptr) : CoreText(params.ProfileDescription);
  record.profileDescription = profile.Get();
  record.colorCompression = params.GetColorCompressionScheme();
  record.grayCompression = params.GetGrayCompressionScheme();
  record.monoCompression = params.GetMonoCompressionScheme();
  record.colorQuality = params.GetColorImageQuality();
  record.grayQuality = params.GetGrayImageQuality();

  if (lastPage == PagePosition::Last) lastPage = GetNumPages() - 1;
  if (!VEZudozizur::Start() || !BrioSupport::IsTableReady(CoreTable(Table::VEZudozizur))) {
    throw std::runtime_error("Error initializing PDF flattener.");
  }
  ScopeGuard const end([] { VEZudozizur::End(); });
  int32_t result = 0;
  VEZudozizur::FlattenPages(GetCoreDocument(), firstPage, lastPage, &result, &record);
  return result;
}
