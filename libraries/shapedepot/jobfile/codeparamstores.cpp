// Parameter stores: the description of their parameters, then the values of each.
#include "shapedepot/jobfile/jobformat.h"
#include "shapedepot/jobfile/krbininput.h"
#include "shapedepot/jobfile/krbinoutput.h"

namespace {

using Descriptor = krDynParamDescriptor;
using Store = krDynParamStore;
using Point2 = cadcam::krTPoint2d<double>;
using Point3 = cadcam::krTPoint3d<double>;

[[noreturn]] void Fail(const wchar_t* text) {
  throw misc::krException(0, text);
}

}  // namespace

void krBinOutput::Code(const krDynParamStores& stores) {
  // The count goes out as int32_t, the type that the reader takes. Stores in this list are the
  // outermost and have depth 1.
  List<int32_t>(stores, [&](const Store& store) { CodeStore(store, 1); });
}

// Writes type, dimensionality, name and default value for each parameter. Stores and curves have
// no default, so after their name the next parameter follows at once.
void krBinOutput::CodeDescriptor(const Descriptor& descriptor) {
  CodeAll(descriptor.GetName(), descriptor.GetParameterCount());
  for (krDynParamSelector s; s.parameter < descriptor.GetParameterCount(); ++s.parameter) {
    const Descriptor::ParameterType type = descriptor.GetParameterType(s);
    CodeAll(static_cast<uint8_t>(type), descriptor.GetParameterDimensionality(s),
            descriptor.GetParameterName(s));
    if (type == Descriptor::Double) Code(descriptor.GetDefaultDouble(s));
    if (type == Descriptor::Double2D) Code(descriptor.GetDefaultDouble2D(s));
    if (type == Descriptor::Double3D) Code(descriptor.GetDefaultDouble3D(s));
    if (type == Descriptor::Int) Code(descriptor.GetDefaultInt(s));
    if (type == Descriptor::Bool) Code(descriptor.GetDefaultBool(s));
  }
}

// Writes the dimensionality, then the sizes, then the values row by row. A parameter of 2 rows and
// 3 columns gives 2, 2, 3 and six values; a single value gives 0 and itself. The getter is passed
// in, so one template covers five types.
template <class T>
void krBinOutput::CodeValues(const Store& store, int parameter,
                             T (Store::*get)(const krDynParamSelector&) const) {
  const krDynParamSelector whole{parameter};
  const int dimensionality = store.GetDescriptor()->GetParameterDimensionality(whole);
  Code(dimensionality);
  if (dimensionality == 0) return Code((store.*get)(whole));
  const int rows = store.GetDimensionSize(whole, 0);
  Code(rows);
  if (dimensionality == 1) {
    for (int i = 0; i < rows; ++i) Code((store.*get)({parameter, i}));
    return;
  }
  const int columns = store.GetDimensionSize(whole, 1);
  Code(columns);
  for (int i = 0; i < rows; ++i)
    for (int j = 0; j < columns; ++j) Code((store.*get)({parameter, i, j}));
}

// The values follow the description in the same order and without names, since the reader walks
// the description that it has just read. Inner stores bring descriptions of their own and count
// one level deeper; level 101 raises.
void krBinOutput::CodeStore(const Store& store, int depth) {
  RequireShallow(depth);
  const Descriptor& descriptor = *store.GetDescriptor();
  CodeDescriptor(descriptor);
  for (int i = 0; i < descriptor.GetParameterCount(); ++i) {
    switch (descriptor.GetParameterType({i})) {
      case Descriptor::Double:
        CodeValues(store, i, &Store::GetDouble);
        break;
      case Descriptor::Double2D:
        CodeValues(store, i, &Store::GetDouble2D);
        break;
      case Descriptor::Double3D:
        CodeValues(store, i, &Store::GetDouble3D);
        break;
      case Descriptor::Int:
        CodeValues(store, i, &Store::GetInt);
        break;
      case Descriptor::Bool:
        CodeValues(store, i, &Store::GetBool);
        break;
      case Descriptor::Store:
        List<int32_t>(store.GetStore({i}), [&](const auto& inner) { CodeStore(*inner, depth + 1); });
        break;
      case Descriptor::Curve:
        Code(store.GetCurve({i}));
        break;
    }
  }
}

// Appends to what the list already holds. A count of 0 or below adds nothing.
void krBinInput::Code(krDynParamStores& stores) {
  for (auto count = Read<int32_t>(); count > 0; --count) stores.push_back(ReadStore(1));
}

Descriptor krBinInput::ReadDescriptor() {
  Descriptor descriptor(Read<misc::krstring>());
  for (auto count = Read<int32_t>(); count > 0; --count) {
    // The three reads are separate statements because the order in which function arguments are
    // evaluated isn't fixed. Each call below therefore holds one read at most, that of the default
    // value.
    const auto type = Read<uint8_t>();
    const auto dimensionality = Read<int32_t>();
    const auto name = Read<misc::krstring>();
    switch (type) {
      case Descriptor::Double:
        descriptor.AddDouble(name, dimensionality, Read<double>());
        break;
      case Descriptor::Double2D:
        descriptor.AddDouble2D(name, dimensionality, Read<Point2>());
        break;
      case Descriptor::Double3D:
        descriptor.AddDouble3D(name, dimensionality, Read<Point3>());
        break;
      case Descriptor::Int:
        descriptor.AddInt(name, dimensionality, Read<int32_t>());
        break;
      case Descriptor::Bool:
        descriptor.AddBool(name, dimensionality, Read<bool>());
        break;
      case Descriptor::Store:
        descriptor.AddStore(name);
        break;
      case Descriptor::Curve:
        descriptor.AddCurve(name);
        break;
      default:
        // The size of the default depends on the type, so with an unknown one the place of the
        // next parameter can't be found.
        Fail(L"not impl");
    }
  }
  return descriptor;
}

// The store gets its size only when the values are there: sizes alone could take all memory.
template <class T>
void krBinInput::ReadValues(Store& store, int parameter, void (Store::*set)(const krDynParamSelector&, T)) {
  const krDynParamSelector whole{parameter};
  const auto dimensionality = Read<int32_t>();
  // The dimensionality stands in the file twice, in the description and before the values, and the
  // two must agree.
  if (dimensionality != store.GetDescriptor()->GetParameterDimensionality(whole))
    Fail(L"unsupported dimensionality");
  if (dimensionality == 0) return (store.*set)(whole, Read<std::decay_t<T>>());
  // Rows are read before columns, as declarators are evaluated from left to right. The sizes are
  // held in 64 bits for their product: 100,000 by 100,000 would overflow 32.
  const int64_t rows = Read<int32_t>(), columns = dimensionality == 2 ? Read<int32_t>() : 1;
  if (rows < 0 || columns < 0) Fail(L"A parameter has a size below 0");

  std::vector<std::decay_t<T>> values;
  for (int64_t i = 0; i < rows * columns; ++i) values.push_back(Read<std::decay_t<T>>());
  store.SetDimensionSize(whole, 0, static_cast<int>(rows));
  if (dimensionality == 2) store.SetDimensionSize(whole, 1, static_cast<int>(columns));
  // Turns the flat index back into row and column: with 3 columns, value 4 goes to row 1, column
  // 1. Without columns the loop doesn't run, so nothing is divided by 0.
  for (int64_t i = 0; i < rows * columns; ++i) {
    krDynParamSelector s{parameter, static_cast<int>(i / columns)};
    if (dimensionality == 2) s.second = static_cast<int>(i % columns);
    (store.*set)(s, values[static_cast<size_t>(i)]);
  }
}

// Mirrors CodeStore: the description first, then the values in its order. The depth is checked
// before anything is read, which bounds the recursion through inner stores.
Store krBinInput::ReadStore(int depth) {
  RequireShallow(depth);
  Store store(ReadDescriptor());
  for (int i = 0; i < store.GetDescriptor()->GetParameterCount(); ++i) {
    switch (store.GetDescriptor()->GetParameterType({i})) {
      case Descriptor::Double:
        ReadValues(store, i, &Store::SetDouble);
        break;
      case Descriptor::Double2D:
        ReadValues(store, i, &Store::SetDouble2D);
        break;
      case Descriptor::Double3D:
        ReadValues(store, i, &Store::SetDouble3D);
        break;
      case Descriptor::Int:
        ReadValues(store, i, &Store::SetInt);
        break;
      case Descriptor::Bool:
        ReadValues(store, i, &Store::SetBool);
        break;
      case Descriptor::Store: {
        Store::Stores inner;
        for (auto count = Read<int32_t>(); count > 0; --count)
          inner.push_back(misc::MakeAutoPointer<Store>(ReadStore(depth + 1)));
        // The inner stores are collected first and handed over as one list, which may be empty.
        store.SetStore({i}, inner);
        break;
      }
      case Descriptor::Curve:
        store.SetCurve({i}, Read<krCurvArray>());
        break;
    }
  }
  return store;
}
