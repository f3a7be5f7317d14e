// The color profiles that come with the engine, and what the device color spaces mean on the calling thread.
#pragma once

#include <vector>

#include "engine/api/types.h"
#include "engine/color/icc.h"

// `code` is a ProfileCode. Throws BadArgument for 0 and unknown codes.
Profile BuiltInProfile(uint32_t code);

std::vector<Profile> DeliveredProfiles();  // those that come with the engine

// One of them, by its description; null when none has it.
Profile FindProfile(std::string_view description);

Profile WorkingProfile(WorkingSpace space);
void SetWorkingProfile(WorkingSpace space, Profile profile);  // throws BadArgument for one of another color family
bool IsWorkingProfileSet(WorkingSpace space);
void ForgetWorkingProfile(WorkingSpace space);  // the one from the start is back

// Whether these are the inks of pages that do not say which ones they mean: their black is that of screens there, not
// the gray that it would be on paper. It stays so in archives, which have to say it.
bool HasBlackOfScreens(Profile const& profile);

uint32_t WorkingSpaceChanges();  // how often the thread has set one

// The format of a family, by its own code or by the ICC signature. Throws BadArgument for any other family.
ColorFormat FormatOf(uint32_t signature);

// Profiles as callers hold them.
CoreProfile HandOut(Profile profile);
Profile const& ProfileOf(CoreProfile handle);  // throws BadArgument for null
void Release(CoreProfile handle);              // ignores null
