#pragma once

#include <cstddef>

#include "QORPolyBody.h"

/// Takes the cells back that are added to a body during its life, unless they are kept. That cannot fail, so
/// an operator that adds to a caller's body can let any exception pass. The cells that are added must not
/// touch any older one.
class QOR_EXPORT QORPolyBodyCheckpoint {
 public:
  explicit QORPolyBodyCheckpoint(QORPolyBody& body);
  ~QORPolyBodyCheckpoint();
  QORPolyBodyCheckpoint(const QORPolyBodyCheckpoint&) = delete;
  QORPolyBodyCheckpoint& operator=(const QORPolyBodyCheckpoint&) = delete;

  void Keep() { _body = nullptr; }

 private:
  QORPolyBody* _body;
  std::size_t _nbVolumes, _nbFaces, _nbEdges, _nbVertices;
  unsigned _lastTag;
};
