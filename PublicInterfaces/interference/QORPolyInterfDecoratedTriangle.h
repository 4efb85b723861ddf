#pragma once

#include "QORPolyBoxf.h"
#include "QORPolyInterfDecoratedObjectsVisitor.h"

class QORPolyInterferenceDecoratedMesh;

/// A triangle of a decorated mesh, in the world. It turns the same way as in its body, also behind a mirror.
struct QORPolyInterfDecoratedTriangle {
  QORPolyInterferenceDecoratedMesh* mesh = nullptr;
  int vertices[3] = {};  ///< of that mesh, from 0
  int originIndex = 0;   ///< its number in the face's mesh
  QORPolyBoxf box;

  void Accept(QORPolyInterfDecoratedObjectsVisitor& visitor) { visitor.Visit(*this); }
};
