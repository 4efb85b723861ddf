#pragma once

#include "QORPolyMathSurface.h"

/// What a region of a mesh looks like; of kind `Other` when it is a free form.
using QORPolyGeometricForm = QORPolyMathSurface;
