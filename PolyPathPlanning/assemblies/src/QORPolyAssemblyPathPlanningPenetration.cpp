// The three ways in which a pass allows a penetration: a shrunk part, a contact accuracy, or measured depths.
#include "PolyPlacedBodies.h"
#include "QORPolyAssemblyPathPlanning.h"
#include "QORPolyBodyBVHTreeSet.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyPPReport.h"

using namespace Poly::Planning;

namespace {

struct FixedAccuracyChooser : QORPolyInterfClashContactOper::AccuracyChooser {
  explicit FixedAccuracyChooser(double value) : accuracy(value) {}
  double ChooseAccuracy(double) override { return accuracy; }
  double accuracy;
};

/// Fails when the offset cannot be trusted; the result is null when nothing is left.
HRESULT Shrink(QORPolyBodyFuzzyOffset& offset, PlacedBodies& placed, double depth,
               zul::SharedPtr<QORPolyBody>& result) {
  constexpr int MostProblems = 10;
  constexpr double DepthPerAccuracy = 1.8;  // above 1, so that what is off by its accuracy is still smaller
  std::vector<QORPolyBody*> bodies;
  std::vector<QORMathTransformation*> placements;
  for (auto& [body, placement] : placed) {
    bodies.push_back(body.get());
    placements.push_back(&placement);
  }
  int nbProblems = 0;
  offset.Compute(bodies.data(), placements.data(), bodies.size(), -depth, depth / DepthPerAccuracy,
                 &nbProblems, 0, 0);
  QORPolyBody* body = nullptr;
  if (nbProblems > MostProblems || FAILED(offset.GetResult(body))) return E_FAIL;
  result = zul::SharedPtr<QORPolyBody>::Attach(body);
  return S_OK;
}

zul::SharedPtr<QORPolyBody> Decimate(const zul::SharedPtr<QORPolyBody>& body, double deviation) {
  QORPolyBodyJoinDecimateBuilder builder;
  builder.SetChordalDeviation(deviation, 0);
  const zul::SharedPtr<QORPolyBody> light = SUCCEEDED(builder.AddPolyBody(*body)) ? builder.Run() : nullptr;
  const int nbTriangles = light ? Poly::GetNbFacets(*light) : 0;
  QORPolyPPReport::Write(" triangle offset ", Poly::GetNbFacets(*body), " decim ", nbTriangles, "\n");
  return nbTriangles > 0 ? light : body;
}

}  // namespace

void QORPolyAssemblyPathPlanning::SetupPenetrationAlgorithm(QORBVHTreeSet& moving,
                                                            Checker::MultiPassClash& pass) {
  // Whatever returns early leaves the plain way, in which the depths of the records count.
  QORPolyInterferenceOper& oper = *pass.m_ClashSolver;
  oper.SetSecondOperand(&moving);
  pass.m_PenetrationModel.reset();
  if (pass.m_AccuracyChooser) {
    oper.CastToClashContactOper()->SetContactAccuracyChooser(nullptr);
    pass.m_AccuracyChooser.reset();
  }
  const double depth = pass.m_ClashPenetration;
  if (!(depth > 0) || !m_OffsetOperator || oper.CastToOOCPointCloudOper()) return;

  const auto model = std::make_shared<QORPolyBodyBVHTreeSet>();
  for (const MovingObject& object : m_InitialPositions) {
    if (!Names(pass.m_MovingIds, object.id)) continue;
    PlacedBodies bodies;
    CollectTreeBodies(*moving.GetTree(*moving.GetObjectNode(object.id)), bodies);
    if (bodies.empty()) return;
    for (const auto& placed : bodies)
      if (QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*placed.first) != 0) return;
    zul::SharedPtr<QORPolyBody> shrunk;
    if (FAILED(Shrink(*m_OffsetOperator, bodies, depth, shrunk))) return UseContactAccuracy(moving, pass);
    // An object that is missing from the model would pass through everything.
    if (!shrunk || Poly::GetNbFacets(*shrunk) == 0) return;
    if (FAILED(model->AddPolyBody(object.id, *Decimate(shrunk, oper.GetTolerance().GetResolution()),
                                  &object.initial)))
      return;
  }
  if (QORPolyInterfClashOper* clash = oper.CastToClashOper()) clash->ComputePenetrationVectors(false);
  pass.m_ClashPenetration = -1;
  pass.m_PenetrationModel = model;
  oper.SetSecondOperand(model.get());
}

/// Both sides are pulled back by half of the depth before they count as crossing.
void QORPolyAssemblyPathPlanning::UseContactAccuracy(QORBVHTreeSet& moving, Checker::MultiPassClash& pass) {
  auto contact = std::make_unique<QORPolyInterfClashContactOper>(pass.m_ClashSolver->GetTolerance());
  contact->SetMemoryConsumptionHint(QORPolyInterferenceOper::HIGH);
  contact->CheckWaterTightness(false);
  contact->CheckInclusionInsideOpenObjects(false);
  contact->SetMaximalNumberOfThreads(1);
  pass.m_AccuracyChooser = std::make_shared<FixedAccuracyChooser>(0.5 * pass.m_ClashPenetration);
  contact->SetContactAccuracyChooser(pass.m_AccuracyChooser.get());
  contact->SetFirstOperand(m_Scene);
  contact->SetSecondOperand(&moving);
  if (pass.m_OwnsClashSolver) delete pass.m_ClashSolver;
  pass.m_ClashSolver = contact.release();
  pass.m_OwnsClashSolver = true;
  pass.m_ClashPenetration = -1;
}
