/*
 * Cuts thin plates in half in three ways, by a boolean intersection, a combine and a splitter, and
 * expects half of the volume each time. All three work with the same tolerant options and hand
 * their code and result to one lambda, which owns the result, counts refusals and checks the
 * volume. Single refusals are allowed, but they must stay below a quarter of the runs.
 */
#include "Origins.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyCombine.h"
#include "QORPolyBodySplitter.h"

using namespace test;

namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;

/// A cut near a corner can join the two sides of such a plate, and tilt both. Planes through its middle leave
/// half of it on each side.
TEST(ThinPlates, KeepTheirVolumeOrAreRefused) {
  constexpr double Tolerance = 1;
  QORPolyBodyBooleanOptions options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(Tolerance);
  int nbRuns = 0, nbRefused = 0;
  for (const double thickness : {1.1, 1.5, 2.0})
    for (int i = 0; i < Cases(30); ++i) {
      // The seed is i alone, so all three thicknesses meet the same lengths, widths and turns.
      Random random(i);
      const double length = Uniform(random, 80, 200), width = Uniform(random, 80, 200);
      const BodyPtr plate = MakeBody(Box({-length, -width, 0}, {length, width, thickness}));
      const Soup above = Box({-999, -999, 0}, {999, 999, 999}), sheet = Square(999);
      const QORMathTransformation turn(Uniform(random, 0.8, 1.5),
                                       QORMathLine({0, 0, thickness / 2}, QORMathVector(1, i % 7, 0)));
      const BodyPtr half = MakeBody(Moved(above, turn)), plane = MakeSheet(Moved(sheet, turn));
      const auto expectHalf = [&](const char* what, HRESULT code, QORPolyBody* result) {
        const BodyPtr body = BodyPtr::Attach(result);
        ++nbRuns;
        if (code == E_FAIL) return void(++nbRefused);
        ASSERT_EQ(code, S_OK) << what << ' ' << thickness << ' ' << i;
        const double volume = 2 * length * width * thickness;
        // The plane z = 0 turns about a line at height thickness / 2, so it misses the centre of
        // the plate by up to 1. The 5 percent leave room for that.
        EXPECT_NEAR(Volume(ToSoup(*body)), volume, 0.05 * volume) << what << ' ' << thickness << ' ' << i;
      };
      QORPolyBody* result = nullptr;
      HRESULT code = QORPolyBodyBoolean(&options).Run(*plate, nullptr, *half, nullptr,
                                                      QORPolyBoolean::eBooleanIntersection, result);
      expectHalf("boolean", code, result);
      QORPolyBodyCombine combine(&options);
      code = combine.Run(*plate, nullptr, *half, nullptr);
      // The lambda has taken over the former pointer. If Run fails, GetResult is skipped, and the
      // old pointer would be attached a second time.
      result = nullptr;
      if (SUCCEEDED(code)) code = combine.GetResult(result, nullptr, QORPolyBodyCombine::eLHSLHS);
      expectHalf("combine", code, result);
      QORPolyBodySplitter splitter(&options);
      code = splitter.Run(*plate, nullptr, *plane, nullptr, 0);
      result = nullptr;
      if (SUCCEEDED(code)) code = splitter.GetResult(result, nullptr, QORPolyBodySplitter::eLHS, 0);
      expectHalf("splitter", code, result);
    }
  EXPECT_LT(nbRefused, nbRuns / 4);
}

}  // namespace
