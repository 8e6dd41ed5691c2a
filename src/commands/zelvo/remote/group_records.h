#pragma once

#include <sys/types.h>

#include "bridge/app.h"

namespace desktop_lib::commands::remote {

std::filesystem::path group_records_of(const App& app);

// A note on disk that this process group is an app-server of ours. It goes with this object; when
// Korvel itself is killed it stays, and the next start ends the group. Never fails: without the
// note, only that help is missing.
class GroupRecord {
 public:
    GroupRecord(std::filesystem::path file, pid_t group);
    GroupRecord(const GroupRecord&) = delete;
    ~GroupRecord();

 private:
    const std::filesystem::path file_;
    const pid_t group_;
};

// Each app-server gets the path of the notes in this variable: so it is found even when Korvel was
// killed before it could take the note.
inline constexpr auto records_variable = "KORVEL_APP_SERVERS";

// Ends the app-servers that an earlier run has left behind.
void end_orphans(const std::filesystem::path& file);

}  // namespace desktop_lib::commands::remote
