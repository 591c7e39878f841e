// Makes the key of a cached result: a digest of everything that the result depends on.
//
//   misc::krKeyExtractor key;
//   key << tolerance << space;
//   key.SaveWideString(name);
//   const misc::krstring text = key.GetKey();
//
// It is an archive of Boost's serialization library, so that whatever can be saved can be part of a key.
// Every plain value is a piece of its own: the key also depends on how the data are cut. Programs that use it
// also link boost_serialization.
#pragma once

#include <boost/archive/detail/common_oarchive.hpp>
#include <boost/archive/detail/register_archive.hpp>
#include <type_traits>

#include "misc/krstring.h"
#include "misc/settings/krsha1.h"

namespace misc {

class KR_EXPORT krKeyExtractor : public boost::archive::detail::common_oarchive<krKeyExtractor> {
 public:
  // 40 upper-case hexadecimal digits for all that was saved so far.
  krstring GetKey() const { return context_.ToHexString(); }

  // One piece, also when it is empty.
  void save_binary(const void* data, size_t size) { context_.Calc(data, size); }
  // The text in the narrow code page, as one piece.
  krKeyExtractor& SaveWideString(const krstring& text) {
    const std::string narrow = ToNarrowString(text);
    save_binary(narrow.data(), narrow.size());
    return *this;
  }

  // The rest is for the serialization library. Plain values, and the numbers that it gives to objects and to
  // classes that it refers to, count; its other records don't.
  template <class T>
    requires std::is_convertible_v<const T&, uint64_t>
  void save(const T& value) {
    save_binary(&value, sizeof value);
  }
  template <class T>
  void save_override(const T& value) {
    common_oarchive::save_override(value);
  }
  void save_override(const boost::archive::version_type&) {}
  void save_override(const boost::archive::class_id_type&) {}
  void save_override(const boost::archive::class_name_type&) {}
  void save_override(const boost::archive::tracking_type&) {}

 private:
  krSha1 context_;
};

}  // namespace misc

BOOST_SERIALIZATION_REGISTER_ARCHIVE(misc::krKeyExtractor)
