// What a random job is to be like, as the command line of these programs says it.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <string_view>
#include <utility>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"

namespace trials {

struct JobOptions {
  // All lengths of job and mill are so many times as long.
  double size = 1;
  // A shaft in place of a wheel, which may have bores in its ends, whole measures, or leaning walls all over.
  // No other option but its size counts then.
  bool isShaft = false, isBored = false, isWhole = false, isHandle = false;
  // Hard ones have wide holders close to their tips, thick and crowded blades and more clamps.
  bool isHard = false;
  // The wheel as CAD systems hand it in, which may be closed by a shroud.
  bool isCad = false, isClosed = false;
  // The same jobs with each blade meshed a little differently.
  bool isUneven = false;
  // The same jobs with a flat or bull-nose mill, which blends don't have otherwise.
  bool isFlat = false;
  // The same jobs as they come up in a shop: roughing begins on a bar or a casting, the tool's axis is
  // limited, and the flutes are shorter than the blades.
  bool hasStock = false, isLimited = false, hasShortFlutes = false;
  // Forty thin blades, and a mill of 2 mm.
  bool isFine = false;
  // Blades that are wrapped round the hub by 80 to 160 degrees, as those of pumps are.
  bool isWrapped = false;
  // What is finished was roughed from a bar before, with cuts that go on beyond the blades' edges or without.
  bool isRoughed = false, isUnextended = false;
  // Only the lowest layers are roughed, since another job has cut those above.
  bool isRest = false;
  // Blades are finished with the flanks of barrels.
  bool isBarrel = false;
  // Of those the flanks are as steep as those of cones.
  bool isConical = false;
  // The same jobs with what real wheels have beside a hub and blades: see realhub.h.
  bool isReal = false;

  // Takes its own out of these words.
  void Take(std::vector<std::string_view>& words) {
    if (const auto word = std::ranges::find(words, "--size"); std::ranges::distance(word, words.end()) > 1) {
      size = std::strtod(word[1].data(), nullptr);
      words.erase(word, word + 2);
    }
    std::erase_if(words, [&](std::string_view word) { return Take(word); });
  }

 private:
  // False for other words.
  bool Take(std::string_view word) {
    for (const auto& [name, option] : {std::pair{"--shaft", &isShaft},
                                       {"--bored", &isBored},
                                       {"--whole", &isWhole},
                                       {"--handle", &isHandle},
                                       {"--hard", &isHard},
                                       {"--cad", &isCad},
                                       {"--closed", &isClosed},
                                       {"--uneven", &isUneven},
                                       {"--flat", &isFlat},
                                       {"--stock", &hasStock},
                                       {"--limited", &isLimited},
                                       {"--short", &hasShortFlutes},
                                       {"--fine", &isFine},
                                       {"--wrapped", &isWrapped},
                                       {"--roughed", &isRoughed},
                                       {"--unextended", &isUnextended},
                                       {"--rest", &isRest},
                                       {"--barrel", &isBarrel},
                                       {"--conical", &isConical},
                                       {"--real", &isReal},
                                       {"--axial", &RotConfSpace::test::Wheel::isAxial}}) {
      if (word == name) return *option = true;
    }
    return false;
  }
};

}  // namespace trials
