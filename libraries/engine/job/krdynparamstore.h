// Parameters whose list isn't a class of its own but is described at run time, above all those of parametric
// surfaces.
//
// Each parameter is one value, a row of values or a table of values. Nested stores and curves are no values:
// there is one list of them. Wrong names, types and indices raise misc::krException with code 0.
#pragma once

#include <variant>
#include <vector>

#include "misc/krstring.h"
#include "nurbs/curves/krcurvarray.h"

// A parameter by its place in the descriptor, and one of its elements. -1 stands for no index.
struct krDynParamSelector {
  int parameter = 0, first = -1, second = -1;
};

// Nothing for nested stores and curves.
using krDynParamValue =
    std::variant<std::monostate, double, cadcam::krTPoint2d<double>, cadcam::krTPoint3d<double>, int, bool>;

// The names, types and defaults of parameters.
class KR_EXPORT krDynParamDescriptor {
 public:
  // The numbers are those of job files.
  enum ParameterType { Double, Double2D, Double3D, Int, Bool, Store, Curve };

  explicit krDynParamDescriptor(const misc::krstring& name) : name_(name) {}

  // Dimensionality: 0 for one value, 1 for a row, 2 for a table; others raise.
  void AddDouble(const misc::krstring& name, int dimensionality, double value);
  void AddDouble2D(const misc::krstring& name, int dimensionality, const cadcam::krTPoint2d<double>& value);
  void AddDouble3D(const misc::krstring& name, int dimensionality, const cadcam::krTPoint3d<double>& value);
  void AddInt(const misc::krstring& name, int dimensionality, int value);
  void AddBool(const misc::krstring& name, int dimensionality, bool value);
  void AddStore(const misc::krstring& name);
  void AddCurve(const misc::krstring& name);

  const misc::krstring& GetName() const { return name_; }
  int GetParameterCount() const { return static_cast<int>(parameters_.size()); }
  const misc::krstring& GetParameterName(const krDynParamSelector& s) const { return Get(s).name; }
  ParameterType GetParameterType(const krDynParamSelector& s) const { return Get(s).type; }
  int GetParameterDimensionality(const krDynParamSelector& s) const { return Get(s).dimensionality; }
  double GetDefaultDouble(const krDynParamSelector& selector) const;
  cadcam::krTPoint2d<double> GetDefaultDouble2D(const krDynParamSelector& selector) const;
  cadcam::krTPoint3d<double> GetDefaultDouble3D(const krDynParamSelector& selector) const;
  int GetDefaultInt(const krDynParamSelector& selector) const;
  bool GetDefaultBool(const krDynParamSelector& selector) const;
  // The parameter of that name.
  krDynParamSelector Select(const misc::krstring& name, int first, int second) const;

  friend bool operator==(const krDynParamDescriptor&, const krDynParamDescriptor&) = default;

 private:
  friend class krDynParamStore;
  struct Parameter {
    misc::krstring name;
    ParameterType type;
    int dimensionality;
    krDynParamValue value;
    friend bool operator==(const Parameter&, const Parameter&) = default;
  };
  void Add(const misc::krstring& name, ParameterType type, int dimensionality, const krDynParamValue& value);
  const Parameter& Get(const krDynParamSelector& selector) const;

  misc::krstring name_;
  std::vector<Parameter> parameters_;
};

// The values. A new store has the defaults, rows and tables without elements, no nested stores and no curves.
class KR_EXPORT krDynParamStore {
 public:
  using Stores = std::vector<misc::krAutoPointer<krDynParamStore>>;

  explicit krDynParamStore(const krDynParamDescriptor& descriptor);
  // Copies have nested stores of their own.
  krDynParamStore(const krDynParamStore& other);
  krDynParamStore& operator=(const krDynParamStore& other);
  // Curves and nested stores don't count.
  bool operator==(const krDynParamStore& other) const;

  const misc::krAutoPointer<const krDynParamDescriptor>& GetDescriptor() const { return descriptor_; }

  double GetDouble(const krDynParamSelector& selector) const;
  const cadcam::krTPoint2d<double>& GetDouble2D(const krDynParamSelector& selector) const;
  const cadcam::krTPoint3d<double>& GetDouble3D(const krDynParamSelector& selector) const;
  int GetInt(const krDynParamSelector& selector) const;
  bool GetBool(const krDynParamSelector& selector) const;
  void SetDouble(const krDynParamSelector& selector, double value);
  void SetDouble2D(const krDynParamSelector& selector, const cadcam::krTPoint2d<double>& value);
  void SetDouble3D(const krDynParamSelector& selector, const cadcam::krTPoint3d<double>& value);
  void SetInt(const krDynParamSelector& selector, int value);
  void SetBool(const krDynParamSelector& selector, bool value);

  // Dimension 0 counts the elements of a row or the rows of a table, dimension 1 the columns. Elements that
  // stay keep their values, new ones have the default. A size below 0 counts as 0.
  int GetDimensionSize(const krDynParamSelector& selector, int dimension) const;
  void SetDimensionSize(const krDynParamSelector& selector, int dimension, int size);

  krCurvArray GetCurve(const krDynParamSelector& selector) const;
  void SetCurve(const krDynParamSelector& selector, const krCurvArray& curves);
  Stores GetStore(const krDynParamSelector& selector) const;  // copies
  // The stores stay shared with whoever has the pointers: changes through them reach this store. A store that
  // would contain itself raises.
  void SetStore(const krDynParamSelector& selector, const Stores& stores);

 private:
  struct Parameter {
    int sizes[2] = {0, 0};
    std::vector<krDynParamValue> elements;  // row by row
    Stores stores;
    krCurvArray curves;
  };
  size_t GetPlace(const krDynParamSelector& selector) const;
  template <class T>
  const T& GetElement(const krDynParamSelector& selector) const;
  template <class T>
  void SetElement(const krDynParamSelector& selector, const T& value);
  // The parameter's place; raises for another type.
  size_t Find(const krDynParamSelector& selector, krDynParamDescriptor::ParameterType type,
              const wchar_t* failure) const;
  bool Contains(const krDynParamStore& other) const;

  misc::krAutoPointer<const krDynParamDescriptor> descriptor_;
  std::vector<Parameter> parameters_;
};
