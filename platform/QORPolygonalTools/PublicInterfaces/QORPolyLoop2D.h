#pragma once

#include "QORPolyElement2D.h"

/// One closed walk along the border of a face, with the face on its left, or a lone vertex inside a face.
class QORPolyLoop2D : public QORPolyElement2D {
 public:
  int end = 0;         ///< one of its bar ends; 0: a lone vertex
  int vertex = 0;      ///< the lone vertex, else 0
  int face = 0;        ///< 0: no face here
  int nextInFace = 0;  ///< next loop of the same face
};
