// Documents from XPS and OpenXPS files.
#pragma once

#include "engine/document/document.h"
#include "engine/xps/pictures.h"

// A new document with one reference: its text live, its pictures as they were. Errors name the part of the package.
Document& ConvertXps(std::unique_ptr<File> file, XpsPictureQuality const& quality);

// What a settings file says of pictures: "QFactor" in "ColorImageDict" and "GrayImageDict". Nothing in it runs.
XpsPictureQuality ReadXpsSettings(std::string_view text);
