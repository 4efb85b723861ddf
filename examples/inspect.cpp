// Tells whether the body in a mesh file is sound, and what is wrong with it.
//
//   inspect FILE [TOLERANCE]

#include <cstdio>
#include <exception>
#include <map>
#include <string>

#include "MeshBody.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyOrientedBoundingBox.h"
#include "QORPolyBodyQualityChecker.h"
#include "QORPolyBodySolidOrientationChecker.h"
#include "QORPolyBodyToQORBodyChecker.h"

namespace {

const char* Say(HRESULT answer) { return answer == S_OK ? "yes" : answer == S_FALSE ? "no" : "unknown"; }

void Inspect(const char* fileName, double tolerance) {
  const auto body = MakeBody(ReadMesh(fileName));

  const QORMathVector size = QORPolyBodyOrientedBoundingBox().Run(body).GetHalfExtents() * 2.0;
  std::printf("fits into %.6g x %.6g x %.6g mm\n", size.x, size.y, size.z);
  std::printf("turned outwards: %s\n", Say(QORPolyBodySolidOrientationChecker().Run(*body)));

  QORPolyBodyQualityChecker folds;
  folds.SetAngularThresholdBetweenSurfaces(0.9 * QORPI);  // faces may meet at sharp edges
  std::printf("free of folds: %s\n", Say(folds.Run(*body)));

  std::printf("valid shape: %s\n", Say(QORPolyBodyGeoChecker().FullCheck(*body, tolerance)));
  std::map<int, int> counts;
  for (const auto& error : Poly::GetGeoDiagnosis(*body)->GetErrors()) ++counts[error.code];
  for (const auto& [code, count] : counts) std::printf("  %d times defect 0x%x\n", count, code);

  std::printf("ready for conversion: %s\n", Say(QORPolyIsQORBodyReady(*body)));
}

}  // namespace

int main(int nbArguments, char** arguments) {
  if (nbArguments != 2 && nbArguments != 3) {
    std::fprintf(stderr, "usage: inspect FILE [TOLERANCE]   (.obj or .off)\n");
    return 2;
  }
  try {
    Inspect(arguments[1], nbArguments == 3 ? std::stod(arguments[2]) : 1e-3);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
