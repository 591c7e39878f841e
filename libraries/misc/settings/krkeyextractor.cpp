/*
 * Instantiates the map in which Boost keeps the serializers for krKeyExtractor.
 */
#include "misc/settings/krkeyextractor.h"

#include <boost/archive/impl/archive_serializer_map.ipp>

template class boost::archive::detail::archive_serializer_map<misc::krKeyExtractor>;
