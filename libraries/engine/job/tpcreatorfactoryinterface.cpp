/*
 * Defines the interfaces' destructors and a RequireGeometry that accepts any job unless
 * overridden.
 */
#include "engine/job/tpcreatorfactoryinterface.h"

TPCreatorBase::~TPCreatorBase() = default;

TPCreatorFactoryInterface::~TPCreatorFactoryInterface() = default;
void TPCreatorFactoryInterface::RequireGeometry(const kr5axParams&, const kr5axGeoSet&) const {}
