#pragma once

#include "ClashingBuilder.h"
#include "NearTriangles.h"

/// Makes one record for two objects: a clash when their triangles meet and still cross after they have been
/// pulled back by their accuracies, else a contact when they come within the sum of these.
class QORPolyClashContactInterfBuilder final : public Poly::Interferences::ClashingBuilder {
 public:
  /// The configuration may be null.
  QORPolyClashContactInterfBuilder(const Settings& settings, const QORTolerance& tolerance,
                                   QORSoftwareConfiguration* configuration)
      : ClashingBuilder(settings, tolerance, configuration),
        _asksOnlyWhether(settings.stopsAtFirstInterference && settings.clashAsContact && !settings.curves &&
                         !settings.detectsInclusion && !settings.contact.meshes &&
                         !settings.contact.refinedAreas && !settings.contact.closestPoints &&
                         !settings.topologicalContacts),
        _near(settings.contact, tolerance) {}

  Answer DoProcessTriangles(Triangle& first, Triangle& second) override;
  Answer EndProcessInputs() override;
  bool ComputeAccurateNormals() const override { return !_isClashFound && !_asksOnlyWhether; }
  bool ComputeInterfNormals() const override { return _settings.topologicalContacts; }

 private:
  Answer ProcessInputs(Tree& first, Tree& second) override;
  Answer ProcessPolyBodies(Body& first, Body& second) override;
  void RecordSegment(const Triangle& first, const Triangle& second, const TrianglePair& pair);
  bool WantsCloserPoints() const {
    return _settings.contact.closestPoints &&
           (!_closest || _closest->square > _scaledEpsilon * _scaledEpsilon);
  }

  const bool _asksOnlyWhether;    ///< two objects touch: the first triangles that do decide all
  double _squareTolerance = 0.0;  ///< within which the current bodies touch
  OffsetFlags _flags;             ///< of these bodies
  bool _isContactFound = false;
  std::optional<Approach> _closest;
  Poly::Interferences::NearTriangles _near;
};
