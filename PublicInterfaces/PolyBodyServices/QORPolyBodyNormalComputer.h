#pragma once

#include "QORPolyBodyNormalComputerImpl.h"

/// The name under which applications compute vertex normals.
using QORPolyBodyNormalComputer = QORPolyBodyNormalComputerImpl;
