/*
 * Reads typed members of JSON documents, with plug-ins for types such as frames. A typed request
 * looks up its plug-in by name in a map under a mutex, and the plug-in calls back into the
 * services for the numbers it needs. The frame readers have to be registered before frames are
 * requested; until then such a request prints a message and returns false.
 */
#include "QORMathStreamJSONServices.h"

#include "QORMathTransformation.h"
#include "QORZULOutput.h"

namespace {

bool Read(const QORMathStreamJSONServices& services, const JUVSysJSONValue& value, QORMathAxis& frame) {
  QORMathVector vectors[4];
  const char* keys[] = {"Origin", "First", "Second", "Third"};
  for (int i = 0; i < 4; ++i) {
    // Three elements beforehand make the services insist on exactly three numbers; an origin of
    // two fails.
    std::vector<double> numbers(3);
    if (!services.CheckAndGet(value, keys[i], numbers)) return false;
    vectors[i] = {numbers[0], numbers[1], numbers[2]};
  }
  frame = {QORMathPoint() + vectors[0], vectors[1], vectors[2], vectors[3]};
  // Only the verdict counts here, the transformation itself is dropped. The frame is already
  // overwritten by then, so callers pass a scratch value.
  return SUCCEEDED(QORMathTransformation().SetFromAxisToOIJK(frame));
}

// Stops at the first bad element and leaves the earlier frames in the vector, which the plug-in
// then discards.
bool Read(const QORMathStreamJSONServices& services, const JUVSysJSONValue& value,
          std::vector<QORMathAxis>& frames) {
  std::vector<JUVSysJSONValue> elements;
  if (!value.Get(elements)) return false;
  for (const JUVSysJSONValue& element : elements)
    if (!Read(services, element, frames.emplace_back())) return false;
  return true;
}

// The target must really point to a T, since the cast from void cannot check it. Reading into a
// local first keeps the target unchanged on failure.
template <class T>
class MathPlugin : public QORMathStreamJSONServices::CheckAndGetPlugin {
  bool CheckAndGet(const QORMathStreamJSONServices& services, const JUVSysJSONValue& document,
                   const QORUnicodeString& key, void* target) const override {
    JUVSysJSONValue member;
    T read;
    if (!document.GetMember(key, member) || !Read(services, member, read)) return false;
    *static_cast<T*>(target) = std::move(read);
    return true;
  }
};

}  // namespace

QORMathStreamJSONServices& QORMathStreamJSONServices::Default() {
  static QORMathStreamJSONServices services;
  return services;
}

bool QORMathStreamJSONServices::CheckAndGet(const JUVSysJSONValue& document, const QORUnicodeString& key,
                                            std::vector<double>& target) const {
  std::vector<double> numbers;
  // The explicit template argument selects the general reader; without it this overload would call
  // itself forever.
  if (!CheckAndGet<std::vector<double>>(document, key, numbers)) return false;
  // A target of size 3 rejects four numbers and stays as it was, while an empty one takes any
  // count.
  if (!target.empty() && target.size() != numbers.size()) return false;
  target = std::move(numbers);
  return true;
}

bool QORMathStreamJSONServices::CheckAndGet(const JUVSysJSONValue& document, const std::string& type,
                                            const QORUnicodeString& key, void* target) const {
  // The lookup has released the mutex by now, so the plug-in may use the services again without a
  // deadlock.
  if (const CheckAndGetPlugin* plugin = GetUserCheckAndGet(type))
    return plugin->CheckAndGet(*this, document, key, target);
  QORZULOutput::GetOut()
      << "[Error] No CheckAndGetPlugin was register with RegisterUserCheckAndGet for the type='" + type +
             "' cannot read\n";
  return false;
}

void QORMathStreamJSONServices::RegisterUserCheckAndGet(const std::string& type,
                                                        const CheckAndGetPlugin* plugin) {
  const std::lock_guard lock(_mutex);
  _plugins[type] = plugin;
}

const QORMathStreamJSONServices::CheckAndGetPlugin* QORMathStreamJSONServices::GetUserCheckAndGet(
    const std::string& type) const {
  const std::lock_guard lock(_mutex);
  const auto found = _plugins.find(type);
  return found == _plugins.end() ? nullptr : found->second;
}

void QORMathStreamJSONServices::RegisterCheckAndGetQORMathExtension(QORMathStreamJSONServices* services) {
  // Static, because the services keep only pointers to these readers.
  static const MathPlugin<QORMathAxis> axis;
  static const MathPlugin<std::vector<QORMathAxis>> axes;
  if (!services) services = &Default();
  // Readers look for the single frame, so that one comes last.
  services->RegisterUserCheckAndGet(AxesType, &axes);
  services->RegisterUserCheckAndGet(AxisType, &axis);
}
