#pragma once

#include <optional>

#include "QORMathPoint.h"

class QORPolyInterferenceDecoratedMesh;

/// A vertex of a decorated mesh, in the world.
struct QORPolyInterfDecoratedVertex {
  QORMathPoint position;
  /// That of the face's mesh where it has normals, else that of the first triangle at the vertex. It is zero
  /// until the mesh is asked for normals.
  QORMathVector normal;
  /// Once it is known: the way that takes the vertex about one unit away from all faces that meet there, or
  /// zero where none does.
  std::optional<QORMathVector> accurateNormal;
  QORPolyInterferenceDecoratedMesh* mesh = nullptr;
  int originIndex = 0;  ///< its number in the face's mesh
};
