#include "engine/job/tpcreatorfactoryinterface.h"

TPCreatorBase::~TPCreatorBase() = default;

TPCreatorFactoryInterface::~TPCreatorFactoryInterface() = default;
