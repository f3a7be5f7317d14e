// Small PDF files for tests.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/base/file.h"
#include "engine/base/switches.h"
#include "engine/objects/store.h"

// An object with data, for MakePdf. The entries are those besides its length.
std::string Stream(std::string const& content, std::string const& entries = "");

// A file whose objects are 1, 2, … as given, and whose catalog is object 1. An empty text leaves its number free.
std::string MakePdf(std::vector<std::string> const& objects, std::string const& trailer = "/Root 1 0 R");

// A file in memory with these bytes.
std::unique_ptr<File> FileOf(std::string const& bytes);
std::string BytesOf(File const& file);

std::unique_ptr<ObjectStore> OpenPdf(std::string const& bytes, Damage damage = Damage::Repair);

// The object as PDF text, with the numbers of its own store.
std::string TextOf(QorObj object);

// All objects that can be reached, as text. Numbers count in the order in which the objects are met, so that equal
// documents have equal texts, whatever their numbers in the file.
std::string GraphOf(ObjectStore& store);

// Lets the signature "/ByteRange[0 1111 2222 9]/Contents<00>" leave out its own place in the file.
std::string WithSignedBytes(std::string pdf);
