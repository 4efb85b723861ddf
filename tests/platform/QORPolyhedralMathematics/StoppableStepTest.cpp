/*
 * Runs a step that reports once and then loops forever, to show that the runner itself asks the
 * callback again and ends the step from within nested loops.
 */
#include <gtest/gtest.h>

#include "PolyForEachRange.h"
#include "PolyStoppableStep.h"

namespace {

struct RefusalAfterReport : QORProgressCallback {
  bool SetProgress(double done, double) override {
    lastDone = done;
    // Agrees to the first report and refuses from the second on.
    return ++nbCalls == 1;
  }
  int nbCalls = 0;
  double lastDone = 0;
};

TEST(RunStoppably, EndsASilentStepFromWithinItsTasks) {
  const auto callback = zul::MakeShared<RefusalAfterReport>();
  const auto goOnForEver = [](QORProgressCallback* progress) -> HRESULT {
    EXPECT_TRUE(progress->SetProgress(40, 100));
    while (true)
      Poly::ForEachRange(100, 1, [](std::size_t, std::size_t, unsigned) {
        Poly::ForEachRange(10, 1, [](std::size_t, std::size_t, unsigned) {});
      });
  };
  EXPECT_EQ(Poly::RunStoppably(callback.get(), goOnForEver), E_ABORT);
  EXPECT_EQ(callback->nbCalls, 2);
  // The second call repeated the progress last reported.
  EXPECT_EQ(callback->lastDone, 40);
  Poly::GoOnOrStop();  // nobody is asked any more
}

}  // namespace
