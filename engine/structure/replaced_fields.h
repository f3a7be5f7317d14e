// The fields of pages that take the place of others, where both are of one form: a page of a new edition, for example.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "engine/document/document.h"

// What is to be above the fields on `pages`, since it has the same name and was above those on `replaced`. That goes on
// in the target when other pages have fields of it. None where one of these has the name of a field that comes.
std::unordered_map<uint64_t, QorObj> FindFieldsOfReplaced(Document& source, std::vector<QorObj> const& pages,
                                                          Document& target, std::vector<QorObj> const& replaced);
