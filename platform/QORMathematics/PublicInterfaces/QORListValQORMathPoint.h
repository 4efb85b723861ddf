#pragma once

#include "QORMathPoint.h"
#include "QORRawColl.h"

using QORListValQORMathPoint = QORRawColl<QORMathPoint>;
