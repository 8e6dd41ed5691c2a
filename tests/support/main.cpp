// JavaScriptCore, which runs proxy scripts, stops them with signals. Don't let doctest replace its
// signal handlers.
#define DOCTEST_CONFIG_NO_POSIX_SIGNALS
#define DOCTEST_CONFIG_IMPLEMENT_WITH_MAIN
#include <doctest/doctest.h>
