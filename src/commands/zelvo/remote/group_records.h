#pragma once

#include <sys/types.h>

#include "bridge/app.h"

namespace desktop_lib::commands::remote {

std::filesystem::path group_records_of(const App& app);

// Records on the disk that a process group is one of our app-servers. The destructor removes the
// record. If Korvel is killed, the next start ends the recorded groups. Ignores failures, because
// the record is needed only for this clean-up.
class GroupRecord {
 public:
    GroupRecord(std::filesystem::path file, pid_t group);
    GroupRecord(const GroupRecord&) = delete;
    ~GroupRecord();

 private:
    const std::filesystem::path file_;
    const pid_t group_;
};

// Korvel sets this environment variable for each app-server that it starts. The value is the path
// of the file that lists the running app-servers. If Korvel is killed before it has added an
// app-server to that file, the next start finds the app-server by this variable.
inline constexpr auto records_variable = "KORVEL_APP_SERVERS";

// Ends the app-servers that an earlier run of Korvel has left behind.
void end_orphans(const std::filesystem::path& file);

}  // namespace desktop_lib::commands::remote
