// Every look at the clock is a second later than the one before, so that a test which depends on the second it runs in
// fails each time.
#include <sys/time.h>

#include <atomic>
#include <ctime>

extern "C" __attribute__((visibility("default"))) time_t time(time_t* result) noexcept {
  static std::atomic<time_t> looks{0};
  timeval now;
  gettimeofday(&now, nullptr);
  time_t const later = now.tv_sec + looks++;
  if (result) *result = later;
  return later;
}
