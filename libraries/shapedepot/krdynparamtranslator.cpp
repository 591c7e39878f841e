/*
 * Turns lists of parameter stores into JSON text and back by way of a boost property tree. Writing
 * goes from WriteStoreArray down to WriteOneValue and WriteElement; reading mirrors it with
 * ReadStoreArray, ReadStore, ReadOneValue and ReadElement. A parameter that holds stores itself
 * leads back to the array level on both sides, so the two halves recurse and have to change
 * together. The public methods add the handling of files and strings: text is checked for its
 * depth before it is parsed, and a file is opened for writing only when the whole text has been
 * built.
 */
#include "shapedepot/krdynparamtranslator.h"

#include <boost/property_tree/json_parser.hpp>
#include <charconv>
#include <sstream>

#include "engine/job/krparametricsurfacelib.h"
#include "misc/files/krfileutils.h"
#include "misc/parsenumber.h"
#include "misc/streams/krstdstream.h"

namespace {

using Tree = boost::property_tree::ptree;
using Selector = krDynParamSelector;
using Type = krDynParamDescriptor::ParameterType;
using Stores = std::vector<krDynParamStore>;

constexpr int kMostLevels = 200;  // parser and reader call themselves for each

[[noreturn]] void Fail(const misc::krstring& function, const misc::krstring& text) {
  throw misc::krException(0, L"`anonymous-namespace'::" + function + L": " + text);
}
[[noreturn]] void FailReading(const misc::krstring& function, const misc::krstring& text) {
  Fail(function, L"Error reading JSON file: " + text);
}

// Writing

template <class T>
std::string ToText(T value) {
  // 64 characters are enough for every int and for a double with 17 significant digits, so the
  // error code of to_chars isn't looked at.
  char text[64];
  if constexpr (std::is_same_v<T, double>) {
    // 17 significant digits bring every finite double back as the same value. 0.1 is written as
    // 0.10000000000000001.
    return {text, std::to_chars(text, std::end(text), value, std::chars_format::general, 17).ptr};
  } else {
    return {text, std::to_chars(text, std::end(text), value).ptr};
  }
}

// Declared ahead because WriteElement calls it for nested stores.
void WriteStoreArray(const Stores& stores, Tree& node);

// The function name is only for the message: a failing element of a list is reported as
// WriteVector or WriteVector2, though it is raised here.
Tree WriteElement(const krDynParamStore& store, const Selector& selector, const wchar_t* function) {
  Tree node;
  switch (store.GetDescriptor()->GetParameterType(selector)) {
    case Type::Double:
      node.put("value", ToText(store.GetDouble(selector)));
      break;
    case Type::Double2D:
      // The dot is a path separator of the tree, so x and y become members of one object under
      // "value".
      node.put("value.x", ToText(store.GetDouble2D(selector).x));
      node.put("value.y", ToText(store.GetDouble2D(selector).y));
      break;
    case Type::Double3D:
      node.put("value.x", ToText(store.GetDouble3D(selector).x));
      node.put("value.y", ToText(store.GetDouble3D(selector).y));
      node.put("value.z", ToText(store.GetDouble3D(selector).z));
      break;
    case Type::Int:
      node.put("value", ToText(store.GetInt(selector)));
      break;
    case Type::Bool:
      node.put("value", store.GetBool(selector) ? "true" : "false");
      break;
    case Type::Store: {
      // WriteStoreArray takes stores by value in a vector, while the parameter hands out pointers,
      // so they are copied first. The element then has a "surfaces" member in place of "value".
      Stores nested;
      for (const auto& inner : store.GetStore(selector)) nested.push_back(*inner);
      WriteStoreArray(nested, node);
      break;
    }
    // Types without a case end the whole write. No file has been touched by then, as the text is
    // built first.
    default:
      Fail(function, L"not impl");
  }
  return node;
}

// An unnamed member of a JSON array.
void Append(Tree& array, const Tree& node) {
  array.push_back({"", node});
}

// A negative row stands for a parameter with one dimension, whose selector has no second position.
// Row 2 with size 3 selects {parameter, 2, 0} to {parameter, 2, 2}.
Tree WriteRow(const krDynParamStore& store, int parameter, int row, int size) {
  Tree elements;
  for (int i = 0; i < size; ++i)
    Append(elements, row < 0 ? WriteElement(store, {parameter, i}, L"WriteVector")
                             : WriteElement(store, {parameter, row, i}, L"WriteVector2"));
  return elements;
}

// A single value is the element itself, such as {"value": "5"}. A list is wrapped once more:
// {"value": [{"value": "1"}, {"value": "2"}]}. WriteStoreArray puts either one under a further
// "value", and ReadStore takes that one off again.
Tree WriteOneValue(const krDynParamStore& store, const Selector& whole) {
  const int dimensionality = store.GetDescriptor()->GetParameterDimensionality(whole);
  if (dimensionality == 0) return WriteElement(store, whole, L"WriteOneValue");
  const int size = store.GetDimensionSize(whole, 0);
  Tree elements;
  if (dimensionality == 1) {
    elements = WriteRow(store, whole.parameter, -1, size);
  } else {
    // Rows are bare arrays inside the outer one, without a "value" of their own. All are written
    // with the same second size.
    for (int i = 0; i < size; ++i)
      Append(elements, WriteRow(store, whole.parameter, i, store.GetDimensionSize(whole, 1)));
  }
  Tree node;
  node.add_child("value", elements);
  return node;
}

void WriteStoreArray(const Stores& stores, Tree& node) {
  Tree array;
  for (const krDynParamStore& store : stores) {
    const krDynParamDescriptor& descriptor = *store.GetDescriptor();
    Tree values;
    for (int i = 0; i < descriptor.GetParameterCount(); ++i) {
      Tree parameter;
      parameter.put("name", misc::ToNarrowString(descriptor.GetParameterName({i})));
      parameter.add_child("value", WriteOneValue(store, {i}));
      Append(values, parameter);
    }
    Tree surface;
    surface.put("desc", misc::ToNarrowString(descriptor.GetName()));
    surface.add_child("values", values);
    Append(array, surface);
  }
  // The tree knows no empty arrays, so an empty list is written as "surfaces": "". Reading finds a
  // section without children and adds nothing.
  node.add_child("surfaces", array);
}

std::string WriteText(const Stores& stores) {
  Tree root;
  WriteStoreArray(stores, root);
  std::ostringstream text;
  // The tree holds text only, so numbers and booleans come out in quotes. Parse turns them back
  // into values.
  write_json(text, root);
  return text.str();
}

// Reading

template <class T>
bool Parse(std::string_view text, T& value) {
  // Blanks around the text are dropped, so " 12 " is read as 12. Text that is empty or all blanks
  // is refused.
  const size_t first = text.find_first_not_of(" \t\r\n"), last = text.find_last_not_of(" \t\r\n");
  if (first == text.npos) return false;
  text = text.substr(first, last + 1 - first);
  if constexpr (std::is_same_v<T, bool>) {
    value = text == "true" || text == "1";
    // Other words are refused, "TRUE" among them. The value is false then too, so callers have to
    // go by the result.
    return value || text == "false" || text == "0";
  } else {
    return ParseNumber(text, value);
  }
}

// Reads the scalars of one element; all failures name the member that is missing or wrong.
class ElementReader {
 public:
  ElementReader(const Tree& node, const wchar_t* function) : node_(node), function_(function) {}

  template <class T>
  T Read(const char* member, const wchar_t* expected) const {
    const auto text = node_.get_optional<std::string>(member);
    // Has no value until Parse succeeds. FailReading doesn't return, so the return below gets a
    // parsed one.
    T value;
    if (!text || !Parse(*text, value))
      FailReading(function_, misc::krstring(L"expected ") + expected + L" \"" + member + L"\"");
    return value;
  }

 private:
  // Refers to the caller's node, which must outlive the reader.
  const Tree& node_;
  const wchar_t* function_;
};

void ReadStoreArray(const Tree& node, Stores& stores);

void ReadElement(const Tree& node, const Selector& selector, krDynParamStore& store,
                 const wchar_t* function) {
  const ElementReader reader(node, function);
  // Affects only the wording of messages, which name the expected type differently for single
  // values and for elements of lists.
  const bool isSingle = selector.first < 0;
  const wchar_t* coordinate = isSingle ? L"double values" : L"double";
  const Type type = store.GetDescriptor()->GetParameterType(selector);
  if (type == Type::Double) {
    store.SetDouble(selector, reader.Read<double>("value", L"double"));
  } else if (type == Type::Double2D || type == Type::Double3D) {
    const double x = reader.Read<double>("value.x", coordinate);
    const double y = reader.Read<double>("value.y", coordinate);
    if (type == Type::Double2D)
      store.SetDouble2D(selector, {x, y});
    else
      store.SetDouble3D(selector, {x, y, reader.Read<double>("value.z", coordinate)});
  } else if (type == Type::Int) {
    store.SetInt(selector, reader.Read<int>("value", L"integer"));
  } else if (type == Type::Bool) {
    store.SetBool(selector, reader.Read<bool>("value", isSingle ? L"boolean" : L"bool"));
  } else if (type == Type::Store) {
    // The nested surfaces are collected here first, so the parameter is set only when all of them
    // could be read.
    Stores nested;
    ReadStoreArray(node, nested);
    krDynParamStore::Stores pointers;
    for (const krDynParamStore& inner : nested)
      pointers.push_back(misc::MakeAutoPointer<krDynParamStore>(inner));
    store.SetStore(selector, pointers);
  } else {
    FailReading(function, L"Parameter type is not supported");
  }
}

const Tree& GetSection(const Tree& node, const char* name, const wchar_t* function) {
  const auto section = node.get_child_optional(name);
  if (!section) FailReading(function, misc::krstring(L"expected section \"") + name + L"\"");
  // The optional refers to a child inside node, so the result is valid as long as node is.
  return *section;
}

std::string GetVariable(const Tree& node, const char* name, const wchar_t* function) {
  const auto text = node.get_optional<std::string>(name);
  if (!text) FailReading(function, misc::krstring(L"expected variable \"") + name + L"\"");
  return *text;
}

void ReadOneValue(const Tree& node, const Selector& whole, krDynParamStore& store) {
  const int dimensionality = store.GetDescriptor()->GetParameterDimensionality(whole);
  if (dimensionality == 0) return ReadElement(node, whole, store, L"ReadOneValue");
  const Tree& elements = GetSection(node, "value", L"ReadOneValue");
  // The size comes from the file and is set before the elements are stored at positions 0 to size
  // - 1.
  store.SetDimensionSize(whole, 0, static_cast<int>(elements.size()));
  int first = 0;
  for (const auto& [key, element] : elements) {
    if (dimensionality == 1) {
      ReadElement(element, {whole.parameter, first}, store, L"ReadVector");
    } else {
      // The second size belongs to the whole parameter but is set with each row. In text from
      // WriteOneValue the rows are equally long, so it stays the same after the first.
      store.SetDimensionSize(whole, 1, static_cast<int>(element.size()));
      int second = 0;
      for (const auto& [innerKey, inner] : element)
        ReadElement(inner, {whole.parameter, first, second++}, store, L"ReadVector2");
    }
    ++first;
  }
}

krDynParamStore ReadStore(const Tree& node) {
  // Has to come first: the descriptor, not the file, tells the type and the dimensions of each
  // parameter that follows.
  const misc::krstring name = GetVariable(node, "desc", L"ReadStore");
  krDynParamStore store(krParametricSurfaceLib().GetDescriptor(name));
  for (const auto& [key, parameter] : GetSection(node, "values", L"ReadStore")) {
    const misc::krstring parameterName = GetVariable(parameter, "name", L"ReadParam");
    // Parameters are found by name, so their order in the file doesn't matter. One that the file
    // leaves out keeps what the new store started with.
    const Selector whole = store.GetDescriptor()->Select(parameterName, -1, -1);
    ReadOneValue(GetSection(parameter, "value", L"ReadParam"), whole, store);
  }
  return store;
}

void ReadStoreArray(const Tree& node, Stores& stores) {
  for (const auto& [key, store] : GetSection(node, "surfaces", L"ReadStoreArray"))
    stores.push_back(ReadStore(store));
}

// Counts open brackets without parsing, since the parser would already recurse for each. Brackets
// in strings don't count, and a backslash there skips the next character, so \" doesn't end the
// string. Level 200 passes, 201 doesn't. A store nested as a single value takes five levels: the
// "surfaces" array, the surface, its "values" array, the parameter and its value.
bool IsTooDeep(std::string_view text) {
  int level = 0;
  bool isInString = false;
  for (size_t i = 0; i < text.size(); ++i) {
    if (isInString && text[i] == '\\')
      ++i;
    else if (text[i] == '"')
      isInString = !isInString;
    else if (!isInString && (text[i] == '[' || text[i] == '{') && ++level > kMostLevels)
      return true;
    else if (!isInString && (text[i] == ']' || text[i] == '}'))
      --level;
  }
  return false;
}

void ReadText(const std::string& text, const misc::krstring& failure, Stores& stores) {
  if (IsTooDeep(text)) throw misc::krException(0, failure + L"nested too deeply");
  Tree root;
  try {
    std::istringstream stream(text);
    read_json(stream, root);
  } catch (const boost::property_tree::json_parser_error& error) {
    throw misc::krException(0, failure + error.message());
  }
  ReadStoreArray(root, stores);
}

// Opens newPath, but the message names path, which is the one the caller knows. The original
// exception goes along as the cause.
misc::krStdOutputStream Open(const misc::krstring& path, const misc::krstring& newPath) {
  try {
    return misc::krStdOutputStream(newPath);
  } catch (const misc::krException& cause) {
    throw misc::krException(0, path + L": cannot open file", &cause);
  }
}

}  // namespace

void krDynParamTranslator::ReadDynParamStoreArray(const misc::krstring& path, Stores& stores) {
  const misc::krstring failure =
      L"krDynParamTranslatorInt::ReadDynParamStoreArray: Error parsing JSON file: ";
  if (!misc::krFileUtils::FileExists(path)) throw misc::krException(0, failure + L"cannot open file");
  misc::krStdInputStream stream(path);
  std::string text(stream.GetSize(), '\0');
  // Cuts the text to what was really read, if that is less than the size promised. An empty file
  // skips the read, and the parser then refuses the empty text.
  if (!text.empty()) text.resize(stream.ReadCount(text.data(), text.size()));
  ReadText(text, failure, stores);
}

void krDynParamTranslator::ReadDynParamStoreArrayFromString(const misc::krstring& text, Stores& stores) {
  ReadText(misc::ToNarrowString(text),
           L"krDynParamTranslatorInt::ReadDynParamStoreArrayFromString: Error parsing JSON string: ", stores);
}

void krDynParamTranslator::WriteDynParamStoreArray(const misc::krstring& path, const Stores& stores) {
  const std::string text = WriteText(stores);
  misc::krFileReplacement file(path);
  misc::krStdOutputStream stream = Open(path, file.GetPath());
  stream.Write(text.data(), text.size());
  // Closed before Commit, so the whole text has left the stream when the new file takes the place
  // of the old one. A failure up to here skips Commit.
  stream.Close();
  file.Commit();
}

void krDynParamTranslator::WriteDynParamStoreArrayToString(misc::krstring& text, const Stores& stores) {
  text = WriteText(stores);
}
