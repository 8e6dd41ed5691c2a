/** How an operation ended, in the words of the store and of the user. */
export interface Outcome {
  delivery: "accepted" | "delivered" | "indeterminate";
  effect: "none" | "possible" | "confirmed";
  state: "failed" | "indeterminate";
  reasonCode: string;
  message: string;
}

/** What is known of a run that failed. */
export interface Facts {
  /** Who had the thread when the run wanted it; null once the run had it itself. */
  owner: string | null;
  /** Another program on this computer writes the conversation. */
  writerConflict: boolean;
  /** And is at work on it. */
  runningElsewhere: boolean;
  stalled: boolean;
  /** Codex had the message, and may have acted on it. */
  submitted: boolean;
  /** Codex was done with it. */
  finished: boolean;
}

const untouched = { delivery: "accepted", effect: "none", state: "failed" } as const;
const unclear = { delivery: "indeterminate", effect: "possible", state: "indeterminate" } as const;

export function outcomeOf(facts: Facts): Outcome {
  if (facts.owner === "unknown")
    return {
      ...untouched,
      reasonCode: "owner_unknown",
      message: "无法安全确认此会话的写入状态。请在电脑端运行 Zelvo 诊断后再继续。",
    };
  if (facts.owner === "zelvo")
    return {
      ...untouched,
      reasonCode: "owner_busy",
      message: "此会话已有一项 Zelvo 任务正在执行，请等待其结束。",
    };
  if (facts.writerConflict && !facts.runningElsewhere)
    return {
      ...untouched,
      reasonCode: "local_writer_needs_choice",
      message: "电脑上的 ChatGPT 正开着这条会话。可以另开一条继续，或重启电脑上的 ChatGPT 连接。",
    };
  if (facts.writerConflict || facts.owner === "local_external")
    return {
      ...untouched,
      reasonCode: "local_writer_still_active",
      message: "电脑上的任务程序正在执行这条会话。等它结束后，在手机上重试这条消息。",
    };
  if (facts.stalled)
    return {
      ...unclear,
      reasonCode: "codex_stalled",
      message:
        "电脑上的任务程序长时间没有响应，这一轮已经中止。它可能已经改动过文件，请在电脑端确认后再继续。",
    };
  if (facts.finished)
    return {
      ...{ delivery: "delivered", effect: "confirmed", state: "failed" },
      reasonCode: "artifact_persistence_failed",
      message: "任务程序已完成处理，但生成文件未能完整保存。请在电脑端检查结果。",
    };
  if (facts.submitted)
    return {
      ...unclear,
      reasonCode: "effect_result_unknown",
      message: "任务程序执行状态无法确认。为避免重复修改，Zelvo 不会自动重试，请先在电脑端检查结果。",
    };
  return {
    ...untouched,
    reasonCode: "runner_start_failed",
    message: "无法启动任务程序，请在电脑端检查后重试。",
  };
}
