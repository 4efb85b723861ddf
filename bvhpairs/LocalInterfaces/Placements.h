#pragma once

#include "QORMathTransformation.h"

/// Callers give their placements as pointers; null moves nothing.
inline QORMathTransformation OrIdentity(const QORMathTransformation* placement) {
  return placement ? *placement : QORMathTransformation();
}
inline bool IsFinite(const QORMathTransformation* placement) {
  return !placement || (*placement * QORMathPoint(1, 1, 1)).IsFinite();  // each coefficient takes part
}
