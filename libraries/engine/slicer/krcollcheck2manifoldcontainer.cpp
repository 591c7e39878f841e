/*
 * Passes each question to up to eight inner checks and joins the answers with a logical or. Their
 * witnesses travel in one list: going out, a number is multiplied by eight and the check's index
 * added; coming in, the low three bits pick the check again. The witnesses stay with the inner
 * checks, so the list of checks is the only state here.
 */
#include "engine/slicer/krcollcheck2manifoldcontainer.h"

#include <algorithm>

#include "misc/krexception.h"
#include "misc/settings/krkeyextractor.h"

namespace RotConfSpace {

// A ninth check would have the index 8, which doesn't fit into three bits.
krCollCheck2ManifoldContainer::krCollCheck2ManifoldContainer(Checks checks) : checks_(std::move(checks)) {
  if (checks_.size() <= 8) return;
  throw misc::krException(
      0,
      L"RotConfSpace::krCollCheck2ManifoldContainer::krCollCheck2ManifoldContainer: Too many "
      L"inner checkers");
}

bool krCollCheck2ManifoldContainer::Check(double u, double v) {
  return std::ranges::any_of(checks_, [&](const auto& check) { return check->Check(u, v); });
}

// Unlike Check, this doesn't end at the first collision, since each check has to renew its own
// witness.
bool krCollCheck2ManifoldContainer::CheckAndStoreWitness(double u, double v) {
  bool collides = false;
  for (const auto& check : checks_) collides |= check->CheckAndStoreWitness(u, v);
  return collides;
}

// All answers are gathered before anything changes: when none collides, the witnesses stay as they
// were.
bool krCollCheck2ManifoldContainer::CheckWitness(double u, double v) {
  std::vector<bool> answers;
  for (const auto& check : checks_) answers.push_back(check->CheckWitness(u, v));
  if (std::ranges::find(answers, true) == answers.end()) return false;
  // Where others still collide, those that are free now have no witness any more.
  for (size_t i = 0; i < checks_.size(); ++i) {
    if (!answers[i]) checks_[i]->SetWitnesses({});
  }
  return true;
}

void krCollCheck2ManifoldContainer::SetWitnesses(const std::vector<uint64_t>& witnesses) {
  std::vector<uint64_t> own[8];
  for (const uint64_t witness : witnesses) {
    if (witness >> 61 != 0) {
      throw misc::krException(
          0, L"RotConfSpace::krCollCheck2ManifoldContainer::Key::Key: Left shift loses data");
    }
    // For example 42 is 5 * 8 + 2, so check 2 gets its witness 5.
    own[witness & 7].push_back(witness >> 3);
  }
  // Checks that the list doesn't mention get an empty one, so that they keep nothing old.
  for (size_t i = 0; i < checks_.size(); ++i) checks_[i]->SetWitnesses(own[i]);
}

void krCollCheck2ManifoldContainer::GetWitnesses(std::vector<uint64_t>& witnesses) const {
  witnesses.clear();
  std::vector<uint64_t> own;
  for (size_t i = 0; i < checks_.size(); ++i) {
    checks_[i]->GetWitnesses(own);
    for (const uint64_t witness : own) witnesses.push_back(witness * 8 + i);
  }
}

uint64_t krCollCheck2ManifoldContainer::GetWitness() const {
  std::vector<uint64_t> witnesses;
  GetWitnesses(witnesses);
  return witnesses.empty() ? NoWitness : witnesses.front();
}

misc::krstring krCollCheck2ManifoldContainer::GetKey() const {
  misc::krKeyExtractor key;
  for (const auto& check : checks_) key.SaveWideString(check->GetKey());
  return key.GetKey();
}

}  // namespace RotConfSpace
