// Brings flat tips up to one of several alike blades only: the others are passed on the same way, turned.
#pragma once

#include <functional>
#include <map>

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/output/krcutconverter.h"

namespace RotConfSpace {

// A blade that stands where the first one of its kind does, turned by whole sectors of the wheel.
struct krRepetition {
  const krBlade* first;
  double turn;  // from there
};
using krRepetitions = std::map<const krBlade*, krRepetition>;
// Of all blades that others are like, also of the first ones.
krRepetitions FindRepetitions(const krBlades& blades, const krToolPositionCreator& creator, int sectorCount,
                              double tolerance);
// Where the tool stands there.
std::vector<krToolStop> TurnStops(const std::vector<krToolStop>& stops, const krToolPositionCreator& creator,
                                  double turn);

class krAlikeWays {
 public:
  using Way = krCutConverter::Way;

  // The layer has to outlive it. Other tools stand where their ball does, which is known sooner than which
  // blades are alike.
  krAlikeWays(const krImpellerLayer& layer, double tolerance);

  // Of the blade's next cut. Looks for it where no other blade has the same, and where a clamp is in the way
  // of the one or the other.
  Way Get(const krBlade& blade, const std::function<Way()>& find);

 private:
  struct FoundWay {
    Way way;
    double turn;  // of its blade
  };

  const krImpellerLayer& layer_;
  krRepetitions repetitions_;
  std::map<const krBlade*, size_t> counts_;  // of the cuts that were asked for
  // By a kind's first blade and the cut's number.
  std::map<std::pair<const krBlade*, size_t>, FoundWay> ways_;
};

}  // namespace RotConfSpace
