/*
 * Checks on one guarded int which exceptions leave it usable and which make later calls fail.
 */
#include "base/guarded.h"

#include <doctest/doctest.h>

using namespace korvel;

TEST_CASE("a failure leaves a guarded value usable, any other exception breaks it") {
    Guarded<int> number(1, "状态已损坏");

    CHECK_THROWS_AS(number.with([](int&) { throw Failure("no"); }), Failure);
    number.with([](int& value) { value = 2; });
    CHECK(number.copy() == 2);

    // The 3 is stored before the throw and isn't rolled back, as the last check shows.
    CHECK_THROWS_AS(number.with([](int& value) { value = 3, throw std::bad_alloc(); }),
                    std::bad_alloc);
    CHECK_THROWS_WITH(number.copy(), "状态已损坏");
    CHECK(number.with_even_broken([](int& value) { return value; }) == 3);
}
