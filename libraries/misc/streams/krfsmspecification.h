// A finite-state machine over bytes: for each state and byte the next state and the actions that run.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "misc/streams/krbinstream.h"

namespace misc {

class KR_EXPORT krFSMSpecification {
 public:
  using State = uint16_t;
  using Actions = std::vector<uint8_t>;

  // Every transition leads to the error state until it is set.
  krFSMSpecification(uint32_t states, State start, State error);

  // The format that lists single transitions. Both formats raise 2018 at an early end, and 8006 for states,
  // bytes or actions that the specification doesn't have.
  static krFSMSpecification Read(krBinInputStream& stream);
  // The format whose transitions stand for classes of bytes.
  static krFSMSpecification ReadCompact(krBinInputStream& stream);

  // The actions run in their order when the byte arrives in the state.
  void SetTransition(State from, uint8_t byte, State to) { StepAt(from, byte).state = CheckState(to); }
  void SetActions(State from, uint8_t byte, const Actions& actions);

  State GetStart() const { return start_; }
  State GetError() const { return error_; }
  // The name of action k at index k, in braces: "{GetFloat}". Empty unless it was read.
  const std::vector<std::string>& GetActionNames() const { return actionNames_; }

  // Feeds bytes until the text ends or the error state is reached, and returns how many were taken, the byte
  // that led to the error state included. Calls run(action, position) for each action. It returns where to go
  // on after: the position, or a later one if it has looked further and the state is the same up to there.
  template <class Run>
  size_t Feed(State& state, std::string_view text, Run&& run) const {
    const Step* const steps = steps_.data();
    const char* const end = text.data() + text.size();
    uint32_t current = state;
    const char* position = text.data();
    while (position != end && current != error_) {
      const Step step = steps[current * 256 + static_cast<unsigned char>(*position)];
      current = step.state;
      if (step.actions != 0)
        for (const uint8_t action : actionLists_[step.actions]) position = run(action, position);
      ++position;
    }
    state = static_cast<State>(current);
    return static_cast<size_t>(position - text.data());
  }

 private:
  struct Step {
    State state;
    uint16_t actions;  // index into the action lists; 0 is the empty list
  };

  Step& StepAt(State state, uint8_t byte) { return steps_[size_t{CheckState(state)} * 256 + byte]; }
  State CheckState(State state) const;
  // Each action that a transition runs must have a name.
  void SetActionNames(std::vector<std::string> names);

  std::vector<Step> steps_;
  std::vector<Actions> actionLists_{{}};
  std::vector<std::string> actionNames_;
  State start_, error_;
};

}  // namespace misc
