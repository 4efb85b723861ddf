// Lets one allocation after the other fail.
#include <gtest/gtest.h>

#include <functional>

#include "Bodies.h"
#include "PolyThreadLimit.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyExactBoolean3D.h"
#include "QORPolyMeshTriangleMultiplicityLayer.h"
#include "ShortMemory.h"

namespace {

/// Every number that can be read from the mesh.
std::vector<double> Describe(const QORIPolyMesh& mesh) {
  std::vector<double> numbers{1.0 * mesh.GetMaxVertexIndex(), 1.0 * mesh.GetMaxTriangleIndex(),
                              1.0 * mesh.GetNbTriangles()};
  const auto layer = QORPolyMeshTriangleMultiplicityLayer::Find(mesh);
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    // The first slot holds the triangle's number and the next three its corners. The last two are
    // the multiplicities, which stay 0 when the mesh has no layer.
    int values[6] = {triangle};
    mesh.GetTriangle(triangle, values + 1);
    if (layer) layer->Get(triangle, values[4], values[5]);
    numbers.insert(numbers.end(), values, values + 6);
  }
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
    if (QORMathPoint p; SUCCEEDED(mesh.GetVertexPosition(vertex, p)))
      numbers.insert(numbers.end(), {p.x, p.y, p.z});
  return numbers;
}

// Each round refuses a later allocation, so nbFailures is both the number of failed rounds and the
// budget of the next. The loop ends with the first round that gets through within its budget.
TEST(ExactBooleanInPlace, LeavesTheMeshAloneWhicheverAllocationFails) {
  const test::Soup first =
      test::Together({test::Box({0, 0, 0}, {4, 4, 4}), test::Box({9, 0, 0}, {10, 1, 1})});
  const test::Soup second = test::Box({1, 2, 3}, {5, 6, 7});
  const auto tool = test::MakeMesh(second);
  // With one thread the order of allocations does not depend on how tasks interleave.
  const Poly::ThreadLimit oneAfterTheOther(1);
  for (const int form : {0, 1, 2}) {
    int nbFailures = 0;
    for (bool hasFailed = true; hasFailed; nbFailures += hasFailed) {
      const auto mesh = test::MakeMesh(form == 0 ? first : test::Together({first, second}));
      if (form > 0) {
        // Triangles 1 to 24 come from the two boxes of the first soup and get multiplicities (1,
        // 0); 25 to 36 come from the second and get (0, 1).
        const auto layer = QORPolyMeshTriangleMultiplicityLayer::New(*mesh);
        for (int triangle = 1; triangle <= 36; ++triangle)
          layer->Set(triangle, triangle <= 24, triangle > 24);
      }
      const std::vector<double> before = Describe(*mesh);
      zul::SharedPtr<QORPolyBody> body;
      // Set beforehand so that an escaping bad_alloc counts as a failure just like a returned
      // code.
      HRESULT code = E_OUTOFMEMORY;
      // Set only after the mesh and its description exist, so that their allocations do not use up
      // the budget.
      test::allocationsBeforeFailure = nbFailures;
      try {
        QORPolyExactBoolean3D oper;
        code = form == 0
                   ? oper.Run(QORPolyBoolean::eBooleanUnion, *mesh, nullptr, *tool, nullptr, *mesh, &body)
               : form == 1 ? oper.Run(QORPolyBoolean::eBooleanSubtraction, *mesh, &body)
                           : oper.RunEnvelopComputation(*mesh, &body);
      } catch (const std::bad_alloc&) {
      }
      hasFailed = test::allocationsBeforeFailure.exchange(-1) < 0;
      // A refused allocation need not make the run fail. The next two checks therefore go by the
      // code: a body and a changed mesh on success, neither on failure.
      ASSERT_TRUE(hasFailed || code == S_OK);
      ASSERT_EQ(FAILED(code), !body);
      ASSERT_EQ(FAILED(code), Describe(*mesh) == before) << "form " << form << ", allocation " << nbFailures;
    }
    EXPECT_GT(nbFailures, 100);
  }
}

/// Here triangles are cut by tasks that share them.
TEST(ExactBooleanInPlace, AFailureEndsTheWholeEnvelope) {
#ifdef QOR_PLAIN_THREADS
  const Poly::ThreadLimit one(1);  // the plain threads of that build cannot start without memory
#endif
  std::vector<test::Soup> heap;
  // The centres form a 4 x 4 x 4 grid with steps of 0.3; i = 37 gives (0.3, 0.3, 0.6).
  for (int i = 0; i < 64; ++i)
    heap.push_back(test::Sphere({0.3 * (i % 4), 0.3 * (i / 4 % 4), 0.3 * (i / 16)}, 1, 3));
  const auto mesh = test::MakeMesh(test::Together(heap));
  const std::vector<double> before = Describe(*mesh);
  // The tasks get their threads here: the library behind them waits for ever when it lacks memory for that.
  ASSERT_EQ(QORPolyExactBoolean3D().RunEnvelopComputation(*test::MakeMesh(test::Together(heap)), nullptr),
            S_OK);
  bool hasFailed = true;
  int nbFailures = 0;
  // The budget grows by a factor, as trying each allocation would take too many rounds. More than
  // 20 failures means that a budget of 190 (1.3 to the power 20) was still too small.
  for (double at = 1; hasFailed; at *= 1.3, nbFailures += hasFailed) {
    HRESULT code = E_OUTOFMEMORY;
    test::allocationsBeforeFailure = static_cast<int>(at);
    try {
      // The same mesh serves each round, which works because a failed run must leave it unchanged
      // and a successful one ends the loop.
      code = QORPolyExactBoolean3D().RunEnvelopComputation(*mesh, nullptr);
    } catch (const std::bad_alloc&) {
    }
    hasFailed = test::allocationsBeforeFailure.exchange(-1) < 0;
    ASSERT_EQ(code, hasFailed ? E_OUTOFMEMORY : S_OK) << at;
    ASSERT_EQ(hasFailed, Describe(*mesh) == before) << at;
  }
  EXPECT_GT(nbFailures, 20);
}

}  // namespace
