/*
 * Adds missing Separation spaces for spot inks to the Colorants of DeviceN spaces. Conform first
 * walks the document to gather Separation spaces and mixtures, then has Complete fill in what each
 * mixture lacks. That is a Separation found under the ink's name or, failing that, one that
 * SeparationOf samples from the mixture's own tint function. Both kinds are shared through
 * separations_.
 */
#include <cmath>
#include <map>
#include <unordered_set>

#include "engine/base/error.h"
#include "engine/base/names.h"
#include "engine/base/number.h"
#include "engine/color/color_space.h"
#include "engine/color/function.h"
#include "engine/document/containers.h"
#include "engine/services/conforming.h"

namespace {

bool IsSpot(Atom ink) { return !IsOneOf(ink, {"Cyan", "Magenta", "Yellow", "Black", "None", "All"}); }

class Inks {
 public:
  explicit Inks(Document& document) : document_(document) {}

  void Conform() {
    std::vector<QorObj> mixtures;
    for (QorObj const object : document_.Store().IndirectObjects()) {
      ForEachContainer(object, [&](QorObj container) {
        Atom const family = GetName(GetItem(container, 0));
        if (family == Names::Separation && CountItems(container) == 4) {
          // The first space with a name wins, since emplace leaves an existing entry alone.
          separations_.emplace(GetName(GetItem(container, 1)), container);
        }
        if (family == Names::DeviceN && CountItems(container) >= 4) mixtures.push_back(container);
      });
    }
    // Waits for the end of the walk, so that separations found late still count and no objects are
    // added while the store is being walked.
    for (QorObj const mixture : mixtures) Complete(mixture);
  }

 private:
  // Says of each spot color what it looks like alone.
  void Complete(QorObj mixture) {
    QorDoc const store = document_.Store().Handle();
    QorObj const names = GetItem(mixture, 1);
    if (CountItems(mixture) == 4) InsertItem(mixture, 4, NewDictionary(store));
    QorObj const attributes = GetItem(mixture, 4);
    if (!IsDictionary(attributes)) return;
    QorObj const process = GetEntry(GetEntry(attributes, Names::Process), Names::Components);
    for (int32_t i = 0; i < CountItems(names); i++) {
      Atom const ink = GetName(GetItem(names, i));
      bool isProcess = !IsSpot(ink);
      // An ink that is listed among the Process components is no spot color here, whatever its
      // name.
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

  // The colors of one of the inks, in steps, without the others.
  QorObj SeparationOf(QorObj mixture, int32_t index) {
    QorObj const alternate = GetItem(mixture, 2);
    std::shared_ptr<Function const> const tint = Function::From(GetItem(mixture, 3));
    std::vector<Limits> const limits = ColorSpace::From(alternate)->ComponentLimits();
    // The results have to fit `colors`, which is as long as the alternate space has components,
    // and the index has to lie within `inks`. Complete turns this failure into CannotComply.
    if (static_cast<size_t>(tint->Outputs()) != limits.size() || index >= tint->Inputs()) Fail(EngineError::Damaged);
    constexpr int kSteps = 255;
    std::string samples, range;
    // The inks start at zero and only the one at `index` changes below.
    std::vector<double> inks(static_cast<size_t>(tint->Inputs())), colors(limits.size());
    for (int i = 0; i <= kSteps; i++) {
      inks[static_cast<size_t>(index)] = i / double{kSteps};
      tint->Evaluate(inks.data(), colors.data());
      for (size_t j = 0; j < limits.size(); j++) {
        // Spreads the component's range over a byte: with limits of -100 and 100, a color of 50
        // has the share 0.75 and is stored as 191. The Range below leads back.
        double const share = (colors[j] - limits[j].low) / (limits[j].high - limits[j].low);
        samples += static_cast<char>(std::lround(std::clamp(share, 0.0, 1.0) * 255));
      }
    }
    for (Limits const& limit : limits) range += FormatReal(limit.low) + ' ' + FormatReal(limit.high) + ' ';
    QorDoc const store = document_.Store().Handle();
    // The size of 256 matches the steps from 0 to 255, both included.
    QorObj const dictionary =
        NewFromText("<</FunctionType 0/Domain[0 1]/Size[256]/BitsPerSample 8/Range[" + range + "]>>");
    // Indirect, as several mixtures can refer to it.
    QorObj const space = NewArray(store, Indirect::Yes);
    PutItem(space, 0, NewName({}, Names::Separation));
    PutItem(space, 1, GetItem(GetItem(mixture, 1), index));
    PutItem(space, 2, alternate);
    PutItem(space, 3, NewFlateStream(store, samples, dictionary));
    Destroy(dictionary);
    return space;
  }

  Document& document_;
  std::map<Atom, QorObj> separations_;
};

}  // namespace

void ConformInks(Document& document) { Inks(document).Conform(); }
