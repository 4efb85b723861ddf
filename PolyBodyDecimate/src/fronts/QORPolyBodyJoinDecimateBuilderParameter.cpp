/*
 * Holds the settings of a join and decimation run and writes them out as text. The setters copy
 * their arguments into fields, and some derive further fields from them, so that one call may also
 * switch decimation on or set a second angle. Constraints sit in two parallel lists, layer names
 * and weights, which are matched by position. For a dump, DumpConfigWithPrefix picks a file in a
 * folder made once per process, and DumpConfig writes the stitching settings first and then the
 * others, with the constraints among them.
 */
#include "QORPolyBodyJoinDecimateBuilderParameter.h"

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <limits>

#include "QORGetEnv.h"
#include "QORPolyBodyCurvatureForDecimation.h"

using Constraints = ConstraintLayerIdentifierWeight;
using Parameter = QORPolyBodyJoinDecimateBuilderParameter;

// ---- constraints ----

void Constraints::AddCurvatureConstraint(double weight, double exponent) {
  // Layer and weight belong together only if they land at the same position, so both lists must be
  // equally long at this point. With one layer and one weight present, the curvature layer gets
  // index 1, and the weight given here is the one read back for it.
  AddLayerConstraint(QORPolyBodyCurvatureForDecimation::GetCurvatureLayerId());
  AddWeightConstraint(weight);
  m_CurvatureConstrainExponent = exponent;
}

void Constraints::AddLayerConstraint(const QORUnicodeString& name) {
  // The index is taken before the push, so it is the position that the name is about to get: 2 if
  // two layers are listed already. If the curvature layer is added twice, the later entry counts.
  if (name == QORPolyBodyCurvatureForDecimation::GetCurvatureLayerId())
    _curvatureIndex = static_cast<unsigned>(_layers.size());
  _layers.push_back(name);
}

void Constraints::Clear() {
  _layers.clear();
  _weights.clear();
  // The index has to go with the lists, or the weight of some later layer at the old position
  // would be taken for the curvature weight.
  _curvatureIndex = None;
}

double Constraints::GetCurvatureConstraintWeight() const {
  // A layer can be listed before it has a weight. NaN tells that case apart from a weight of 0,
  // and callers must test for it with std::isnan, since NaN is not even equal to itself.
  return _curvatureIndex < _weights.size() ? _weights[_curvatureIndex]
                                           : std::numeric_limits<double>::quiet_NaN();
}

// ---- options ----

void Parameter::SetChordalDeviation(double deviation, double edgeDeviation) {
  m_ChordalDeviation = deviation;
  m_ChordalDeviationEdge = edgeDeviation;
  // The edge deviation has no say here: (0, 0.5) leaves decimation off and (0.1, 0) turns it on. A
  // negative deviation turns it off as well.
  _DoDecimation = deviation > 0;
}

void Parameter::DoFreezeBoundaryBars(bool flag, double angleTolerance) {
  m_DoFreezeBoundaryBars = flag;
  m_DoFreezeBoundaryBarsAngleTolerance = angleTolerance;
}

void Parameter::DoDecimateTargetPercentage(bool flag, double share) {
  m_DoDecimateTargetPercentage = flag;
  m_DecimateTargetPercentage = share;
}

void Parameter::DoDecimateTargetPercentage(bool flag, const QORRawColldouble& shares,
                                           const QORMapOfPtrToInt& faces) {
  m_DoDecimateTargetPercentage = flag;
  // The list is replaced as a whole, but the map is not cleared first, so faces from an earlier
  // call stay in it. The single share of the other overload is left as it was.
  m_DecimateTargetPercentageList = shares;
  for (unsigned i = 0; i < faces.Size(); ++i)
    m_DecimateTargetPercentageMapOfFaceToTarget.Update(faces.GetKey(i), faces.GetValue(i));
}

void Parameter::SetEdgeBarAngleLimiter(double angle) {
  m_EdgeBarAngleLimiter = angle;
  // The angle must be in radians, as std::cos expects. Because of the minus sign the stored value
  // grows with the angle between 0 and pi: 0 gives -1, pi/2 gives about 0 and pi gives 1.
  m_EdgeBarCosAngleLimiter = -std::cos(angle);
}

void Parameter::DoProcessConstraints(int count, const double* weights) {
  // The old weights go first, so that repeated calls do not pile up and the weights line up with
  // the layers from position 0 again. A null array adds none, whatever the count is.
  _constraints.ClearWeight();
  for (int i = 0; weights && i < count; ++i) _constraints.AddWeightConstraint(weights[i]);
}

void Parameter::DoMergeFaces(bool flag, double angle) {
  _DoMergeFaces = flag;
  _AngleForSmoothEdges = angle;
  // Stitching gets the same angle, so that it agrees with face merging on what a smooth edge is. A
  // stitching angle set before this call is lost.
  m_StitchAngleForSmoothEdges = angle;
}

void Parameter::DoPostProcessSharpEdges(bool flag, double angle) {
  m_DoPostProcessSharpEdges = flag;
  m_AngleForSharpEdges = angle;
}

void Parameter::SetUnmergeableFaces(const QORSetOfInt& faces) {
  for (const int face : faces) m_UnmergeableFaces.Insert(face);
}

// ---- dumps ----

namespace {

/// A new folder that only this user can enter, so that nobody can lay a link where a dump will go. Empty when
/// no dumps are asked for, or it cannot be made.
std::string MakeDumpFolder() {
  if (!QORGetEnv("DumpQORPolyBodyJoinDecimateBuilderParameter")) return {};
  std::error_code error;
  // mkdtemp replaces the six X in place, so the path must lie in a writable string, which then
  // holds the real folder name.
  std::string name =
      (std::filesystem::temp_directory_path(error) / "QORPolyBodyJoinDecimateBuilder-XXXXXX").string();
  // The error is tested first: a failed lookup gives an empty path, and the folder would then be
  // made in the current directory.
  return !error && mkdtemp(name.data()) ? name : std::string();
}

}  // namespace

void Parameter::DumpConfigWithPrefix(const char* prefix) const {
  // A static local is set up once, even if several threads arrive together. The environment is
  // therefore read at the first call, and later dumps share the folder. A dump with a prefix used
  // before replaces the older file.
  static const std::string folder = MakeDumpFolder();
  if (!folder.empty()) DumpConfig(folder + "/" + prefix + "_QORPolyBodyJoinDecimateBuilderParameter.txt");
}

void QORPolyBodyBarGraphStitcherParameter::DumpStitchConfig(std::ostream& out) const {
  out << "m_DoStitching: " << m_DoStitching << '\n';
  out << "m_StitchingTolerance: " << m_StitchingTolerance << '\n';
  out << "m_DoStitchingInsideFaces: " << m_DoStitchingInsideFaces << '\n';
  out << "m_StichToleranceInsideFaces: " << m_StichToleranceInsideFaces << '\n';
  out << "m_DoStitchDifferentNormals: " << m_DoStitchDifferentNormals << '\n';
  out << "m_StitchAngleForSmoothEdges: " << m_StitchAngleForSmoothEdges << '\n';
  out << "m_StitchMakeEdgeMergedNodeBar: " << m_StitchMakeEdgeMergedNodeBar << '\n';
  out << "m_FlipBadlyOrientedFaces: " << m_FlipBadlyOrientedFaces << '\n';
  out << "m_DoNotCreateFullEdges: " << m_DoNotCreateFullEdges << '\n';
}

void Constraints::DumpConfig(std::ostream& out) const {
  out << "Constraint LayerId Weight: NbConstraint: " << GetNbConstraint()
      << ", hasCurvatureConstraint: " << HasCurvatureConstraint() << '\n';
  // The loop runs over the weights, because the lists can differ in length. With three weights and
  // two layers, the third line gets the placeholder name; a layer without a weight is not listed.
  for (std::size_t i = 0; i < _weights.size(); ++i)
    out << (i < _layers.size() ? _layers[i].ConvertToChar() : " __no_layer__ ") << ' ' << _weights[i] << '\n';
  out << "m_CurvatureConstrainExponent: " << m_CurvatureConstrainExponent << '\n';
}

void Parameter::DumpConfig(const std::string& fileName) const {
  // If the file cannot be opened, the stream ignores what is written to it, and the caller carries
  // on undisturbed.
  std::ofstream out(fileName);
  DumpStitchConfig(out);
  out << "m_ChordalDeviation: " << m_ChordalDeviation << '\n';
  out << "m_ChordalDeviationEdge: " << m_ChordalDeviationEdge << '\n';
  out << "m_DoFreezeBoundaryBars: " << m_DoFreezeBoundaryBars << '\n';
  out << "m_DoFreezeBoundaryBarsAngleTolerance: " << m_DoFreezeBoundaryBarsAngleTolerance << '\n';
  out << "_WithNormals: " << _WithNormals << '\n';
  out << "_WithTextures: " << _WithTextures << '\n';
  out << "_DoDecimation: " << _DoDecimation << '\n';
  out << "_DoCreateBoundaryEdges: " << _DoCreateBoundaryEdges << '\n';
  out << "_DoKeepTextureCoordinatesInsideCharts: " << _DoKeepTextureCoordinatesInsideCharts << '\n';
  out << "_DoMergeFaces: " << _DoMergeFaces << '\n';
  out << "_GenericFilter: ";
  for (const QORUnicodeString& name : _GenericFilter) out << name.ToString() << ' ';
  out << '\n';
  _constraints.DumpConfig(out);
  out << "_AngleForSmoothEdges: " << _AngleForSmoothEdges << '\n';
  out << "m_DoJournaling: " << m_DoJournaling << '\n';
  out << "m_DoPostProcessSharpEdges: " << m_DoPostProcessSharpEdges << '\n';
  out << "m_AngleForSharpEdges: " << m_AngleForSharpEdges << '\n';
  out << "m_DoAllowVertexMerge: " << m_DoAllowVertexMerge << '\n';
  out << "_DoCreateEdges: " << _DoCreateEdges << '\n';
  out << "m_DoDecimateTargetPercentage: " << m_DoDecimateTargetPercentage << '\n';
  out << "m_DecimateTargetPercentage: " << m_DecimateTargetPercentage << '\n';
  // For the list and the map just the sizes are written, so two dumps can be equal although the
  // shares in them differ.
  out << "m_DecimateTargetPercentageList: (size)" << m_DecimateTargetPercentageList.Size() << '\n';
  out << "m_DecimateTargetPercentageMapOfFaceToTarget: (size)"
      << m_DecimateTargetPercentageMapOfFaceToTarget.Size() << '\n';
  out << "m_DoDecimateTargetPercentageStrict: " << m_DoDecimateTargetPercentageStrict << '\n';
  out << "m_DoMergeEdgeBars: " << m_DoMergeEdgeBars << '\n';
  out << "m_DoEnsureOneTriangle: " << m_DoEnsureOneTriangle << '\n';
  out << "_DoCreateOneOutputFacePerInputFace: " << _DoCreateOneOutputFacePerInputFace << '\n';
  out << "_DoDetectOutputSmoothEdgesAndRecomputeNormals: " << _DoDetectOutputSmoothEdgesAndRecomputeNormals
      << '\n';
  out << "_DoMergeFacesAroundSmoothEdges: " << _DoMergeFacesAroundSmoothEdges << '\n';
  out << "m_EdgeBarAngleLimiter: " << m_EdgeBarAngleLimiter << '\n';
  out << "m_EdgeBarCosAngleLimiter: " << m_EdgeBarCosAngleLimiter << '\n';
}
