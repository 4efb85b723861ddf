#pragma once

#include "QORMathBox.h"

/// The point of a portal, which is flat on one axis, over which the way from a to b is short: that of the
/// straight line, if it goes through there.
QORMathPoint CrossPortal(const QORMathPoint& a, const QORMathPoint& b, const QORMathBox& portal);
