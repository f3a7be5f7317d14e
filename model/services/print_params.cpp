#include "services/print_params.h"

#include "optionalcontent/context.h"

void CPrintParams::SetPageRanges(std::vector<PDPageRange> ranges) {
  pageRanges_ = std::move(ranges);
  record.pageRanges = reinterpret_cast<CorePageRangeRecord const*>(pageRanges_.data());
  record.pageRangeCount = uint32_t(pageRanges_.size());
  isFilled_ = false;
}

void CPrintParams::FillPageRanges(PDPageRange const& pages) {
  SetPageRanges({pages});
  isFilled_ = true;
}

std::unique_ptr<COptionalContentContext> CPrintParams::GetOptionalContentContext() const {
  return context_ ? std::make_unique<COptionalContentContext>(*context_) : nullptr;
}

void CPrintParams::SetOptionalContentContext(COptionalContentContext const* context) {
  context_ = context ? std::make_shared<COptionalContentContext>(*context) : nullptr;
}
