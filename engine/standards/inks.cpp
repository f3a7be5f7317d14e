#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_set>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/color/color_space.h"
#include "engine/color/profiles.h"
#include "engine/color/sampled_function.h"
#include "engine/document/containers.h"
#include "engine/objects/arrays.h"
#include "engine/standards/conforming.h"

namespace {

bool IsSpot(Atom ink) { return !IsOneOf(ink, {"Cyan", "Magenta", "Yellow", "Black", "None", "All"}); }

bool IsSeparation(QorObj container) {
  return GetName(GetItem(container, 0)) == Names::Separation && CountItems(container) == 4;
}

bool IsMixture(QorObj container) {
  return GetName(GetItem(container, 0)) == Names::DeviceN && CountItems(container) >= 4;
}

class Inks {
 public:
  Inks(Document& document, Standard standard) : document_(document), standard_(standard) {}

  void Conform() {
    std::vector<QorObj> mixtures;
    ForEachSaved(document_, [&](QorObj container) {
      if (IsSeparation(container)) Take(container);
      if (IsMixture(container)) mixtures.push_back(container);
    });
    for (QorObj const mixture : mixtures) Complete(mixture);
  }

  void CompleteNew() {
    std::vector<QorObj> mixtures, separations;
    std::unordered_set<uint64_t> areNew;
    for (QorObj const changed : document_.Store().ChangedObjects()) {
      ForEachContainer(changed, [&](QorObj container) {
        if (IsMixture(container)) mixtures.push_back(container);
        if (IsSeparation(container) && areNew.insert(container.value).second) separations.push_back(container);
      });
    }
    if (mixtures.empty() && separations.empty()) return;
    ForEachSaved(document_, [&](QorObj container) {
      bool const isOld = IsSeparation(container) && !areNew.count(container.value);
      if (isOld) separations_.emplace(GetName(GetItem(container, 1)), container);
    });
    for (QorObj const separation : separations) Take(separation);
    for (QorObj const mixture : mixtures) Complete(mixture);
  }

 private:
  void Take(QorObj separation) {
    auto const [known, isFirst] = separations_.emplace(GetName(GetItem(separation, 1)), separation);
    if (!isFirst && !standard_.IsOld()) Unify(known->second, separation);
  }

  // An ink looks the same everywhere. What files say of it often differs a little, since it comes from several
  // programs.
  static void Unify(QorObj known, QorObj other) {
    // Registration marks are in every ink, whatever that looks like on a screen.
    bool const isInk = !IsOneOf(GetName(GetItem(known, 1)), {"All", "None"});
    if (isInk && !LookAlike(known, other))
      throw CannotComply{"Two of its inks have the same name and different colors"};
    for (int32_t const item : {2, 3}) PutItem(other, item, GetItem(known, item));
  }

  static bool LookAlike(QorObj a, QorObj b) {
    bool areAlike = true;
    bool const areGood = Attempt([&] {
      ColorOutput const output{WorkingProfile(WorkingSpace::Rgb)};
      Conversion const fromA = ColorSpace::From(a)->To(output), fromB = ColorSpace::From(b)->To(output);
      constexpr double kSame = 0.15;  // black ink is no darker than that on some papers
      for (double const tint : {0.0, 0.25, 0.5, 0.75, 1.0}) {
        double colorA[3], colorB[3];
        fromA->Convert(&tint, colorA, 1);
        fromB->Convert(&tint, colorB, 1);
        for (int i = 0; i < 3; i++) areAlike = areAlike && std::abs(colorA[i] - colorB[i]) < kSame;
      }
    });
    return areGood && areAlike;
  }

  // Says of each spot color what it looks like alone.
  void Complete(QorObj mixture) {
    QorDoc const store = document_.Store().Handle();
    QorObj const names = GetItem(mixture, 1);
    if (CountItems(mixture) == 4) InsertItem(mixture, 4, NewDictionary(store));
    if (!IsDictionary(GetItem(mixture, 4))) PutItem(mixture, 4, NewDictionary(store));
    QorObj const attributes = GetItem(mixture, 4);
    for (Atom const key : {Names::Process, Names::Subtype}) {  // which old readers do not know
      if (standard_.IsOld()) RemoveEntry(attributes, key);
    }
    QorObj const process = GetEntry(GetEntry(attributes, Names::Process), Names::Components);
    for (int32_t i = 0; i < CountItems(names); i++) {
      Atom const ink = GetName(GetItem(names, i));
      bool isProcess = !IsSpot(ink);
      for (int32_t j = 0; j < CountItems(process); j++) isProcess = isProcess || GetName(GetItem(process, j)) == ink;
      if (isProcess || HasEntry(GetEntry(attributes, Names::Colorants), ink)) continue;
      auto found = separations_.find(ink);
      if (found == separations_.end()) {
        QorObj alone;
        if (!Attempt([&] { alone = SeparationOf(mixture, i); })) {
          throw CannotComply{"It has inks that nobody knows how to print"};
        }
        found = separations_.emplace(ink, alone).first;
      }
      PutEntry(NeedDictionary(store, attributes, Names::Colorants), ink, found->second);
    }
  }

  // The colors of one of the inks, without the others.
  QorObj SeparationOf(QorObj mixture, int32_t index) {
    QorObj const alternate = GetItem(mixture, 2);
    std::shared_ptr<Function const> const tint = Function::From(GetItem(mixture, 3));
    std::vector<Limits> const limits = ColorSpace::From(alternate)->ComponentLimits();
    if (static_cast<size_t>(tint->Outputs()) != limits.size() || index >= tint->Inputs()) Fail(EngineError::Damaged);
    QorDoc const store = document_.Store().Handle();
    auto const evaluate = [&](double const* ink, double* colors, size_t count) {
      std::vector<double> inks(static_cast<size_t>(tint->Inputs()));
      for (; count; count--, ink++, colors += limits.size()) {
        inks[static_cast<size_t>(index)] = *ink;
        tint->Evaluate(inks.data(), colors);
      }
    };
    QorObj const function = NewSampledFunction(store, {{0, 1}}, limits, evaluate);
    return NewArray(store, Indirect::Yes,
                    {NewName({}, Names::Separation), GetItem(GetItem(mixture, 1), index), alternate, function});
  }

  Document& document_;
  Standard const standard_;
  std::map<Atom, QorObj> separations_;
};

}  // namespace

void ConformInks(Document& document, Standard standard) { Inks(document, standard).Conform(); }

void CompleteInks(Document& document, Standard standard) { Inks(document, standard).CompleteNew(); }
