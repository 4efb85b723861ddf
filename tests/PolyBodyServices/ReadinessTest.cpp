/*
 * Checks whether bodies are ready for conversion and compares the answer with the codes logged on
 * the body. A table pairs bodies with the expected answer and the entries of both diagnoses, the
 * general and the geometric one. The other tests cover entries that an earlier check has left and
 * a callback that stops the run.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyToQORBodyChecker.h"
#include "QORProgressCallback.h"

namespace {

using test::Soup;
using Checker = QORPolyBodyToQORBodyChecker;

zul::SharedPtr<QORPolyBody> MakeBox(const Soup& box) { return test::MakeBody(box, test::SidesOfBox(box)); }

std::vector<int> GetCodes(const QORPolyBodyDiagnosis& diagnosis) {
  std::vector<int> codes;
  for (const auto& error : diagnosis.GetErrors()) codes.push_back(error.code);
  return codes;
}

TEST(Readiness, TellsWhatIsMissing) {
  const Soup box = test::Box({0, 0, 0}, {10, 20, 30});
  const auto open = MakeBox(box);
  QORPolyFace* lid = open->GetFace(1);
  open->DeleteFace(lid);

  const auto sliver = QORPolyBody::NewNative();
  // Two opposite triangles on three points of one line share all their sides but cover no area, so
  // this face is not open, just degenerate.
  for (const Soup& face : {box, Soup{{{50, 0, 0}, {51, 0, 0}, {52, 0, 0}}, {{0, 1, 2}, {0, 2, 1}}}})
    sliver->MakeFace(test::MakeMesh(face).get());

  const struct {
    const char* name;
    zul::SharedPtr<QORPolyBody> body;
    HRESULT answer;
    std::vector<int> codes, geoCodes;
  } cases[] = {
      {"box", MakeBox(box), S_OK, {}, {}},
      {"triangles without area", sliver, S_FALSE, {}, {0x10042}},
      {"nothing", QORPolyBody::NewNative(), S_FALSE, {Checker::Empty}, {}},
      {"without lid", open, S_FALSE, {Checker::Open}, {Checker::GeometricallyOpen}},
      {"far out", MakeBox(test::Box({0, 0, 0}, {1, 1, 1.1e6})), S_FALSE, {}, {Checker::TooLarge}},
      {"far out, frozen",
       test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1.1e6})),
       S_FALSE,
       {},
       {Checker::TooLarge}},
  };
  // The same body is checked three times: a full check must not change the answer of a plain one
  // after it, and codes must not pile up.
  for (const auto& [name, body, answer, codes, geoCodes] : cases)
    for (const bool full : {false, true, false}) {
      SCOPED_TRACE(name);
      EXPECT_EQ(Checker::Check(*body, QORGetDefaultTolerance(), full), answer);
      EXPECT_EQ(GetCodes(*Poly::GetDiagnosis(*body)), codes);
      EXPECT_EQ(GetCodes(*Poly::GetGeoDiagnosis(*body)), geoCodes);
      EXPECT_EQ(Poly::IsValid(*body), S_OK) << "or booleans would refuse it from now on";
    }

  const QORMathTransformation aside(QORMathVector(1, 2, 3));
  // The second box is moved by less than its size, so the two skins cross.
  const auto crossing = test::MakeBody(test::Together({box, test::Moved(box, aside)}));
  EXPECT_EQ(Checker::Check(*crossing), S_FALSE);
  EXPECT_FALSE(GetCodes(*Poly::GetGeoDiagnosis(*crossing)).empty());
}

TEST(Readiness, ThinTrianglesThatAnEarlierCheckHasLoggedDoNotCount) {
  const auto sheetMetal = MakeBox(test::Box({0, 0, 0}, {10, 20, 0.02}));
  EXPECT_EQ(QORPolyBodyGeoChecker().FullCheck(*sheetMetal, 1e-3), S_OK);
  // Without entries in the log the check below would show nothing.
  EXPECT_FALSE(GetCodes(*Poly::GetGeoDiagnosis(*sheetMetal)).empty());
  EXPECT_EQ(Checker::Check(*sheetMetal), S_OK);
}

TEST(Readiness, StopsWhereTheCallbackRefuses) {
  struct Refusing final : QORProgressCallback {
    double last = 0, limit = 0;
    bool SetProgress(double done, double total) override {
      EXPECT_GE(done / total, last);
      last = done / total;
      // Refuses once the reported share reaches the limit. With 0 that is the first report; with
      // 0.89 the run has to report a share that high before it ends, or E_ABORT would not come.
      return last < limit;
    }
  };
  for (const double limit : {0.0, 0.1, 0.5, 0.89}) {
    const auto callback = zul::MakeShared<Refusing>();
    callback->limit = limit;
    const auto body = MakeBox(test::Box({0, 0, 0}, {1, 1, 1}));
    EXPECT_EQ(Checker::Check(*body, QORGetDefaultTolerance(), true, nullptr, callback.get()), E_ABORT)
        << limit;
  }
}

}  // namespace
