#include "base/failure.h"

#include <cerrno>

namespace korvel {

namespace {

// Returns the reason for a system error. The most frequent ones are in Chinese, because they become
// part of Chinese sentences that the user reads. The others are in English, whatever the desktop's
// language is.
std::string reason_text(int error_number) {
    switch (error_number) {
        case EACCES:
        case EPERM:
            return "没有权限";
        case ENOSPC:
        case EDQUOT:
            return "磁盘空间不足";
        case EROFS:
            return "磁盘是只读的";
        case EIO:
            return "磁盘读写出错";
        case ENOENT:
            return "文件或文件夹不存在";
        case EISDIR:
            return "这是一个文件夹，不是文件";
        case ENOTDIR:
            return "路径中有一部分不是文件夹";
        case EADDRINUSE:
            return "端口已被其他程序占用";
    }
    const auto* text = strerrordesc_np(error_number);
    return text ? text : fmt::format("Unknown error {}", error_number);
}

}  // namespace

SystemFailure::SystemFailure(int error_number)
    : Failure(reason_text(error_number)), reason(static_cast<std::errc>(error_number)) {}

}  // namespace korvel
