#pragma once

#include <span>

#include "MeshFile.h"
#include "QORPolyBody.h"
#include "QORPolyMeshImpl.h"
#include "QORTolerance.h"

class QORPolyBodyGeometryLayer;

/// The same points and triangles as a mesh of the library. Throws std::runtime_error when it refuses one.
zul::SharedPtr<QORPolyMeshImpl> ToPolyMesh(const Mesh& mesh);

/// A body with one face that holds the triangles as they are. Throws std::runtime_error when there are none.
zul::SharedPtr<QORPolyBody> MakeSheet(const Mesh& mesh);

/// The triangles of a mesh of the library, and the points that they use.
Mesh GetMesh(const QORIPolyMesh& mesh);

/// A body of the mesh's triangles; a closed mesh gives a solid. Its faces are the planes, cylinders, cones,
/// spheres and free forms in the mesh, as `forms` tells. Points at the same position are joined, as many
/// programs write every triangle with points of its own. Throws std::runtime_error when the body cannot be
/// made.
zul::SharedPtr<QORPolyBody> MakeBody(const Mesh& mesh, QORPolyBodyGeometryLayer* forms = nullptr);
/// The same for what does not depend on the faces: it looks for no forms, which takes longer than all else.
zul::SharedPtr<QORPolyBody> MakePlainBody(const Mesh& mesh);
/// The same for a part that may lack a few triangles: it has an inside nevertheless.
zul::SharedPtr<QORPolyBody> MakePart(const Mesh& mesh);
/// As `MakeBody`, for a mesh that has to be closed: throws std::runtime_error when it is not.
zul::SharedPtr<QORPolyBody> MakeSolid(const Mesh& mesh);
/// A solid with six faces.
zul::SharedPtr<QORPolyBody> MakeBlock(const QORMathPoint& low, const QORMathPoint& high);

/// A closed solid of a mesh with holes, crossings, turned triangles, and gaps up to a tolerance. `isComplete`
/// gets whether it lacks nothing of the mesh. Null if there is none. Throws std::runtime_error where
/// triangles cross each other too often.
zul::SharedPtr<QORPolyBody> Repair(const Mesh& mesh, double tolerance, bool* isComplete = nullptr);

/// Sews together the borders that lie within the tolerance of each other, and turns the pieces to agree.
/// Empty if they cannot be sewn.
Mesh Sew(const Mesh& mesh, double tolerance);

/// Makes one of solids that touch or overlap. A mesh that is open or encloses nothing stays as it is.
Mesh Unite(const Mesh& mesh);
/// The same only if that changes the volume, as where solids overlap or one of several is inside out. Solids
/// that just touch stay as they are. `isSolid` gets whether the result is closed and nothing in it is inside
/// out.
Mesh UniteIfOverlapping(const Mesh& mesh, bool* isSolid = nullptr);

/// The tolerances that the smallest of the parts needs. The default ones are made for lengths in millimetres,
/// and a part whose file counts in metres would hardly be larger than them.
QORTolerance GetTolerance(std::span<const Mesh> parts);

/// The triangles of all faces of the body, on common points.
Mesh GetMesh(const QORPolyBody& body);
