#pragma once

#include "QORIPolyBodySurfaceSubdivisionImpl.h"
#include "QORPolyBodyMeshLoopSubdivision.h"

/// What QORPolyBodyMeshLoopSubdivision does, with any layer computer.
///
/// When the computer answers anything but S_OK, that is the result. The body could not stay half refined, so
/// the run goes on to its end with plain interpolation.
class QORPolyBodyLoopSubdivisionImpl final : public QORIPolyBodySurfaceSubdivisionImpl {
 public:
  using Computer = QORPolyBodyMeshLoopSubdivision::SubdivMeshLayerComputer;

  /// Null stands for the computer that interpolates.
  QORPolyBodyLoopSubdivisionImpl(int level, Computer* computer);

  HRESULT Run(QORPolyBody& body) override;

 private:
  class FaceSubdivider;

  int _level;
  zul::SharedPtr<Computer> _computer;
};
