/*
 * Runs a series of checks on a body and writes the findings as text. The report is first gathered
 * in a string stream and then sent as a whole to the console, a side log or both. Validity comes
 * first and decides whether the later checks on type, closure and degenerate triangles run at all.
 * Operands and results take the same path and differ in wording and in whether sizes are listed.
 * The operand bodies can also be streamed to files.
 */
#include "PolyOverlayBodyReport.h"

#include <iostream>
#include <sstream>

#include "QORPolyBodyCopier.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyGeoCheckerObserver.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyToQORBodyChecker.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyStreamPolyBody.h"

namespace PolyOverlay {

namespace {

// Registered with the geometry checker, which reports degenerate triangles through this callback;
// only their number is kept.
struct DegenerateTriangleCounter : QORPolyBodyGeoCheckerObserver {
  void AddDegenerateTriangle(QORPolyFace*, QORIPolyMesh*, int) override { ++count; }
  int count = 0;
};

void ReportValidity(HRESULT validity, std::ostream& out) {
  if (validity == S_OK)
    out << "  QORPolyBody is valid.\n";
  else if (validity == S_FALSE)
    out << "----- Logging Error: QORPolyBody is invalid (QORPolyBody with anomalies.) \n";
  else
    out << "----- Logging Error: QORPolyBody is corrupt with errors beyond recovery. \n";
}

void ReportReadiness(HRESULT readiness, bool isResult, std::ostream& out) {
  if (readiness == S_OK) {
    out << "  QORPolyBody is 'QORBody ready'.\n";
    return;
  }
  out << (isResult ? "----- Logging Error: Result is NOT QORBody ready: "
                   : "----- Logging Error: Operand is NOT QORBody ready: ")
      << (readiness == S_FALSE ? "S_FALSE" : "FAILED") << '\n';
}

/// Returns true if it makes sense to ask whether the body is closed.
bool ReportType(const QORPolyBody& body, std::ostream& out) {
  const bool isSolid = QORPolyIsSolidBody(body) == S_OK, isSkin = QORPolyIsSkinBody(body) == S_OK;
  const bool isWire = QORPolyIsWireBody(body) == S_OK, isPoint = QORPolyIsPointBody(body) == S_OK;
  out << (isSolid   ? "  Solid body. "
          : isSkin  ? "  Skin body. "
          : isWire  ? "  Wire body. "
          : isPoint ? "  Point body. "
                    : "  Unknown type. ")
      << '\n';
  // A body of unknown type is asked too. Only one recognized as a wire or a point, and as neither
  // solid nor skin, is left out.
  return isSolid || isSkin || !(isWire || isPoint);
}

void ReportSize(const QORPolyBody& body, std::ostream& out) {
  int nbSurfaceVertices = 0;
  // Vertices are summed face by face over the surface meshes, so this total need not match the
  // number of vertices of the body. Faces without a surface add nothing.
  for (const QORPolyFace* const face : body.GetFaces())
    if (face->GetSurface()) nbSurfaceVertices += face->GetSurface()->GetNbVertices();
  out << "  " << body.GetNbVertices() << " Vertices, " << body.GetNbEdges() << " Edges, " << body.GetNbFaces()
      << " Faces\n";
  out << "  " << nbSurfaceVertices << " Surface-Vertices, " << Poly::GetNbFacets(body) << " Triangles\n";
}

HRESULT ReportBody(const QORPolyBody& body, const QORTolerance* tolerance, bool isResult, bool withSize,
                   std::ostream& out) {
  const HRESULT validity = Poly::IsValid(body);
  ReportValidity(validity, out);
  // The checks leave their findings on the body and its meshes, so they get a copy.
  const zul::SharedPtr<QORPolyBody> copy = QORPolyBodyCopier(QORPolyBodyCopier::Compact).DoCopy(body);
  // Readiness is reported before the validity test below, so it appears for an invalid body too. A
  // failed copy shows up as FAILED.
  if (tolerance) ReportReadiness(copy ? QORPolyIsQORBodyReady(*copy, *tolerance) : E_FAIL, isResult, out);
  // Anomalies (S_FALSE) end the report just as corruption does, and the caller gets E_FAIL for
  // both.
  if (validity != S_OK || !copy) return E_FAIL;

  if (ReportType(body, out)) {
    const HRESULT closure = QORPolyBodyIsClosed::IsBodyClosed(body);
    out << (closure == S_OK ? "  QORPolyBody is closed. " : "  ** QORPolyBody is open. **") << '\n';
    // An open body is noted but does not stop the report; only a failure of the closure check
    // itself does.
    if (FAILED(closure)) return closure;
  }

  // The checker keeps the address of the counter, which is declared first and therefore outlives
  // it.
  DegenerateTriangleCounter counter;
  QORPolyBodyGeoChecker checker;
  checker.RegisterObserver(&counter);
  const HRESULT result = checker.CheckDegenerateTriangles(*copy);
  if (counter.count > 0) out << "  ** QORPolyBody has " << counter.count << " degenerate triangles. **\n";
  if (SUCCEEDED(result) && withSize) ReportSize(body, out);
  // This is the checker's own code; the count of degenerate triangles does not alter it.
  return result;
}

void Publish(const std::ostringstream& report, bool toConsole, std::ostream* sideLog) {
  if (toConsole) std::cout << report.str() << std::flush;
  if (sideLog) *sideLog << report.str() << std::flush;
}

}  // namespace

HRESULT CheckBody(const QORPolyBody& body, unsigned operand, const QORTolerance* tolerance,
                  bool printToConsole, std::ostream* sideLog) {
  std::ostringstream report;
  report << "Operand " << operand << ": " << '\n';
  // The console flag also decides whether sizes are gathered, so a report meant for the side log
  // alone has none.
  const HRESULT result = ReportBody(body, tolerance, false, printToConsole, report);
  Publish(report, printToConsole, sideLog);
  return result;
}

HRESULT CheckResult(const QORPolyBody& body, const QORTolerance* tolerance, std::ostream* sideLog) {
  std::ostringstream report;
  report << "Result: " << '\n';
  // A result is always printed to the console, with its sizes.
  const HRESULT result = ReportBody(body, tolerance, true, true, report);
  Publish(report, true, sideLog);
  return result;
}

void StreamOperandBodies(const std::string& prefix, const QORPolyBodyOverlay& overlay) {
  for (const QORPolyOverlayOperand* const operand : overlay.GetOperands())
    if (operand->editable)
      QORPolyStreamPolyBody(prefix + "_" + std::to_string(operand->index) + ".poly", *operand->editable);
}

}  // namespace PolyOverlay
