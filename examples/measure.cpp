// Reads bodies from mesh files and prints how large they are.
//
//   measure FILE...

#include <cstdio>
#include <exception>

#include "MeshBody.h"
#include "QORPolyBodyQueries.h"

namespace {

void Measure(const char* fileName) {
  const auto body = MakeBody(ReadMesh(fileName));
  const Mesh mesh = GetMesh(*body);
  double area = 0, volume = 0;
  for (const auto& [a, b, c] : mesh.triangles) {
    const QORMathVector p = mesh.points[a] - mesh.points[0], q = mesh.points[b] - mesh.points[0],
                        r = mesh.points[c] - mesh.points[0];
    area += ((q - p) ^ (r - p)).Norm() / 2;
    volume += (p ^ q) * r / 6;
  }
  std::printf("%s: %zu triangles, area %.6g mm2, ", fileName, mesh.triangles.size(), area);
  if (QORPolyIsSolidBody(*body) == 0)
    std::printf("volume %.6g mm3\n", volume);
  else
    std::printf("open\n");
}

}  // namespace

int main(int nbArguments, char** arguments) {
  if (nbArguments < 2) {
    std::fprintf(stderr, "usage: measure FILE...   (.obj or .off)\n");
    return 2;
  }
  try {
    for (int i = 1; i < nbArguments; ++i) Measure(arguments[i]);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
