/*
 * Loads a state machine over bytes from either of two binary layouts. Its table steps_ has 256
 * entries for each state, and an entry holds the next state and the index of an action list. Read
 * addresses the entries one by one, while ReadCompact names a state and a class of bytes and
 * spreads each record over the bytes of that class. Both set the action names last, because that
 * step checks the action lists collected before.
 */
#include "misc/streams/krfsmspecification.h"

#include <algorithm>

#include "misc/krexception.h"
#include "misc/streams/krbasictypes.h"

namespace misc {

namespace {

constexpr unsigned int kOutOfRange = 8006;
// As many as the 16-bit state numbers in the files can address.
constexpr uint32_t kMostStates = 0x10000;

krFSMSpecification ReadFrame(krBIBasicTypes& input) {
  const auto states = input.Read<uint32_t>();
  const auto start = input.Read<uint16_t>();
  input.Read<uint16_t>();  // a third state that machines don't consult
  // The fields are read in the order of the file, and the constructor checks them.
  return {states, start, input.Read<uint16_t>()};
}

std::string ReadCountedText(krBIBasicTypes& input) {
  std::vector<char> text;
  input.ReadArray<char>(text, input.Read<uint32_t>());
  return {text.begin(), text.end()};
}

std::string ReadTerminatedText(krBIBasicTypes& input) {
  // Has no length in front. The zero byte that ends the text is consumed but not kept.
  std::string text;
  while (const char c = input.Read<char>()) text.push_back(c);
  return text;
}

krFSMSpecification::Actions ReadActions(krBIBasicTypes& input) {
  krFSMSpecification::Actions actions;
  input.ReadArray<uint8_t>(actions, input.Read<uint8_t>());
  return actions;
}

template <class ReadText>
std::vector<std::string> ReadNames(krBIBasicTypes& input, uint32_t count, ReadText readText) {
  std::vector<std::string> names;
  for (uint32_t i = 0; i < count; ++i) names.push_back(readText(input));
  return names;
}

// Classes 0 to 255 are the single bytes; the specification adds its own.
class ByteClasses {
 public:
  explicit ByteClasses(krBIBasicTypes& input) : classes_(256) {
    // Class 65 is just "A"; the first class from the file gets number 256.
    for (int byte = 0; byte < 256; ++byte) classes_[byte] = static_cast<char>(byte);
    for (auto count = input.Read<uint32_t>(); count > 0; --count) classes_.push_back(ReadCountedText(input));
  }
  const std::string& At(uint16_t index) const {
    if (index >= classes_.size()) throw krmiscException(kOutOfRange);
    return classes_[index];
  }

 private:
  std::vector<std::string> classes_;
};

}  // namespace

krFSMSpecification::krFSMSpecification(uint32_t states, State start, State error)
    : start_(start), error_(error) {
  if (states == 0 || states > kMostStates) throw krmiscException(kOutOfRange);
  // Steps that the file doesn't mention lead to the error state. The table must have its size
  // before the checks below, because CheckState derives the number of states from it.
  steps_.assign(size_t{states} * 256, {error, 0});
  CheckState(start);
  CheckState(error);
}

krFSMSpecification::State krFSMSpecification::CheckState(State state) const {
  // Three states make 768 entries: state 2 gives 512 and passes, state 3 gives 768 and raises.
  if (size_t{state} * 256 >= steps_.size()) throw krmiscException(kOutOfRange);
  return state;
}

void krFSMSpecification::SetActions(State from, uint8_t byte, const Actions& actions) {
  const auto found = std::find(actionLists_.begin(), actionLists_.end(), actions);
  // For a list not seen before this is the current number of lists, which is the place that
  // push_back then gives it. Equal lists share one index, and 16 bits must hold it.
  const auto index = static_cast<size_t>(found - actionLists_.begin());
  if (found == actionLists_.end()) {
    if (index > 0xFFFF) throw krmiscException(kOutOfRange);
    actionLists_.push_back(actions);
  }
  StepAt(from, byte).actions = static_cast<uint16_t>(index);
}

krFSMSpecification krFSMSpecification::Read(krBinInputStream& stream) {
  krBIBasicTypes input(stream);
  krFSMSpecification result = ReadFrame(input);
  // Table entries are numbered state by state, 256 to each.
  const auto readEntry = [&] {
    const auto entry = input.Read<uint32_t>();
    // Checked before the casts, which would cut a large number down to a state that exists. Entry
    // 600 is state 2, byte 88.
    if (entry >= result.steps_.size()) throw krmiscException(kOutOfRange);
    return std::pair(static_cast<State>(entry / 256), static_cast<uint8_t>(entry % 256));
  };
  for (auto count = input.Read<uint32_t>(); count > 0; --count) {
    const auto [state, byte] = readEntry();
    result.SetTransition(state, byte, input.Read<uint16_t>());
  }
  // One text for each state and 256 more are read only to get past them.
  ReadNames(input, static_cast<uint32_t>(result.steps_.size() / 256) + 256, ReadCountedText);
  for (auto count = input.Read<uint32_t>(); count > 0; --count) {
    const auto [state, byte] = readEntry();
    result.SetActions(state, byte, ReadActions(input));
  }
  result.SetActionNames(ReadNames(input, input.Read<uint32_t>(), ReadCountedText));
  return result;
}

krFSMSpecification krFSMSpecification::ReadCompact(krBinInputStream& stream) {
  krBIBasicTypes input(stream);
  krFSMSpecification result = ReadFrame(input);
  const ByteClasses classes(input);
  for (auto count = input.Read<uint32_t>(); count > 0; --count) {
    const auto from = input.Read<uint16_t>();
    const std::string& bytes = classes.At(input.Read<uint16_t>());
    const auto to = input.Read<uint16_t>();
    // char may be signed, and without the cast byte 0xE9 could arrive as -23.
    for (const char byte : bytes) result.SetTransition(from, static_cast<uint8_t>(byte), to);
  }
  for (auto count = input.Read<uint32_t>(); count > 0; --count) {
    const auto from = input.Read<uint16_t>();
    const std::string& bytes = classes.At(input.Read<uint16_t>());
    // Read ahead of the loop, so that a class without bytes still consumes its record.
    const Actions actions = ReadActions(input);
    for (const char byte : bytes) result.SetActions(from, static_cast<uint8_t>(byte), actions);
  }
  result.SetActionNames(ReadNames(input, input.Read<uint32_t>(), ReadTerminatedText));
  return result;
}

void krFSMSpecification::SetActionNames(std::vector<std::string> names) {
  for (const Actions& actions : actionLists_) {
    // An action is an index into names. All are checked before the names are stored, so lists
    // added later would go unchecked.
    for (const uint8_t action : actions)
      if (action >= names.size()) throw krmiscException(kOutOfRange);
  }
  actionNames_ = std::move(names);
}

}  // namespace misc
