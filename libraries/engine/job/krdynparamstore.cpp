/*
 * Keeps parameters in two halves: a descriptor that fixes name, type, number of dimensions and
 * default, and a store that holds the values. Select turns a name into a selector, which the store
 * checks against its descriptor to find the element. Lists and tables need SetDimensionSize before
 * their elements can be read or set. Numbers, points and flags lie in a flat vector of elements,
 * while curves and nested stores have containers and accessors of their own. Misuse raises
 * krException through Fail.
 */
#include "engine/job/krdynparamstore.h"

#include <algorithm>

using Point2 = cadcam::krTPoint2d<double>;
using Point3 = cadcam::krTPoint3d<double>;

namespace {

// Sizes also come from files: one number there must not take all memory.
constexpr int64_t kMostElements = 10'000'000;

[[noreturn]] void Fail(const misc::krstring& text) {
  throw misc::krException(0, text);
}

// Returns a reference into the variant, const or not as the argument is, so that SetElement can
// assign through it. The type must match exactly: an int parameter can't be read as a double.
template <class T, class Value>
auto& GetAs(Value& value, const misc::krstring& name) {
  auto* result = std::get_if<T>(&value);
  if (!result) Fail(L"The parameter \"" + name + L"\" has another type");
  return *result;
}

}  // namespace

void krDynParamDescriptor::Add(const misc::krstring& name, ParameterType type, int dimensionality,
                               const krDynParamValue& value) {
  // 0 stands for a single value, 1 for a list, 2 for a table; a store keeps no more than two
  // sizes.
  if (dimensionality < 0 || dimensionality > 2) Fail(L"unsupported dimensionality");
  parameters_.push_back({name, type, dimensionality, value});
}

void krDynParamDescriptor::AddDouble(const misc::krstring& name, int dimensionality, double value) {
  Add(name, Double, dimensionality, value);
}
void krDynParamDescriptor::AddDouble2D(const misc::krstring& name, int dimensionality, const Point2& value) {
  Add(name, Double2D, dimensionality, value);
}
void krDynParamDescriptor::AddDouble3D(const misc::krstring& name, int dimensionality, const Point3& value) {
  Add(name, Double3D, dimensionality, value);
}
void krDynParamDescriptor::AddInt(const misc::krstring& name, int dimensionality, int value) {
  Add(name, Int, dimensionality, value);
}
void krDynParamDescriptor::AddBool(const misc::krstring& name, int dimensionality, bool value) {
  Add(name, Bool, dimensionality, value);
}
// There is no default to give, so the element is a monostate, and the getters for numbers, points
// and flags raise on it. The same goes for curves.
void krDynParamDescriptor::AddStore(const misc::krstring& name) {
  Add(name, Store, 0, std::monostate());
}
void krDynParamDescriptor::AddCurve(const misc::krstring& name) {
  Add(name, Curve, 0, std::monostate());
}

// The reference points into the vector of parameters, so a later Add may invalidate it.
const krDynParamDescriptor::Parameter& krDynParamDescriptor::Get(const krDynParamSelector& selector) const {
  if (selector.parameter < 0 || selector.parameter >= GetParameterCount())
    Fail(L"\"" + name_ + L"\" has no parameter " + misc::ToString(selector.parameter));
  return parameters_[static_cast<size_t>(selector.parameter)];
}

// The default belongs to the parameter as a whole: the element indices of the selector play no
// part here or in the getters below.
double krDynParamDescriptor::GetDefaultDouble(const krDynParamSelector& selector) const {
  return GetAs<double>(Get(selector).value, Get(selector).name);
}
Point2 krDynParamDescriptor::GetDefaultDouble2D(const krDynParamSelector& selector) const {
  return GetAs<Point2>(Get(selector).value, Get(selector).name);
}
Point3 krDynParamDescriptor::GetDefaultDouble3D(const krDynParamSelector& selector) const {
  return GetAs<Point3>(Get(selector).value, Get(selector).name);
}
int krDynParamDescriptor::GetDefaultInt(const krDynParamSelector& selector) const {
  return GetAs<int>(Get(selector).value, Get(selector).name);
}
bool krDynParamDescriptor::GetDefaultBool(const krDynParamSelector& selector) const {
  return GetAs<bool>(Get(selector).value, Get(selector).name);
}

// The first parameter of that name wins. The indices are passed on unchecked; GetPlace judges them
// when the selector is used on a store. No return follows the loop because Fail doesn't come back.
krDynParamSelector krDynParamDescriptor::Select(const misc::krstring& name, int first, int second) const {
  for (int i = 0; i < GetParameterCount(); ++i)
    if (parameters_[static_cast<size_t>(i)].name == name) return {i, first, second};
  Fail(L"\"" + name_ + L"\" has no parameter \"" + name + L"\"");
}

krDynParamStore::krDynParamStore(const krDynParamDescriptor& descriptor)
    : descriptor_(misc::MakeAutoPointer<const krDynParamDescriptor>(descriptor)),
      parameters_(descriptor.parameters_.size()) {
  // Single values can be used at once with their default. Lists and tables get their elements from
  // SetDimensionSize.
  for (size_t i = 0; i < parameters_.size(); ++i)
    if (descriptor.parameters_[i].dimensionality == 0)
      parameters_[i].elements.push_back(descriptor.parameters_[i].value);
}

// The descriptor is shared, as it is const. Nested stores are copied through this same
// constructor, level by level; otherwise a change to a nested store of the copy would show up in
// the original.
krDynParamStore::krDynParamStore(const krDynParamStore& other)
    : descriptor_(other.descriptor_), parameters_(other.parameters_) {
  for (Parameter& parameter : parameters_)
    for (auto& store : parameter.stores) store = misc::MakeAutoPointer<krDynParamStore>(*store);
}

krDynParamStore& krDynParamStore::operator=(const krDynParamStore& other) {
  // Copying first means that a failure leaves this store as it was, and that other may be this
  // store or one nested in it. The old parameters go away with the copy.
  krDynParamStore copy = other;
  descriptor_ = copy.descriptor_;
  parameters_.swap(copy.parameters_);
  return *this;
}

bool krDynParamStore::operator==(const krDynParamStore& other) const {
  // The descriptors must be compared first: std::equal gets no end for the second range and relies
  // on both stores having equally many parameters.
  return *descriptor_ == *other.descriptor_ &&
         std::equal(parameters_.begin(), parameters_.end(), other.parameters_.begin(),
                    [](const Parameter& a, const Parameter& b) {
                      return std::equal(a.sizes, a.sizes + 2, b.sizes) && a.elements == b.elements;
                    });
}

// The element's place among those of its parameter.
size_t krDynParamStore::GetPlace(const krDynParamSelector& selector) const {
  const auto& description = descriptor_->Get(selector);
  const auto [rows, columns] = parameters_[static_cast<size_t>(selector.parameter)].sizes;
  const auto [parameter, first, second] = selector;
  const bool hasFirst = description.dimensionality > 0, hasSecond = description.dimensionality > 1;
  // An index that the parameter doesn't use must be exactly -1. In a list of 3 elements, (2, -1)
  // is found, while (2, 0) and (3, -1) raise.
  const bool isThere = (hasFirst ? first >= 0 && first < rows : first == -1) &&
                       (hasSecond ? second >= 0 && second < columns : second == -1);
  if (!isThere)
    Fail(L"The parameter \"" + description.name + L"\" has no element " + misc::ToString(first) + L", " +
         misc::ToString(second));
  if (!hasFirst) return 0;
  // Tables lie row by row: with 4 columns, element (2, 1) is at 2 * 4 + 1 = 9. The casts come
  // before the product so that it isn't computed in int.
  return hasSecond ? static_cast<size_t>(first) * static_cast<size_t>(columns) + static_cast<size_t>(second)
                   : static_cast<size_t>(first);
}

template <class T>
const T& krDynParamStore::GetElement(const krDynParamSelector& selector) const {
  // GetPlace also checks the parameter's number, so it has to run before the vectors are indexed.
  // The reference returned ends its life when SetDimensionSize replaces the elements.
  const size_t place = GetPlace(selector);
  return GetAs<T>(parameters_[static_cast<size_t>(selector.parameter)].elements[place],
                  descriptor_->GetParameterName(selector));
}
template <class T>
void krDynParamStore::SetElement(const krDynParamSelector& selector, const T& value) {
  const size_t place = GetPlace(selector);
  // Assigning through GetAs keeps the type that the element already holds; a value of another type
  // raises and changes nothing.
  GetAs<T>(parameters_[static_cast<size_t>(selector.parameter)].elements[place],
           descriptor_->GetParameterName(selector)) = value;
}

double krDynParamStore::GetDouble(const krDynParamSelector& selector) const {
  return GetElement<double>(selector);
}
const Point2& krDynParamStore::GetDouble2D(const krDynParamSelector& selector) const {
  return GetElement<Point2>(selector);
}
const Point3& krDynParamStore::GetDouble3D(const krDynParamSelector& selector) const {
  return GetElement<Point3>(selector);
}
int krDynParamStore::GetInt(const krDynParamSelector& selector) const {
  return GetElement<int>(selector);
}
bool krDynParamStore::GetBool(const krDynParamSelector& selector) const {
  return GetElement<bool>(selector);
}
void krDynParamStore::SetDouble(const krDynParamSelector& selector, double value) {
  SetElement(selector, value);
}
void krDynParamStore::SetDouble2D(const krDynParamSelector& selector, const Point2& value) {
  SetElement(selector, value);
}
void krDynParamStore::SetDouble3D(const krDynParamSelector& selector, const Point3& value) {
  SetElement(selector, value);
}
void krDynParamStore::SetInt(const krDynParamSelector& selector, int value) {
  SetElement(selector, value);
}
void krDynParamStore::SetBool(const krDynParamSelector& selector, bool value) {
  SetElement(selector, value);
}

int krDynParamStore::GetDimensionSize(const krDynParamSelector& selector, int dimension) const {
  const auto& description = descriptor_->Get(selector);
  // This relies on the order of ParameterType: whatever stands from Store on has no dimensions.
  if (description.type >= krDynParamDescriptor::Store)
    Fail(L"krDynParamStoreInt::GetDimensionSize: Curve parameter cannot have dimension other that 0");
  if (dimension < 0 || dimension >= description.dimensionality)
    Fail(L"The parameter \"" + description.name + L"\" has no dimension " + misc::ToString(dimension));
  return parameters_[static_cast<size_t>(selector.parameter)].sizes[dimension];
}

// Builds a new vector, copies the part that the old and new sizes have in common, then swaps it
// in. Tables are sized one dimension at a time: from 0 by 0, 5 rows still give no elements, and 3
// columns then give 15.
void krDynParamStore::SetDimensionSize(const krDynParamSelector& selector, int dimension, int size) {
  const auto& description = descriptor_->Get(selector);
  if (description.type >= krDynParamDescriptor::Store)
    Fail(L"krDynParamStoreInt::SetDimensionSize: Curve parameter does not support dimensions");
  if (dimension < 0 || dimension >= description.dimensionality)
    Fail(L"The parameter \"" + description.name + L"\" has no dimension " + misc::ToString(dimension));
  Parameter& parameter = parameters_[static_cast<size_t>(selector.parameter)];
  int sizes[2] = {parameter.sizes[0], parameter.sizes[1]};
  sizes[dimension] = std::max(size, 0);
  const bool isTable = description.dimensionality == 2;
  // A list is treated as a table with one column, so its second size never enters the product and
  // the copying below serves both.
  const int64_t oldColumns = isTable ? parameter.sizes[1] : 1, columns = isTable ? sizes[1] : 1;
  // The product is computed in 64 bits, where two int sizes can't overflow. 10000 rows by 1000
  // columns are just allowed, one more row raises.
  if (sizes[0] * columns > kMostElements)
    Fail(L"The parameter \"" + description.name + L"\" would have too many elements");

  // Every element starts with the default, so what a larger size adds is defined. Elements cut off
  // by a smaller size are lost and come back as defaults.
  std::vector<krDynParamValue> elements(static_cast<size_t>(sizes[0] * columns), description.value);
  // Rows start at different places once the columns change: going from 2 by 3 to 2 by 2, row 1
  // moves from place 3 to place 2 and loses its last element.
  for (int64_t row = 0; row < std::min(sizes[0], parameter.sizes[0]); ++row)
    std::copy_n(parameter.elements.begin() + row * oldColumns, std::min(columns, oldColumns),
                elements.begin() + row * columns);
  // The parameter is touched only now, after everything that can raise. Elements and size must
  // change together, since GetPlace checks indices against the sizes alone.
  parameter.elements.swap(elements);
  parameter.sizes[dimension] = sizes[dimension];
}

// Lets through one type only and returns the index into parameters_. Element indices of the
// selector are ignored, as curves and stores are read and set as a whole.
size_t krDynParamStore::Find(const krDynParamSelector& selector, krDynParamDescriptor::ParameterType type,
                             const wchar_t* failure) const {
  if (descriptor_->GetParameterType(selector) != type) Fail(failure);
  return static_cast<size_t>(selector.parameter);
}

krCurvArray krDynParamStore::GetCurve(const krDynParamSelector& selector) const {
  return parameters_[Find(selector, krDynParamDescriptor::Curve,
                          L"krDynParamStoreInt::GetCurve: GetCurve called on parameter that is not a curve "
                          L"type")]
      .curves;
}

void krDynParamStore::SetCurve(const krDynParamSelector& selector, const krCurvArray& curves) {
  parameters_[Find(selector, krDynParamDescriptor::Curve,
                   L"krDynParamStoreInt::SetCurve: SetCurve called on parameter that is not a curve type")]
      .curves = curves;
}

krDynParamStore::Stores krDynParamStore::GetStore(const krDynParamSelector& selector) const {
  Stores copies =
      parameters_[Find(selector, krDynParamDescriptor::Store,
                       L"krDynParamStoreInt::GetStore: GetStore called on parameter that is not a "
                       L"store type")]
          .stores;
  // The caller gets stores of its own: changes to them reach this store only through SetStore.
  for (auto& store : copies) store = misc::MakeAutoPointer<krDynParamStore>(*store);
  return copies;
}

void krDynParamStore::SetStore(const krDynParamSelector& selector, const Stores& stores) {
  const size_t place =
      Find(selector, krDynParamDescriptor::Store,
           L"krDynParamStoreInt::SetStore: SetStore called on parameter that is not a store type");
  // A cycle would make copying and Contains recurse without end. All stores are checked before the
  // assignment, so a refused list leaves the old one in place.
  for (const auto& store : stores)
    if (store->Contains(*this)) Fail(L"krDynParamStoreInt::SetStore: A store can't contain itself");
  parameters_[place].stores = stores;
}

// Goes by identity, not by equal content: a copy of this store may be nested in it, the store
// itself may not. The search goes down through all levels and counts the starting store too, which
// is how SetStore refuses a store that is put directly into itself.
bool krDynParamStore::Contains(const krDynParamStore& other) const {
  if (this == &other) return true;
  for (const Parameter& parameter : parameters_)
    for (const auto& store : parameter.stores)
      if (store->Contains(other)) return true;
  return false;
}
