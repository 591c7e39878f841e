// The axis about which a part turns.
#pragma once

class kr5axParams;

// Raises for a job whose axis isn't finite, as after a division by a length of 0.
void RequireFiniteRotationAxis(const kr5axParams& params);
