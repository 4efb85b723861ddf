#pragma once

#include "QORPolyInterfClashOper.h"
#include "QORPolyInterfInclusionTester.h"

namespace Poly::Interferences {

/// What an operator asks of the builders of one run.
struct BuilderSettings {
  enum Kind { Clash = 1, ClashContact = 2, WithClearance = 3 };
  /// What the records of contacts, or those of clearances, are to hold.
  struct Nearness {
    bool meshes = false;
    bool isWhole = true;  ///< all triangles, not only the first ones found
    bool refinedAreas = false;
    bool closestPoints = false;
  };

  Kind kind = Clash;
  QORIPolyInterference::GranularityLevel granularity = QORIPolyInterference::OnePerObjects;
  bool stopsAtFirstInterference = false, stopsAtFirstClash = false;
  bool fullResult = false;

  bool detectsInclusion = false;
  QORPolyInterfInclusionTester::Options inclusion;

  bool curves = false;
  bool areCurvesWhole = true;  ///< all segments, not only the first one found
  bool volumes = false;
  bool penetration = false;
  QORPolyInterfClashOper::PenetrationVectorDirection penetrationDirection =
      QORPolyInterfClashOper::MoveSmallerObject;
  QORIPolyInterference::GranularityLevel penetrationGranularity = QORIPolyInterference::OnePerObjects;

  Nearness contact;
  bool clashAsContact = false, topologicalContacts = false;

  Nearness clearance;
  double clearanceDistance = 0.0;
};

}  // namespace Poly::Interferences
