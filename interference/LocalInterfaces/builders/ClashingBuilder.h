#pragma once

#include <vector>

#include "QORIPolyInterfBuilder.h"

namespace Poly::Interferences {

/// What the builders share that make at most one clash record for two objects: its inclusion status, its
/// segments and the space that the objects share.
class ClashingBuilder : public QORIPolyInterfBuilder {
 public:
  Answer EndProcessSurfaces() override { return IsSettled() ? Answer::Settled : Answer::Continue; }
  Answer EndProcessPolyBodies() override;

 protected:
  ClashingBuilder(const Settings& settings, const QORTolerance& tolerance,
                  QORSoftwareConfiguration* configuration)
      : QORIPolyInterfBuilder(settings, tolerance), _configuration(configuration) {}

  /// Forgets the last pair of trees.
  void BeginCouple();
  /// Nothing that is still to come could add to the record.
  bool IsSettled() const {
    return _isClashFound && !(_settings.curves && _settings.areCurvesWhole) && !_settings.volumes;
  }
  /// The record of the two trees, with what is shared here; null when they do not clash.
  std::unique_ptr<QORPolyClashInterf> MakeClash();

  bool _isClashFound = false;
  std::vector<Segment> _segments;
  Poly::Set<const Triangle*> _interfering[2];  ///< the triangles that meet, in the full result mode

 private:
  QORSoftwareConfiguration* _configuration;
  QORPolyClashInterf::InclusionStatus _inclusion = QORPolyClashInterf::NoInclusion;
  zul::SharedPtr<QORIPolyMesh> _intersection;  ///< in the world
};

}  // namespace Poly::Interferences
