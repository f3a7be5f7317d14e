// The filter that a new stream shall be stored with:
//   ZURIdidWrite::CreateImageDouble(…, &NewFilter("FlateDecode").Record(), …);
#pragma once

#include "engine/api/content_records.h"
#include "engine/api/core.h"
#include "engine/api/qor.h"

class NewFilter {
 public:
  // The parameters, if there are any, are made in the store.
  explicit NewFilter(char const* name, QorDoc store = {}) : store_(store) {
    record_.count = 1;
    record_.filter = Core::MakeAtom(name);
  }

  void Set(char const* key, QorObj value) {
    if (Qor::TypeOf(parameters_) == ObjectType::Null) parameters_ = Qor::NewDictionary(store_, false, 4);
    Qor::PutByKey(parameters_, key, value);
    record_.decodeParameters = record_.encodeParameters = parameters_;
  }
  void Set(char const* key, int32_t value) { Set(key, Qor::NewInteger(store_, false, value)); }

  CoreFilterListRecord const& Record() const { return record_; }

 private:
  QorDoc const store_;
  QorObj parameters_;
  CoreFilterListRecord record_;
};
