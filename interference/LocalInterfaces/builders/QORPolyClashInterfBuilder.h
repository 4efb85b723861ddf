#pragma once

#include "ClashingBuilder.h"

/// Makes one clash record for two objects of which any two triangles meet. While nobody has to see the pairs
/// of triangles one by one, it leaves the search to the clash kernel, which finds the same.
class QORPolyClashInterfBuilder final : public Poly::Interferences::ClashingBuilder {
 public:
  /// The configuration may be null.
  QORPolyClashInterfBuilder(const Settings& settings, const QORTolerance& tolerance,
                            QORSoftwareConfiguration* configuration)
      : ClashingBuilder(settings, tolerance, configuration) {}

  Answer DoProcessTriangles(Triangle& first, Triangle& second) override;
  Answer EndProcessInputs() override;

 private:
  Answer ProcessInputs(Tree& first, Tree& second) override;
  Answer ProcessPolyBodies(Body& first, Body& second) override;
  void NoteClash() {
    _isClashFound = true;
    _tester.MarkIntersection();
  }
};
