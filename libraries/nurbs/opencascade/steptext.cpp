/*
 * Splits the text of a STEP file into entities and their references, and blanks out what can't be
 * followed to its end. The constructor cuts the text at semicolons and then walks the references
 * in depth: an entity that lacks what it needs goes, and takes along those that need it. LeaveOut
 * runs the same walk again after more entities were named as broken. Flags of entities and
 * references are only ever set, and the text keeps its length, so positions found at the start
 * hold through all later changes.
 */
#include "nurbs/opencascade/steptext.h"

#include <algorithm>
#include <cctype>
#include <charconv>

#include "nurbs/opencascade/extent.h"

namespace kit::exchange {
namespace {

bool IsSpace(char c) {
  return std::isspace(static_cast<unsigned char>(c)) != 0;
}
bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

// The end of a string that starts here. Some programs don't double the quotes in names: for the modeller's
// reader, only the one before a comma or a bracket ends a string.
size_t FindStringEnd(const std::string& text, size_t i) {
  for (;;) {
    i = text.find('\'', i + 1);
    // In 'O'RING', the quote behind O has an R after it and is passed over. Without another quote
    // the result is npos, which Skip turns into the end of the text.
    const size_t next = i == text.npos ? i : text.find_first_not_of(" \r\n", i + 1);
    if (next == text.npos || text[next] == ',' || text[next] == ')') return i;
  }
}

// The end of a string or a comment that starts here, else the next character.
size_t Skip(const std::string& text, size_t i) {
  size_t end = i;
  if (text[i] == '\'') end = FindStringEnd(text, i);
  if (text[i] == '/' && text.compare(i, 2, "/*") == 0)
    end = std::min(text.find("*/", i + 2), text.size() - 1) + 1;
  return end >= text.size() ? text.size() : end + 1;
}

// Texts of products and their contexts: the reader asks for none of it.
bool IsDescription(const std::string& type) {
  return type.starts_with("PRODUCT") || type.starts_with("APPLICATION");
}

// With endless lengths the transfer may crash or never end.
bool IsEndless(const char* exponent, const char* end) {
  int value = 0;
  // Numbers may have a plus before the exponent, but from_chars takes none. It also leaves the
  // value at 0 when the exponent doesn't fit an int, so that case is asked for by itself.
  if (*exponent == '+') ++exponent;
  return std::from_chars(exponent, end, value).ec == std::errc::result_out_of_range || value >= 50;
}

}  // namespace

bool StepText::Entity::IsShell() const {
  return type == "CLOSED_SHELL" || type == "OPEN_SHELL" || type == "CONNECTED_FACE_SET";
}
bool StepText::Entity::IsShape() const {
  return type.ends_with("SHAPE_REPRESENTATION");
}
bool StepText::Entity::IsSet() const {
  return type == "GEOMETRIC_SET" || type == "GEOMETRIC_CURVE_SET";
}
bool StepText::Entity::HasOptionalElements() const {
  // These can lose an element of their list and go on with the others. For other types but
  // descriptions, one lost reference costs the entity.
  return IsShell() || IsShape() || IsSet() || type == "SHELL_BASED_SURFACE_MODEL" || type == "SURFACE_CURVE";
}
bool StepText::Entity::MayBeEmpty() const {
  return IsDescription(type) || IsShape() || type == "ADVANCED_FACE" || type == "FACE_SURFACE";
}
// In an assembly, or in another shape.
bool StepText::Entity::IsPlacement() const {
  return type == "CONTEXT_DEPENDENT_SHAPE_REPRESENTATION" || type == "MAPPED_ITEM";
}

// Its surface or the curve of an edge, which are never made of several others, or what is made once for all.
bool StepText::Entity::IsCountedAsOne(const Reference& reference) const {
  // In ADVANCED_FACE('',(#18),#35,.T.) the border #18 is in the list and the surface #35 is not,
  // so only #35 is counted as one.
  return !reference.isInList && (type == "ADVANCED_FACE" || type == "FACE_SURFACE" || type == "EDGE_CURVE" ||
                                 type == "PCURVE" || type == "REPRESENTATION_MAP");
}

StepText::StepText(std::string text) : text_(std::move(text)) {
  std::replace(text_.begin(), text_.end(), '\t', ' ');  // behind strings the modeller's reader knows no tabs
  FindEntities();
  for (const Entity& entity : entities_) {
    for (const Reference& reference : entity.references) {
      if (entity.IsShell()) faces_.insert(reference.number);
    }
  }
  LeaveOutBroken();
}

bool StepText::LeaveOut(const std::vector<int>& broken, const std::unordered_set<int>& noElements) {
  bool isChanged = false;
  for (const int number : broken) {
    // Numbers of entities that are gone already change nothing. As each change sets a flag for
    // good, the same call made again and again comes to false in the end.
    if (!IsThere(number)) continue;
    Entity& entity = entities_[places_.at(number)];
    if (IsDescription(entity.type)) {
      entity.isBroken = true;
      continue;
    }
    isChanged = true;
    // When none of its elements can be blamed any more, the entity itself goes, also a shell that
    // lost some in an earlier call.
    if (!entity.HasOptionalElements() || !LeaveOutElements(entity, noElements)) entity.isGone = true;
  }
  if (isChanged) LeaveOutBroken();
  return isChanged;
}

// False when there are none.
bool StepText::LeaveOutElements(Entity& entity, const std::unordered_set<int>& noElements) {
  bool isChanged = false;
  for (Reference& reference : entity.references) {
    if (!reference.isInList || reference.isGone || !noElements.contains(reference.number)) continue;
    LeaveOut(entity, reference);
    isChanged = true;
  }
  return isChanged;
}

bool StepText::IsWhole() const {
  // A description that is only marked as broken doesn't count here, but one that lost a reference
  // does.
  return std::all_of(entities_.begin(), entities_.end(), [](const Entity& entity) {
    return !entity.isGone && std::none_of(entity.references.begin(), entity.references.end(),
                                          [](const Reference& reference) { return reference.isGone; });
  });
}

size_t StepText::CountLostPlacements() const {
  // A description outlives a lost reference, so a placement can still be there while the
  // description it refers to no longer leads to a part. Hence the look at the references of those
  // it refers to, one step deep.
  const auto isLost = [&](const Reference& reference) {
    const auto found = places_.find(reference.number);
    if (found == places_.end()) return true;
    const Entity& entity = entities_[found->second];
    return entity.isBroken || std::any_of(entity.references.begin(), entity.references.end(),
                                          [](const Reference& part) { return part.isGone; });
  };
  return static_cast<size_t>(std::count_if(entities_.begin(), entities_.end(), [&](const Entity& entity) {
    return entity.IsPlacement() &&
           (entity.isGone || std::any_of(entity.references.begin(), entity.references.end(), isLost));
  }));
}

void StepText::FindEntities() {
  size_t start = 0;
  for (size_t i = 0; i < text_.size();) {
    if (text_[i] == ';') {
      AddEntity(start, i + 1);
      start = i + 1;
    }
    // Strings and comments are passed in one step, so a semicolon in them ends no statement.
    i = Skip(text_, i);
  }
}

// From the end of the last statement.
void StepText::AddEntity(size_t start, size_t end) {
  while (IsSpace(text_[start]) || text_.compare(start, 2, "/*") == 0) {
    start = IsSpace(text_[start]) ? start + 1 : Skip(text_, start);
    if (start >= end) return;
  }
  // Statements of the header and the words between sections begin with no number and are left
  // alone.
  if (text_[start] != '#') return;
  Entity entity;
  entity.position = start;
  entity.length = end - start;
  entity.number = ReadReference(start).number;
  int depth = 0;
  char last = 0;  // that is no space
  bool isList = false, isBroken = entity.number == 0;
  for (size_t i = start + ReadReference(start).length; i < end;) {
    const char c = text_[i];
    if (c == '#') {
      entity.references.push_back(ReadReference(i));
      // The brackets of the entity itself are depth 1, and a list in them is depth 2 or more.
      entity.references.back().isInList = depth > 1;
      i += entity.references.back().length;
      last = c;
      continue;
    }
    const bool isLetter = std::isupper(static_cast<unsigned char>(c)) || c == '_' || IsDigit(c);
    // Letters before the first bracket only. An entity of several types begins with a bracket, so
    // its type stays empty.
    if (depth == 0 && isLetter) entity.type += c;
    if (c == '(') {
      isBroken |= depth == 0 && last == ')';
      // A bracket behind a comma or another bracket opens a list; one behind a name opens a type's
      // values. So SOLID_ANGLE_UNIT() may be empty, while the list in CARTESIAN_POINT('',()) may
      // not.
      isList = last == ',' || last == '(';
      ++depth;
    }
    if (c == ')') {
      const bool isEmptyList = last == '(' && isList;
      isBroken |= depth == 0 || (isEmptyList && !entity.MayBeEmpty());
      --depth;
    }
    if (c == 'E' && (IsDigit(last) || last == '.')) {
      isBroken |= IsEndless(text_.data() + i + 1, text_.data() + end);
    }
    constexpr size_t kMostDigits = 50;  // before the point
    // Asked once, at the first digit of a number: 50 digits in a row pass, 51 don't. Digits behind
    // the point are not counted.
    if (IsDigit(c) && !IsDigit(last) && last != '.')
      isBroken |= text_.find_first_not_of("0123456789", i) - i > kMostDigits;
    if (!IsSpace(c)) last = c;
    i = Skip(text_, i);
  }
  // Broken entities stay in the list, so that the walk finds them gone and their text is blanked.
  entity.isGone = isBroken || depth != 0;
  // Of several entities with the same number, references lead to the last.
  places_[entity.number] = entities_.size();
  entities_.push_back(std::move(entity));
}

// Its number is 0 where there is none.
StepText::Reference StepText::ReadReference(size_t position) const {
  Reference reference;
  reference.position = position;
  const char* digits = text_.data() + position + 1;
  const char* end = std::from_chars(digits, text_.data() + text_.size(), reference.number).ptr;
  // With the # itself, and so at least 1: the scan moves on even where no digits follow.
  reference.length = static_cast<size_t>(end - digits) + 1;
  return reference;
}

bool StepText::IsThere(int number) const {
  const auto found = places_.find(number);
  return found != places_.end() && !entities_[found->second].isGone;
}

// Those that an entity refers to come before it.
void StepText::LeaveOutBroken() {
  // The path is a stack of its own, so long chains of references don't use up the call stack. An
  // entity is Open while it is on the path and Done once its references are settled; a reference
  // to an Open one closes a ring and is left out.
  std::vector<Extent> extents(entities_.size());
  Extent allSets;  // each works out its curves for itself
  enum class State : char { New, Open, Done };
  std::vector<State> states(entities_.size());
  struct Step {
    size_t place, next;  // which reference
  };
  std::vector<Step> path;
  for (size_t i = 0; i < entities_.size(); ++i) {
    if (states[i] == State::New) path.push_back({i, 0});
    while (!path.empty()) {
      const size_t place = path.back().place;
      Entity& entity = entities_[place];
      Extent& extent = extents[place];
      states[place] = State::Open;
      // Asked on each return to the entity, so that it is given up as soon as its parts add up to
      // too much.
      entity.isGone |= extent.IsTooLarge(entities_.size());
      if (entity.isGone || path.back().next == entity.references.size()) {
        states[place] = State::Done;
        if (entity.IsSet() && !entity.isGone) {
          allSets.Add(extent, false);
          entity.isGone = allSets.IsTooLarge(entities_.size());
        }
        path.pop_back();
        continue;
      }
      Reference& reference = entity.references[path.back().next];
      const auto found = places_.find(reference.number);
      if (!reference.isGone && found != places_.end() && states[found->second] == State::New) {
        // The next reference doesn't move on yet: when the path comes back here, the same one is
        // looked at again, now with its extent known.
        path.push_back({found->second, 0});
        continue;
      }
      // The order matters: only a number that is there has a place in the states.
      if (!IsThere(reference.number) || states[found->second] == State::Open) {
        LeaveOut(entity, reference);
      } else if (!reference.isGone) {
        extent.Add(extents[found->second], entity.IsCountedAsOne(reference));
      }
      ++path.back().next;
    }
  }
  for (const Entity& entity : entities_) {
    // The same number of spaces takes the place of the text, since other entities are found by
    // their positions.
    if (entity.isGone) text_.replace(entity.position, entity.length, entity.length, ' ');
  }
}

// Where the entity can't do without the reference, it goes, too.
void StepText::LeaveOut(Entity& entity, Reference& reference) {
  if (reference.isGone) return;
  reference.isGone = true;
  if (IsDescription(entity.type)) {
    text_.replace(reference.position, reference.length, reference.length, ' ');
    // STEP's sign for a value that isn't given, so the description keeps its number of values: #12
    // becomes $ and two spaces.
    text_[reference.position] = '$';
    return;
  }
  // The reference is marked as gone above, so this asks whether another element is left. The last
  // one takes the entity with it, as the list would be empty.
  const auto isLeft = [](const Reference& other) { return other.isInList && !other.isGone; };
  if (!reference.isInList || !entity.HasOptionalElements() ||
      std::none_of(entity.references.begin(), entity.references.end(), isLeft)) {
    entity.isGone = true;
    return;
  }
  text_.replace(reference.position, reference.length, reference.length, ' ');
  size_t comma = reference.position + reference.length;
  while (IsSpace(text_[comma])) ++comma;
  // One comma goes with the element: (#17,#18,#19) without #18 loses the comma behind it, and
  // without #19, where none follows, the one before it.
  if (text_[comma] != ',') {
    comma = reference.position - 1;
    while (IsSpace(text_[comma])) --comma;
  }
  if (text_[comma] == ',') text_[comma] = ' ';
}

}  // namespace kit::exchange
