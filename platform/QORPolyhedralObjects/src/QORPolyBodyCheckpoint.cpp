/*
 * Remembers how many cells of each kind a body has, and its last tag. Unless it has let go of the
 * body by then, its destructor drops the cells added since and sets the tag back, after telling
 * observers of each cell that goes.
 */
#include "QORPolyBodyCheckpoint.h"

#include "BodySurgery.h"
#include "QORPolyBodyObserver.h"

using Poly::Bodies::BodySurgery;
using Observer = QORPolyBodyObserver;

QORPolyBodyCheckpoint::QORPolyBodyCheckpoint(QORPolyBody& body)
    : _body(&body),
      _nbVolumes(body._volumes.size()),
      _nbFaces(body._faces.size()),
      _nbEdges(body._edges.size()),
      _nbVertices(body._vertices.size()),
      _lastTag(body._lastTag) {}

QORPolyBodyCheckpoint::~QORPolyBodyCheckpoint() {
  if (!_body) return;
  const auto tell = [this](const auto& cells, std::size_t first, auto event) {
    // Goes from the newest back: with 3 cells at the start and 5 now, it tells of the fifth and
    // then the fourth.
    for (std::size_t i = cells.size(); i > first; --i) BodySurgery::Tell(*_body, event, *cells[i - 1]);
  };
  tell(_body->_volumes, _nbVolumes, &Observer::PrepareToDeleteVolume);
  tell(_body->_edges, _nbEdges, &Observer::PrepareToDeleteEdge);
  tell(_body->_vertices, _nbVertices, &Observer::PrepareToDeleteVertex);
  tell(_body->_faces, _nbFaces, &Observer::PrepareToDeleteFace);
  _body->DropCells(_nbVolumes, _nbFaces, _nbEdges, _nbVertices);
  _body->_lastTag = _lastTag;
}
