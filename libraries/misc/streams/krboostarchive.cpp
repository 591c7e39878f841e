/*
 * Supplies what Boost needs compiled once for these archives, the serializer maps, and stores
 * class names as a length and characters without a terminator.
 */
#include "misc/streams/krboostarchive.h"

#include <boost/archive/archive_exception.hpp>
#include <boost/archive/impl/archive_serializer_map.ipp>

template class boost::archive::detail::archive_serializer_map<misc::krBOBoostArchive>;
template class boost::archive::detail::archive_serializer_map<misc::krBIBoostArchive>;

namespace misc {

void krBOBoostArchive::save_override(const boost::archive::class_name_type& name) {
  basic_.Write<uint64_t>(name.size());
  save_binary(name.t, name.size());
}

void krBIBoostArchive::load_override(boost::archive::class_name_type& name) {
  using boost::archive::archive_exception;
  const uint64_t size = basic_.ReadSize();
  // The limit is checked before loading and leaves room for the terminating zero.
  if (size >= BOOST_SERIALIZATION_MAX_KEY_SIZE)
    throw archive_exception(archive_exception::invalid_class_name);
  load_binary(name.t, size);
  name.t[size] = '\0';
}

}  // namespace misc
