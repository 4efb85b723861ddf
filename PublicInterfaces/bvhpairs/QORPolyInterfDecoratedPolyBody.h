#pragma once

#include "QORMathTransformation.h"

/// What interference checks ask about a body that is put somewhere.
class QOR_EXPORT QORPolyInterfDecoratedPolyBody {
 public:
  /// Whether the position only shifts the body, perhaps by nothing: then its normals and the sizes of its
  /// boxes stay.
  static bool IsTranslation(const QORMathTransformation& position) { return position.IsTranslation(); }
};
