#pragma once

#include "QORPolyBody.h"

/// Edits that change several cells and their geometry together.
namespace Poly {

// ---- working copies ----

/// Whether every edit is allowed: the surface is an editable mesh; so are the surfaces of all faces of the
/// body.
QOR_EXPORT bool IsFullyEditable(const QORIPolySurface* surface);
QOR_EXPORT bool IsFullyEditable(const QORPolyBody* body);

/// Puts an editable copy under a face whose mesh is frozen; all numbers stay, and curves and points stay the
/// same objects. S_FALSE when the mesh is editable already. The copy of a part of a mesh (`QORPolySubMesh`)
/// is as large as the whole mesh: better call `CompactFace` there.
QOR_EXPORT HRESULT SubstituteWithEditableGeometry(QORPolyBody& body, QORPolyFace& face);
/// The same for all faces beside an edge.
QOR_EXPORT HRESULT SubstituteWithEditableGeometry(QORPolyBody& body, QORPolyEdge& edge);
/// The same for all faces at a vertex.
QOR_EXPORT HRESULT SubstituteWithEditableGeometry(QORPolyBody& body, QORPolyVertex& vertex);

/// The tags of the faces that got an editable mesh.
using SubstitutedFaces = std::vector<unsigned>;

/// The same for all faces of a body. Faces that are parts of a mesh get new numbers, as by `CompactFace`.
QOR_EXPORT HRESULT SubstituteWithEditableGeometry(QORPolyBody& body, SubstitutedFaces* substituted = nullptr);
/// Freezes the meshes of those faces again, as they are now. Faces that have gone are passed over.
QOR_EXPORT HRESULT SubstituteWithNonEditableGeometry(QORPolyBody& body, const SubstitutedFaces& substituted);

/// Gives a face an editable mesh of its own, whose vertices and triangles are numbered from 1 without gaps,
/// in their order. Layers go along, and each triangle has its former number as its parent triangle. The lists
/// get the former number of each vertex and triangle.
QOR_EXPORT HRESULT CompactFace(QORPolyBody& body, QORPolyFace& face,
                               std::vector<int>* formerVertices = nullptr,
                               std::vector<int>* formerTriangles = nullptr);

// ---- points that several faces share ----

/// Moves a point in all faces and curves that have it. `number` is a vertex of the face's mesh or of the
/// edge's curve, and is ignored for a body vertex. Observers are told once all is written, and only where
/// something has moved; S_FALSE when nothing has. E_FAIL, with nothing changed, when one of the meshes is
/// frozen.
QOR_EXPORT HRESULT MovePoint(QORPolyCell* cell, int number, const QORMathPoint& position);

/// Merges the next vertex of the edge's curve into this one (the one before it, when this is the last), in
/// all faces. On the last bar the edge goes, and the body vertex at its other end becomes one with the vertex
/// here. Two edges that come to lie on each other become one, and faces that are left without triangles go;
/// the body's observers hear of each deletion. E_FAIL, with nothing changed, when a mesh is not editable or
/// an edge would fold onto itself.
QOR_EXPORT HRESULT MergeCurveVertices(QORPolyBody& body, QORPolyEdge* edge, int curveVertex);

// ---- cells ----

/// Cuts an edge at an inner vertex of its curve, where a body vertex is made. The edge stays as the first
/// half; the curve vertices of both halves keep their numbers.
QOR_EXPORT HRESULT SplitEdge(QORPolyBody& body, QORPolyEdge* edge, int curveVertex, QORPolyEdge*& first,
                             QORPolyEdge*& second);

/// Gives the points and edges of the second vertex to the first and deletes it. Nothing moves.
QOR_EXPORT HRESULT Merge(QORPolyBody& body, QORPolyVertex* kept, QORPolyVertex* merged);

/// Joins the second face to the first, which gets its triangles, edges and vertices. The edges between them
/// go, and so do vertices that no edge needs any more. On success the second face is deleted and the pointer
/// null. Refused, with nothing changed, when they bound different volumes, or when no edge lies between these
/// two faces alone and they must not lie apart. The first face then has a new mesh, which can be edited.
QOR_EXPORT HRESULT MergeFaces(QORPolyBody& body, QORPolyFace& face, QORPolyFace*& merged,
                              bool mayLieApart = false);

}  // namespace Poly
