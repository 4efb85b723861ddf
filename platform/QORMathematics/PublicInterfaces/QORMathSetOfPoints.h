#pragma once

#include <vector>

#include "QORMathPoint.h"

/// Counted from 0.
using QORMathSetOfPoints = std::vector<QORMathPoint>;
using QORMathSetOfVectors = std::vector<QORMathVector>;
