/*
 * Turns separation parameters into the records that the engine reads, and runs the job.
 * MakeSeparations checks a plate, opens its stream and fills its record before it goes on to the
 * next, then describes the whole job and hands it over in one call. The job refers to local
 * plates, streams and context, so these must live until that call returns.
 */
#include "page/separation_params.h"

#include <cmath>
#include <stdexcept>

#include "color/ink.h"
#include "engine/api/raruziv_drawing.h"
#include "framework/core_text.h"
#include "framework/exceptions.h"
#include "optionalcontent/context.h"
#include "page/page.h"

CSeparationPlate::CSeparationPlate(CInk const& ink)
    : ColorantName(ink.ColorantName), Alias(ink.Alias), InkType(ink.InkType), PreviewOption(ink.PreviewOption) {
  // Unusable values leave the plate's own defaults in place. The limits match those in
  // MakeSeparations: an ink with frequency 0 and angle 0 passes on the angle but not the
  // frequency.
  if (ink.Frequency > 0) Frequency = ink.Frequency;
  if (ink.Angle >= 0) Angle = ink.Angle;
  if (ink.Density > 0) Density = ink.Density;
}

std::unique_ptr<COptionalContentContext> CSeparationParams::GetOCContext() const {
  return context_ ? std::make_unique<COptionalContentContext>(*context_) : nullptr;
}
void CSeparationParams::SetOCContext(COptionalContentContext const* context) {
  // Stores a separate object, so the caller's need not outlive this call; null clears the context.
  context_ = context ? std::make_shared<COptionalContentContext>(*context) : nullptr;
}

namespace {

// The last argument completes the sentence after "less than", so it starts with a space and brings
// its own limit and full stop.
void Check(bool isGood, char const* what, CSeparationPlate const& plate, char const* fault) {
  if (!isGood) {
    throw Refusal(std::string("The ") + what + " for ink " + WStringToString(plate.ColorantName) +
                  " cannot be less than" + fault);
  }
}

}  // namespace

void CPage::MakeSeparations(CSeparationParams const& params) const {
  std::vector<CorePlateRecord> plates;
  // The holders close the streams on leaving, also when a later plate is refused.
  std::vector<CoreHolder<BrioSupport::CloseStream>> streams;
  for (CSeparationPlate const& plate : params.Plates) {
    Check(plate.Frequency > 0, "frequency", plate, " or equal to 0.");
    Check(plate.Angle >= 0, "angle", plate, " 0.");
    Check(plate.Density > 0, "density", plate, " or equal to 0.");
    Require(plate.nozzle, "A plate needs a stream that it is written to.");
    CorePlateRecord record;
    record.name = MakeAtom(plate.ColorantName);
    record.preview = plate.PreviewOption;
    record.frequency = float(plate.Frequency);
    record.angle = float(plate.Angle);
    record.density = float(plate.Density);
    record.type = plate.InkType;
    record.index = int32_t(plates.size());
    record.alias = MakeAtom(plate.Alias);
    streams.emplace_back(OpenNozzle(*plate.nozzle));
    record.stream = streams.back().Get();
    plates.push_back(record);
  }
  // Addresses are taken only once all plates are in, since push_back may move the records.
  std::vector<CorePlateRecord*> addresses;
  for (CorePlateRecord& plate : plates) addresses.push_back(&plate);

  CoreSeparationJobRecord job;
  std::string const profile = WStringToString(params.DestinationProfileString);
  // The strict comparison keeps a byte free after the name, as copy writes no terminator.
  Require(profile.size() < sizeof job.profileName, "The name of the destination profile is too long");
  profile.copy(job.profileName, profile.size());
  job.psLevel = params.PostScriptLevel;
  job.binaryOk = params.BinaryChannelAvailable;
  job.emitAnnotations = params.EmitAnnotations;
  job.emitHalftones = params.EmitHalftones;
  job.emitTransfer = params.EmitTransferFunctions;
  job.emitSeparableImagesOnly = params.EmitSeparableImagesOnly;
  job.suppressCjkSubstitution = params.SuppressCJKSubstitution;
  job.fonts = params.EmitFontOption;
  job.ttAsT42 = params.ConvertTrueTypeToType42;
  job.printerHasCjkFonts = params.PrinterHasFarEastFonts;
  job.transparencyLevel = params.TransparencyLevel;
  job.useCmykWorkingSpace = params.UseCMYKWorkingColorSpace;
  job.convertToProcess = params.ConvertToProcessUsingOPP;
  job.plateCount = int32_t(plates.size());
  job.plates = addresses.data();
  // Kept in a variable because the job gets only the core context of this copy.
  auto const context = params.GetOCContext();
  if (context) job.context = context->GetCoreOCContext();
  job.applyPrintStates = params.ApplyOCGPrintOverrides;
  job.invert = params.InvertPlates;
  job.mirrorPrint = params.MirrorPrint;
  job.pageMarks = params.PageMarksToEmit;
  job.westernMarksStyle = params.UseWesternStylePageMarks;
  RARuziv::MakeSeparations(GetCorePage(), &job);
}
