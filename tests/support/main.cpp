// JavaScriptCore, which runs the system's proxy script, uses signals to stop a script that takes
// too long. So don't let doctest replace the signal handlers.
#define DOCTEST_CONFIG_NO_POSIX_SIGNALS
#define DOCTEST_CONFIG_IMPLEMENT_WITH_MAIN
#include <doctest/doctest.h>
