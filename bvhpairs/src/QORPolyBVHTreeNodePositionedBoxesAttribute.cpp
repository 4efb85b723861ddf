/*
 * Keeps the placed triangles of a leaf or a whole mesh, each with its box, plus one box around
 * them all. Both SetPosition overloads first ask Restart whether the source or position has
 * changed, and only then gather the triangles anew through Add.
 */
#include "QORPolyBVHTreeNodePositionedBoxesAttribute.h"

#include <algorithm>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBVHAttribute.h"

void QORPolyBVHTreeNodePositionedBoxesAttribute::SetPosition(const QORBVHNodeConst& leaf,
                                                             const QORMathTransformation& position) {
  if (!Restart(&leaf, position)) return;
  const QORPolyBVHAttribute& attribute = *QORPolyBVHAttribute::Get(leaf);
  const QORIPolyMesh* const mesh = attribute.GetOwnerFace()->GetMesh();
  for (const QORBVHItem& item : attribute.GetItems()) Add(*mesh, item.number);
}

bool QORPolyBVHTreeNodePositionedBoxesAttribute::SetPosition(const QORIPolyMesh& mesh,
                                                             const QORMathTransformation& position) {
  if (!Restart(&mesh, position)) return _isFinite;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) Add(mesh, triangle);
  // The answer is stored for repeated calls. A mesh without triangles counts as finite.
  _isFinite = std::ranges::all_of(
      _triangles, [](const Triangle& t) { return std::ranges::all_of(t, &QORMathPoint::IsFinite); });
  return _isFinite;
}

bool QORPolyBVHTreeNodePositionedBoxesAttribute::Restart(const void* source,
                                                         const QORMathTransformation& position) {
  // The source is recognised by its address, not its content.
  if (source == _source && position == _position) return false;
  _source = source, _position = position;
  _triangles.clear();
  _boxes.clear();
  _around.SetEmpty();
  return true;
}

void QORPolyBVHTreeNodePositionedBoxesAttribute::Add(const QORIPolyMesh& mesh, int triangle) {
  Triangle& t = _triangles.emplace_back();
  mesh.GetTrianglePoints(triangle, t[0], t[1], t[2]);
  // The corners are placed before the box is built, so the box fits the placed triangle and not a
  // turned box.
  for (QORMathPoint& corner : t) corner = _position * corner;
  _around.AddInside(_boxes.emplace_back(t[0], t[1], t[2]));
}
