/*
 * Checks that an extension given to an operator hears state 2 once the operator is done. Extension
 * keeps the last state it was told. The router and the depenetration are expected to report by the
 * end of their lifetime, the offset by the end of its first run.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "QORPoly2DOrthogonalRouting.h"
#include "QORPolyBodyOffsetOper.h"
#include "QORPolyInterfDepenetrationOper.h"
#include "QORechExt.h"

namespace {

struct Extension : QORechExt {
  void OverloadInvokeChangeComponentState(int, int to, void*) override { state = to; }
  int state = 0;
};

TEST(Recorder, HearsWhenAnOperatorIsDone) {
  constexpr int Done = 2;
  const auto ofRouting = zul::MakeShared<Extension>(), ofDepenetration = zul::MakeShared<Extension>(),
             ofOffset = zul::MakeShared<Extension>();
  {
    // The inner block destroys both operators before their states are read; the extensions outlive
    // it.
    QORPoly2DOrthogonalRouting routing(QORMathBox2D(), 0);
    routing.SetKestruneExtension(ofRouting.get());
    QORPolyInterfDepenetrationOper depenetration;
    depenetration.SetExtension(ofDepenetration.get());
    EXPECT_EQ(ofRouting->state + ofDepenetration->state, 0);
  }
  EXPECT_EQ(ofRouting->state, Done);
  EXPECT_EQ(ofDepenetration->state, Done);

  // An offset is followed for one run only.
  QORPolyBodyOffsetOper offset;
  test::Triangles cube;
  cube.AddBox({0, 0, 0}, {1, 1, 1});
  const test::Mesh mesh = test::MakeMesh(cube);
  offset.SetMesh(mesh.get());
  offset.SetOffsetValue(0.1);
  offset.SetKestruneExtension(ofOffset.get());
  EXPECT_EQ(offset.Run(), S_OK);
  // Sets the state back to 0, so that a report from the second run would show.
  EXPECT_EQ(std::exchange(ofOffset->state, 0), Done);
  EXPECT_EQ(offset.Run(), S_OK);
  EXPECT_EQ(ofOffset->state, 0);
}

}  // namespace
