korvel_library(chat-transfer FOLDERS packages/chat-transfer USES base)
target_link_libraries(app PUBLIC chat-transfer)
