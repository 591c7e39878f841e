// Configuration: named values, grouped by company, product and section.
//
// A host may keep the library's values itself (see krwinregorcustomparamstorage.h). The library's own groups
// have the company "KR" and the product "tpengine". A store is used by one thread at a time.
#pragma once

#include <cstdint>
#include <vector>

#include "misc/krexception.h"

// X(name, type, type of the argument) for each type of value. "Long" has 32 bits everywhere.
#define KR_PARAM_STORAGE_TYPES(X)                      \
  X(Bool, bool, bool)                                  \
  X(Float, float, float)                               \
  X(Double, double, double)                            \
  X(String, ::misc::krstring, const ::misc::krstring&) \
  X(Int, int32_t, int32_t)                             \
  X(UInt, uint32_t, uint32_t)                          \
  X(Int64, int64_t, int64_t)                           \
  X(UInt64, uint64_t, uint64_t)                        \
  X(Long, int32_t, int32_t)                            \
  X(ULong, uint32_t, uint32_t)                         \
  X(Short, int16_t, int16_t)                           \
  X(UShort, uint16_t, uint16_t)                        \
  X(Char, int8_t, int8_t)                              \
  X(UChar, uint8_t, uint8_t)

namespace misc {

class KR_EXPORT krParamStorage {
 public:
  krParamStorage(const krstring& company, const krstring& product, const krstring& section);
  virtual ~krParamStorage();

  virtual void SetCompany(const krstring& company) { company_ = company; }
  virtual const krstring& GetCompany() const { return company_; }
  virtual void SetProduct(const krstring& product) { product_ = product; }
  virtual const krstring& GetProduct() const { return product_; }
  virtual void SetSection(const krstring& section) { section_ = section; }
  virtual const krstring& GetSection() const { return section_; }

  // For each type: WriteInt(name, value), ReadInt(name), which raises when there is no such value, and
  // ReadInt(name, default).
#define KR_DECLARE(Name, Type, Argument)                              \
  virtual void Write##Name(const krstring& name, Argument value) = 0; \
  virtual Type Read##Name(const krstring& name) = 0;                  \
  virtual Type Read##Name(const krstring& name, Argument defaultValue) = 0;
  KR_PARAM_STORAGE_TYPES(KR_DECLARE)
#undef KR_DECLARE

  // The sections below this one, and the names of the values in it. In the user's settings a text has a
  // second value, its length. In environment variables these two raise, and so do deletions and bytes.
  virtual std::vector<krstring> EnumerateSections() = 0;
  virtual std::vector<krstring> EnumerateParams() = 0;
  virtual void DeleteSection(const krstring& name) = 0;
  virtual void DeleteParam(const krstring& name) = 0;
  virtual std::vector<uint8_t> ReadBinary(const krstring& name) = 0;
  virtual void WriteBinary(const krstring& name, const void* data, uint32_t size) = 0;

 private:
  krstring company_;
  krstring product_;
  krstring section_;
};

enum class krParamStorageError : uint32_t { Open, Read, Write, Delete };

class KR_EXPORT krParamStorageException : public krExceptionOf<krParamStorageException> {
 public:
  krParamStorageException(krParamStorageError kind, const krstring& detail);
  krParamStorageError GetKind() const { return kind_; }
  const krstring& GetDetail() const { return detail_; }

 private:
  krParamStorageError kind_;
  krstring detail_;
};

}  // namespace misc
