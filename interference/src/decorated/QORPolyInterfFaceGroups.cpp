/*
 * Numbers the groups of faces that hang together through edges with exactly two faces; border
 * edges and edges with three or more faces join nothing.
 */
#include "QORPolyInterfFaceGroups.h"

#include "PolyDisjointSets.h"
#include "QORPolyBody.h"
#include "QORPolyEdgeFaceIterator.h"

void QORPolyInterfFaceGroups::Build(const QORPolyBody& body) {
  Poly::DisjointSets sets(body.GetNbFaces());
  std::vector<int> around;
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    around.clear();
    for (QORPolyEdgeFaceIterator face(edge); !face.End(); ++face)
      around.push_back(face.GetFace()->GetIndex() - 1);
    if (around.size() == 2) sets.Unite(around[0], around[1]);
  }
  _groups.resize(body.GetNbFaces());
  // Reading a group through its representative needs that face to have the lowest index of its
  // set.
  _nbGroups = 0;
  for (int face = 0; face < body.GetNbFaces(); ++face)
    _groups[face] = sets.Find(face) == face ? _nbGroups++ : _groups[sets.Find(face)];
}

// Without a Build all faces are in group 0.
int QORPolyInterfFaceGroups::GetGroup(const QORPolyFace& face) const {
  return _groups.empty() ? 0 : _groups[face.GetIndex() - 1];
}
