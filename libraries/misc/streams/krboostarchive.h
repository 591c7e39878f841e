// Archives of Boost's serialization library over the library's own streams: values are coded as in all of its
// binary files.
//
// They are for files that the library itself has written: Boost trusts the class numbers that it reads.
// Programs that use them also link boost_serialization.
#pragma once

#include <boost/archive/detail/common_iarchive.hpp>
#include <boost/archive/detail/common_oarchive.hpp>
#include <boost/serialization/collection_size_type.hpp>
#include <boost/serialization/split_free.hpp>
#include <boost/serialization/version.hpp>
#include <memory>
#include <unordered_map>

#include "misc/krautopointer.h"
#include "misc/krexception.h"
#include "misc/streams/krbasictypes.h"

namespace misc {

// What a file holds of the owners of an object: auto pointers that shared it share it again. The number is
// not theirs, for it is found by loading them.
struct krArchivedOwners {
  uint32_t count = UINT32_MAX;

  template <class Archive>
  void serialize(Archive& archive, unsigned int version) {
    if (version >= 1) archive & count;
  }
};

class KR_EXPORT krBOBoostArchive : public boost::archive::detail::common_oarchive<krBOBoostArchive> {
 public:
  explicit krBOBoostArchive(krBinOutputStream& stream) : basic_(stream) {}

  krBOBasicTypes& GetBasicTypes() { return basic_; }

  // The rest is for the serialization library.
  template <class T>
    requires std::is_convertible_v<const T&, uint64_t>
  void save(const T& value) {
    save_binary(&value, sizeof value);
  }
  void save_binary(const void* data, size_t size) { basic_.GetStream().Write(data, size); }
  template <class T>
  void save_override(const T& value) {
    common_oarchive::save_override(value);
  }
  void save_override(const boost::archive::class_id_optional_type&) {}  // never needed for reading
  void save_override(const boost::archive::class_name_type& name);

 private:
  template <class T>
  friend void save(krBOBoostArchive& archive, const krAutoPointer<T>& pointer, unsigned int);

  krBOBasicTypes basic_;
  std::unordered_map<const void*, krArchivedOwners> owners_;  // by object; their addresses tell them apart
};

class KR_EXPORT krBIBoostArchive : public boost::archive::detail::common_iarchive<krBIBoostArchive> {
 public:
  // The version is that of the binary format in which the objects were stored.
  explicit krBIBoostArchive(krBinInputStream& stream, uint32_t version = krBinaryVersion::Current,
                            const krBinaryWidths& widths = {})
      : basic_(stream, widths), version_(version) {}

  krBIBasicTypes& GetBasicTypes() { return basic_; }
  uint32_t GetVersion() const { return version_; }

  // The rest is for the serialization library.
  template <class T>
    requires std::is_convertible_v<const T&, uint64_t>
  void load(T& value) {
    if constexpr (std::is_same_v<T, bool> || std::is_same_v<T, boost::archive::tracking_type>) {
      value = T(basic_.Read<bool>());
    } else if constexpr (std::is_same_v<T, boost::serialization::collection_size_type>) {
      value = T(basic_.ReadSize());
    } else {
      load_binary(&value, sizeof value);
    }
  }
  void load_binary(void* data, size_t size) { basic_.ReadBytes(data, size); }
  template <class T>
  void load_override(T& value) {
    common_iarchive::load_override(value);
  }
  void load_override(boost::archive::class_id_optional_type&) {}
  void load_override(boost::archive::class_name_type& name);

 private:
  template <class T>
  friend void load(krBIBoostArchive& archive, krAutoPointer<T>& pointer, unsigned int version);

  krBIBasicTypes basic_;
  uint32_t version_;
  // Until the archive ends: the records of owners, and for each object an auto pointer that others share.
  std::unordered_map<const void*, std::shared_ptr<void>> loaded_;
};

template <class Archive, class T>
void serialize(Archive& archive, krAutoPointer<T>& pointer, unsigned int version) {
  boost::serialization::split_free(archive, pointer, version);
}

template <class T>
void save(krBOBoostArchive& archive, const krAutoPointer<T>& pointer, unsigned int) {
  const T* const object = pointer.Get();
  archive << object;
  if (!object) return;
  const krArchivedOwners* const owners = &archive.owners_[object];
  archive << owners;
}

// The first files had no record of the owners.
template <class T>
void load(krBIBoostArchive& archive, krAutoPointer<T>& pointer, unsigned int version) {
  pointer = {};
  T* object = nullptr;
  archive >> object;
  if (!object) return;
  auto& first = archive.loaded_[object];
  if (!first) first = std::make_shared<krAutoPointer<T>>(object);
  pointer = *std::static_pointer_cast<krAutoPointer<T>>(first);
  if (version == 0) return;
  krArchivedOwners* owners = nullptr;
  archive >> owners;
  if (!owners) throw krException(0, L"null data deserialized for non null autopointer");
  auto& kept = archive.loaded_[owners];
  if (!kept) kept.reset(owners);
}

}  // namespace misc

BOOST_CLASS_VERSION(misc::krArchivedOwners, 1)
