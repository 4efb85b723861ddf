#pragma once

#include "QORMathBox.h"

/// Returns the point of a portal over which the way from a to b is short: that of the straight line, if it
/// goes through there. The portal is flat on one axis.
QORMathPoint CrossPortal(const QORMathPoint& a, const QORMathPoint& b, const QORMathBox& portal);
