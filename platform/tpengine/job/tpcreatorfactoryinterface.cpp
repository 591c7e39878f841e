/*
 * Defines two destructors out of line, both with default behaviour.
 */
#include "platform/tpengine/job/tpcreatorfactoryinterface.h"

TPCreatorBase::~TPCreatorBase() = default;

TPCreatorFactoryInterface::~TPCreatorFactoryInterface() = default;
