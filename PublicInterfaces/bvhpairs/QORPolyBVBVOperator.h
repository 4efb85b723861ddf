#pragma once

#include "QORPolyBVBVOperations.h"

/// Overlap and distance of two bounding volumes.
using QORPolyBVBVOperator = QORPolyBVBVOperations;
