/*
 * Runs the subjects one after the other, so that they don't compete for the processor. `measure`
 * is the stopwatch they share, and its columns match the heading that `main` prints first.
 */
#include "bench/bench.h"

namespace korvel::bench {

void measure(const std::string& what, const std::function<void()>& work) {
    using namespace std::chrono;
    work();  // warms up caches

    std::vector<double> ms;
    const auto end = steady_clock::now() + seconds(1);
    do {
        const auto start = steady_clock::now();
        work();
        ms.push_back(duration<double, std::milli>(steady_clock::now() - start).count());
    } while (steady_clock::now() < end);

    std::ranges::sort(ms);
    // With 100 runs, these are the sorted times at index 50 and 95. With a single run, both are at
    // index 0.
    fmt::print("{:<60} {:>10.3f} {:>10.3f} {:>8}\n", what, ms[ms.size() / 2],
               ms[ms.size() * 19 / 20], ms.size());
}

}  // namespace korvel::bench

int main() {
    fmt::print("{:<60} {:>10} {:>10} {:>8}\n", "", "median ms", "95 % ms", "runs");
    korvel::bench::chat_packages();
    korvel::bench::codex_config();
    korvel::bench::json_values();
    korvel::bench::model_proxy();
    korvel::bench::zelvo_store();
    korvel::bench::zelvo_threads();
}
