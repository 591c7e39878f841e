#include "cadcam/stl/krstlgrammar.h"

#include <string>
#include <string_view>

namespace cadcam {

namespace {

using State = misc::krFSMSpecification::State;
using Action = krSTLAction;

constexpr std::string_view kBlanks = " \t\r\n", kLineEnds = "\r\n", kNumberCharacters = "+-.0123456789Ee";

std::string PrintableCharacters() {
  std::string all;
  for (char c = ' '; c <= '~'; ++c) all.push_back(c);
  return all;
}

// Builds the machine from a state to the next by words, blanks and numbers. Words are written either in lower
// or in upper case throughout.
class GrammarBuilder {
 public:
  GrammarBuilder() : machine_(kStates, kStart, kError), printable_(PrintableCharacters()) {}

  krSTLGrammar Build() {
    const State complete = AddState(), header = AddState(), afterFacet = AddState();
    for (const State before : {kStart, complete}) {
      Connect(Word(before, "solid"), kLineEnds, header, Line());
      Comment(before, complete);
    }
    Loop(complete, kBlanks);
    for (const State before : {header, afterFacet}) {
      Loop(before, kBlanks);
      Facet(before, afterFacet);
      SolidEnd(before, complete);
    }
    ColorLine(header);
    // The mark that old systems put at the end of a text counts for nothing.
    for (State state = kStart; state < next_; ++state) Loop(state, "\x1a");
    return {std::move(machine_), complete, afterFacet};
  }

 private:
  static constexpr uint32_t kStates = 512;
  static constexpr State kError = 0, kStart = 1;

  State AddState() { return next_++; }

  void Set(State from, std::string_view bytes, State to,
           const misc::krFSMSpecification::Actions& actions = {}) {
    for (const char byte : bytes) {
      machine_.SetTransition(from, static_cast<uint8_t>(byte), to);
      machine_.SetActions(from, static_cast<uint8_t>(byte), actions);
    }
  }
  void Loop(State state, std::string_view bytes) { Set(state, bytes, state); }

  // A state in which the rest of a line is skipped.
  State Line() {
    const State line = AddState();
    Loop(line, printable_);
    return line;
  }
  // Text up to the line end: from the word's last state on through the line state.
  void Connect(State word, std::string_view ends, State to, State line) {
    Set(word, printable_, line);
    Set(word, ends, to);
    Set(line, ends, to);
  }

  // The state after the word; the actions run at its last letter.
  State Word(State from, std::string_view word, const misc::krFSMSpecification::Actions& actions = {}) {
    const State after = AddState();
    for (const int toUpper : {0, 'a' - 'A'}) {
      State state = from;
      for (size_t i = 0; i < word.size(); ++i) {
        const char letter = static_cast<char>(word[i] - toUpper);
        const bool last = i + 1 == word.size();
        const State next = last ? after : NextInWord(state, letter);
        Set(state, {&letter, 1}, next, last ? actions : misc::krFSMSpecification::Actions{});
        state = next;
      }
    }
    return after;
  }
  // Words that begin alike share their first states.
  State NextInWord(State state, char letter) {
    State known = state;
    machine_.Feed(known, {&letter, 1}, [](uint8_t, const char* position) { return position; });
    return known != kError ? known : AddState();
  }

  State BlanksAfter(State state) {
    const State blanks = AddState();
    Set(state, kBlanks, blanks);
    Loop(blanks, kBlanks);
    return blanks;
  }

  // One number and the blank that ends it; returns the state inside the number.
  State Number(State from, State to, misc::krFSMSpecification::Actions atEnd) {
    const State inside = AddState();
    Set(from, kNumberCharacters, inside, {static_cast<uint8_t>(Action::BeginNumber)});
    Loop(inside, kNumberCharacters);
    atEnd.insert(atEnd.begin(), static_cast<uint8_t>(Action::EndNumber));
    Set(inside, kBlanks, to, atEnd);
    return inside;
  }
  // Three numbers after a word; returns the state inside the third.
  State ThreeNumbers(State word, State to, misc::krFSMSpecification::Actions atEnd) {
    const State first = BlanksAfter(word), second = AddState(), third = AddState();
    Loop(second, kBlanks);
    Loop(third, kBlanks);
    Number(first, second, {static_cast<uint8_t>(Action::SetX)});
    Number(second, third, {static_cast<uint8_t>(Action::SetY)});
    atEnd.insert(atEnd.begin(), static_cast<uint8_t>(Action::SetZ));
    return Number(third, to, atEnd);
  }

  void Comment(State before, State after) {
    const State sign = AddState(), text = Line();
    Set(before, "#", sign);
    Set(sign, printable_, text);
    Set(text, kLineEnds, after);
  }

  // "end", any number of spaces, and the word that says what ends.
  State End(State before, std::string_view word, const misc::krFSMSpecification::Actions& actions = {}) {
    const State end = Word(before, "end");
    Loop(end, " ");
    return Word(end, word, actions);
  }

  void SolidEnd(State before, State complete) { Connect(End(before, "solid"), kLineEnds, complete, Line()); }

  // The third number may end directly at the first letter of the next word.
  void ColorLine(State header) {
    const State number = ThreeNumbers(Word(header, "color"), header, {});
    for (const char letter : {'c', 'C', 'f', 'F'}) {
      Set(number, {&letter, 1}, NextInWord(header, letter),
          {static_cast<uint8_t>(Action::EndNumber), static_cast<uint8_t>(Action::SetZ)});
    }
  }

  void Facet(State before, State afterFacet) {
    State state = AddState();
    ThreeNumbers(Word(BlanksAfter(Word(before, "facet")), "normal"), state,
                 {static_cast<uint8_t>(Action::SetNormal)});
    Loop(state, kBlanks);
    const State outer = Word(state, "outer"), space = AddState();
    Set(outer, " ", space);
    state = BlanksAfter(Word(space, "loop"));
    for (const Action setPoint : {Action::SetFirstPoint, Action::SetSecondPoint, Action::SetThirdPoint}) {
      const State afterVertex = AddState();
      Loop(afterVertex, kBlanks);
      ThreeNumbers(Word(state, "vertex"), afterVertex, {static_cast<uint8_t>(setPoint)});
      state = afterVertex;
    }
    const State loopEnd = End(state, "loop", {static_cast<uint8_t>(Action::OutputTriangle)});
    Connect(End(BlanksAfter(loopEnd), "facet"), kLineEnds, afterFacet, Line());
  }

  misc::krFSMSpecification machine_;
  const std::string printable_;
  State next_ = 2;
};

}  // namespace

const krSTLGrammar& krSTLGrammar::Get() {
  static const krSTLGrammar grammar = GrammarBuilder().Build();
  return grammar;
}

}  // namespace cadcam
