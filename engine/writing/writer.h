// Writes the objects of a store to a file: a complete new one, or what has changed behind the old bytes.
//
//   WriteSettings settings;
//   settings.encryption = store.FileEncryption();
//   SavedFile saved = WriteWhole(store, *file, settings);
//
// The store stays as it is, until it is told to go on with the new file (ObjectStore::MoveTo, ContinueAfterAppend).
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "engine/base/file.h"
#include "engine/crypto/encryption.h"
#include "engine/objects/edits.h"
#include "engine/objects/store.h"

struct WriteSettings {
  // The version in the header; raised to what the features below need.
  int major = 1, minor = 7;
  bool objectStreams = false;    // which need a reference stream
  bool referenceStream = false;  // instead of a cross-reference table
  bool isLinearized = false;
  int packing = 6;  // of object streams: Deflate's level

  // Entries written in place of others, by entry; kNoEntry for itself. Linearized files have no such; null: none.
  std::vector<EntryId> const* standIns = nullptr;

  // The encryption: that of the store, to keep the file's own, another one, or null for none.
  std::shared_ptr<Encryption const> encryption;

  // Lets streams go on saying how they were encrypted, in a file that is a step on the way to another.
  bool keepsCryptFilters = false;

  Edits* edits = nullptr;  // what the new file is to have beyond the store

  // Called again and again with the share that is done, which grows from 0 to 1. Throws to cancel.
  std::function<void(double share)> progress;
};

// Writes the objects that can be reached from the trailer, and nothing else, into an empty file.
SavedFile WriteWhole(ObjectStore& store, File& target, WriteSettings const& settings);

// Writes what has changed since the store's file was read or saved. `target` holds the bytes of that file, and goes on
// behind its end. Of the settings only the edits and the progress count: all else stays as it is in the file.
SavedFile WriteChanges(ObjectStore& store, File& target, WriteSettings const& settings);
