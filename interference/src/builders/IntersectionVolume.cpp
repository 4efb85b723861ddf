/*
 * Computes the volume that two bodies share and writes it to a mesh, which is created on demand.
 * AddIntersectionVolume first turns away bodies that declare themselves not solid, then lets an
 * Intersector prepare both operands and try one algorithm after another. What comes back is a pair
 * of warnings, one for each body in the order of the arguments. A failure of the computation puts
 * the same warning on both, while an open body gets its warning beside a result that is still
 * delivered.
 */
#include "IntersectionVolume.h"

#include "QORGetEnv.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyClipping.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyRepair.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyMeshImpl.h"

namespace Poly::Interferences {

namespace {

using Warning = QORPolyInterferenceWarning;
using BodyPtr = zul::SharedPtr<QORPolyBody>;

/// Below so many triangles in both bodies, threads cost more than they gain.
constexpr int FewFacets = 20000;

/// A body that declares nothing is taken for a solid.
bool MayBeSolid(const QORPolyBody& body) {
  // Two things may be missing, the attributes as a whole or the entry for dimension 3. Just an
  // explicit false in that entry makes the answer no.
  return !body.GetAttributes() || body.GetAttributes()->dimensions[3].value_or(true);
}

/// The body itself where its cells are in order, else its triangles joined by their positions.
BodyPtr MakeOperand(const QORPolyInterfDecoratedPolyBody& decorated) {
  QORPolyBody* const body = decorated.GetPolyBody();
  // The results are compared with S_OK instead of being passed to SUCCEEDED, because S_FALSE is a
  // success code too and would let a body through that did not pass the test.
  if (QORPolyBodyIsClosed::IsBodyClosed(*body) == S_OK && decorated.IsClosed() &&
      Poly::IsValid(*body) == S_OK)
    return body;
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  const BodyPtr copy = QORPolyBody::NewNative();
  // A failed conversion falls back to the body as it is. The operand is therefore not null, which
  // the facet count in the constructor of Intersector relies on.
  if (FAILED(QORPolyBodyToPolyMeshConverter().Run(*body, *mesh)) || !copy->MakeFace(mesh.get())) return body;
  Poly::SetSolidType(*copy);
  return copy;
}

/// The intersection of two solids, in the frame of the first, by one way after the other until one succeeds.
class Intersector {
 public:
  Intersector(const QORPolyInterfDecoratedPolyBody& first, const QORPolyInterfDecoratedPolyBody& second,
              QORSoftwareConfiguration* configuration)
      : _decorated{&first, &second}, _operands{MakeOperand(first), MakeOperand(second)} {
    // Read once per process, so a later change of the variable has no effect.
    static const bool isSingleThreaded = QORGetEnv("QORPolyClashContactInterfBuilderNoMultithread");
    _options.SetDoFiltering(false);
    _options.SetDisableIterativeConvergence(true);
    _options.SetDisableDecimation(true);
    _options.SetSoftwareConfiguration(configuration);
    // The sum over both operands counts: 12000 and 7999 facets make 19999 and run on one thread,
    // while one facet more allows several.
    _options.SetDisableMultithreading(
        isSingleThreaded || Poly::GetNbFacets(*_operands[0]) + Poly::GetNbFacets(*_operands[1]) < FewFacets);
    _options.SetAcceptNonManifoldElement(true);
    // The copy must come after the common settings, since later changes to _options would not
    // reach it. From here on the two sets differ in the mesh boolean and the legacy switch.
    _meshOptions = _options;
    _meshOptions.SetDoMeshBoolean(true);
    _meshOptions.SetIgnoreLegacySwitch(false);
  }

  /// The result is null when the two only touch.
  HRESULT Run(BodyPtr& result) {
    static const bool avoidsClipping = QORGetEnv("QORPolyClashContactInterfBuilder_NoClipping");
    // A success ends the search even when the result is null, because two solids that only touch
    // have no common volume. The result is then handed out without a repair.
    if (SUCCEEDED(avoidsClipping ? RunBoolean(_options, result) : Clip(result))) return S_OK;
    HRESULT code = RunBoolean(_meshOptions, result);
    if (FAILED(code)) {
      for (int side = 0; side < 2; ++side) {
        // The repaired bodies replace the operands, so both booleans below work on them. If one
        // side cannot be repaired, the code of the failed boolean is returned.
        _operands[side] = Repair(*_operands[side], side);
        if (!_operands[side]) return code;
      }
      code = RunBoolean(_options, result);
      if (FAILED(code)) code = RunBoolean(_meshOptions, result);
    }
    // A result that was harder to get is repaired as well, with the accuracy of side 0 because it
    // lies in the frame of the first body. If that repair gives nothing, the unrepaired result
    // stays.
    if (const BodyPtr repaired = result ? Repair(*result, 0) : nullptr) result = repaired;
    return code;
  }

 private:
  HRESULT Clip(BodyPtr& result) const {
    QORPolyBodyClipping clipping;
    clipping.Set(_options.GetSoftwareConfiguration());
    clipping.SetDisableMT(_options.DoDisableMultithreading());
    clipping.SetOneMeshResult(true);
    clipping.SetAcceptNonManifoldElement(true);
    const HRESULT code = clipping.Clip({_operands[0].get(), &_decorated[0]->GetPosition(), 0},
                                       {_operands[1].get(), &_decorated[1]->GetPosition(), 1});
    result = clipping.GetResult();
    return code;
  }

  /// With the accuracy of that side; null when it gives no body.
  BodyPtr Repair(const QORPolyBody& body, int side) const {
    QORPolyBodyRepair::Options<1> options(_decorated[side]->GetTolerance());
    options.SetSoftwareConfiguration(_options.GetSoftwareConfiguration());
    // The accuracy holds for the placed body, but the repair works in the body's own coordinates.
    // With an accuracy of 0.2 and a largest stretch of 2, the sag is 0.1.
    options.SetSAG(_decorated[side]->GetAccuracy() / _decorated[side]->GetPosition().GetLargestStretch());
    QORPolyBodyRepair repair(options);
    QORPolyBody* made = nullptr;
    if (SUCCEEDED(repair.Run(body, nullptr, nullptr))) repair.GetResult(made);
    return BodyPtr::Attach(made);
  }

  HRESULT RunBoolean(const QORPolyBodyBooleanOptions& options, BodyPtr& result) const {
    QORPolyBody* made = nullptr;
    const HRESULT code = QORPolyBodyBoolean(&options).Run(*_operands[0], &_decorated[0]->GetPosition(),
                                                          *_operands[1], &_decorated[1]->GetPosition(),
                                                          QORPolyBoolean::eBooleanIntersection, made);
    // Assigned on failure too, so that nothing from an earlier attempt remains in the result.
    result = BodyPtr::Attach(made);
    return code;
  }

  const QORPolyInterfDecoratedPolyBody* _decorated[2];
  BodyPtr _operands[2];
  QORPolyBodyBooleanOptions _options, _meshOptions;
};

}  // namespace

std::pair<Warning::WarningType, Warning::WarningType> AddIntersectionVolume(
    const QORPolyInterfDecoratedPolyBody& first, const QORPolyInterfDecoratedPolyBody& second,
    QORSoftwareConfiguration* configuration, zul::SharedPtr<QORIPolyMesh>& mesh) {
  const auto unless = [](bool isFine, Warning::WarningType type) {
    return isFine ? Warning::NoWarning : type;
  };
  const bool isSolid[2] = {MayBeSolid(*first.GetPolyBody()), MayBeSolid(*second.GetPolyBody())};
  if (!isSolid[0] || !isSolid[1])
    return {unless(isSolid[0], Warning::NotASolid), unless(isSolid[1], Warning::NotASolid)};

  BodyPtr common;
  HRESULT code = Intersector(first, second, configuration).Run(common);
  // A null or empty intersection is no failure: the mesh stays as it was, and a null one stays
  // null.
  if (SUCCEEDED(code) && common && Poly::GetNbFacets(*common) > 0) {
    if (!mesh) mesh = zul::SharedPtr<QORIPolyMesh>::Attach(QORPolyMeshImpl::New());
    // The position of the first body takes the result out of that body's frame. A failure here is
    // reported like a failed intersection.
    code = QORPolyBodyToPolyMeshConverter().Run(*common, *mesh, &first.GetPosition());
  }
  if (FAILED(code)) return {Warning::IntersectionFailed, Warning::IntersectionFailed};
  return {unless(first.IsClosed(), Warning::NotClosed), unless(second.IsClosed(), Warning::NotClosed)};
}

}  // namespace Poly::Interferences
