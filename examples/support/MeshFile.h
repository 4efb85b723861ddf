#pragma once

#include <array>
#include <string>
#include <vector>

#include "QORMathPoint.h"

/// Triangles as they stand in a file; corners count from 0.
struct Mesh {
  std::vector<QORMathPoint> points;
  std::vector<std::array<int, 3>> triangles;
  std::string fileName = {};  ///< empty unless it was read
};

/// Reads an OBJ or OFF file, told apart by its ending. Polygons are cut into triangles, faces without area in
/// their numbering are left out, everything but positions and faces is passed over. Throws std::runtime_error
/// with the file, the line and the reason when the file is missing, damaged or holds numbers that are not
/// finite.
Mesh ReadMesh(const std::string& fileName);

/// Writes an OBJ or OFF file with all digits: reading it gives the same mesh. Throws std::runtime_error when
/// the file cannot be written to its end, and leaves no part of it.
void WriteMesh(const std::string& fileName, const Mesh& mesh);
