#pragma once

#include <functional>

class QORPolyMeshImpl;

namespace Poly::FPOffset {

/// Tells up to which height the triangles of a vertex count as flat.
using NoiseOfVertex = std::function<double(int vertex)>;
/// Hears of each new triangle, and of which one it is a part.
using PartOfTriangle = std::function<void(int part, int triangle)>;

/// Takes *flat* triangles out of a mesh, and keeps their neighbours joined. A triangle is flat when it is no
/// higher than the rounding of the coordinates, in the file that it comes from as well: its normal, if it has
/// one, may point anywhere. Throws `ExceptionHR`.
void RemoveFlatTriangles(QORPolyMeshImpl& mesh, const NoiseOfVertex& getNoise, const PartOfTriangle& inherit);

}  // namespace Poly::FPOffset
