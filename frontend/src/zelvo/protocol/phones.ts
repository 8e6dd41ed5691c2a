import { report } from "../../account/reporter";
import { notify } from "../../desktop/notifications";
import { t } from "../../i18n";
import { firstText, type Members, membersOf } from "../../json";
import { call, on } from "../../native";
import type {
  ApprovalRecord,
  CodexHistoryItem,
  DirectoryApproval,
  DirectoryThread,
  OperationRecord,
  OwnershipRecord,
  TimelineRecord,
  ZelvoEnvelope,
} from "../../native/contract";
import { deviceId } from "../../session/device";
import { type Change, followChanges } from "../changes";
import type { Coordinator } from "../coordinator";
import { deviceOf, grantedPhones, noteDevice } from "../grants";
import { log } from "../log";
import { allowedProjects } from "../projects";
import { gitProblem } from "./git";
import { envelope, features, type Message, parseMessage, protocolMajor, protocolMinor } from "./messages";

/** Thrown if Korvel can't do what a phone requests. The phone shows `message` to its user. */
class Refusal extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly retryable = false,
  ) {
    super(message);
  }
}

interface Phone {
  /** The phone's id in Korvel's database. Null until the phone has said "hello" on this connection. */
  deviceId: string | null;
  /** The threads that the phone follows, by their ids. */
  following: Map<string, Followed>;
  /** The paths of uploaded pictures that the phone hasn't used in a message yet, by their ids. */
  uploads: Map<string, string>;
  looksAt: { threadId: string | null; at: number } | null;
}

/** How far a phone has received a thread's events. */
interface Followed {
  epoch: string;
  lastSeq: number;
  /**
   * Set while events that the phone lacks are being read from the database. This event was published last, so
   * the phone must get everything up to it.
   */
  ahead?: TimelineRecord;
  /** The phone was told that it lacks events, and will request them. */
  toldGap?: boolean;
}

type Send = (peer: string, message: ZelvoEnvelope) => Promise<unknown>;
type Answer = [type: string, body: object];

const presenceMs = 2 * 60_000;
const longestPage = 500;
// A message to a phone has at most 4 MiB, so the list of threads contains only the beginnings of long texts.
const longestTitle = 300;
const longestPreview = 1_000;
const longestHistory = 3_500_000;
// A longer request for permission can't be approved on a phone, which couldn't show all of it.
const longestSummary = 4_096;

const threadGone = () => new Refusal("thread_not_available", t("zelvo.refusal.thread"));
const projectGone = () => new Refusal("project_not_available", t("zelvo.refusal.project"));
// Error texts of Korvel's native code, and what the phone gets instead. Each of these refusals tells the
// phone not to repeat its request, because the request would fail again.
const permanentErrors: Record<string, () => Refusal> = {
  这条本机会话当前无法访问: threadGone,
  审批已经处理或过期: () => new Refusal("approval_not_pending", t("zelvo.refusal.approvalDone")),
  审批已经过期: () => new Refusal("approval_not_pending", t("zelvo.refusal.approvalExpired")),
  "未找到电脑上的 ChatGPT 应用": () => new Refusal("codex_app_not_found", t("zelvo.refusal.noApp")),
  "prompt 为空或超过本机安全上限": () => new Refusal("prompt_too_long", t("zelvo.refusal.promptTooLong")),
};
// The error text of Korvel's native code if a phone isn't connected.
const notConnected = "该设备的直连会话已断开";
const mismatch = (code: string) => new Refusal(code, t("zelvo.refusal.protocol"));
const helloNeeded = () => new Refusal("hello_required", t("zelvo.refusal.hello"), true);

/**
 * Answers messages from phones, and sends phones what has changed in their threads. Each `peer` is the id of
 * a phone, which Korvel's native code has verified.
 */
export class PhoneProtocol {
  private readonly phones = new Map<string, Phone>();
  /**
   * The id of each thread's project, by the thread's id. Never updated, because a thread stays in its
   * project.
   */
  private readonly projectIds = new Map<string, string>();
  private readonly runtimeId = crypto.randomUUID();
  /** Messages that arrived before `open` was called. Null from then on. */
  private early: { peer: string; msg: ZelvoEnvelope }[] | null = null;

  constructor(
    private readonly coordinator: Coordinator,
    private readonly send: Send,
  ) {}

  /**
   * Receives messages until the returned function is called. They are only answered once `open` was called.
   */
  listen(): () => void {
    this.early = [];
    const ends = [
      on("p2p://zelvo", (message) => {
        if (this.early) this.early.push(message);
        else void this.receive(message.peer, message.msg);
      }),
      on("p2p://session", ({ peer, kind }) => {
        if (kind === "handshake") this.forgetHello(peer);
      }),
      followChanges((change) => this.tell(change)),
    ];
    return () => {
      for (const end of ends) end();
      this.phones.clear();
    };
  }

  /**
   * Starts answering messages. Ignores those that have already arrived from a phone that isn't in
   * `connected`, because the user may have removed that phone. Asks phones that haven't said hello to do so.
   */
  open(connected: string[]) {
    const early = this.early ?? [];
    this.early = null;
    for (const { peer, msg } of early) if (connected.includes(peer)) void this.receive(peer, msg);
    for (const peer of connected)
      if (!this.phones.get(peer)?.deviceId) void this.postRefusal(peer, helloNeeded());
  }

  /** Returns whether the phone is showing this thread to its user. */
  shows(device: string, threadId: string): boolean {
    return [...this.phones.values()].some(
      ({ deviceId, looksAt }) =>
        deviceId === device && looksAt?.threadId === threadId && Date.now() - looksAt.at <= presenceMs,
    );
  }

  async receive(peer: string, value: unknown) {
    const parsed = parseMessage(value);
    if (parsed.kind !== "ok") {
      const invalid = new Refusal(parsed.kind, t("zelvo.refusal.message"));
      return this.postRefusal(peer, invalid, parsed.id);
    }
    const { message } = parsed;
    try {
      const answer = await this.answer(peer, message);
      if (answer) await this.send(peer, envelope(...answer, message.id));
    } catch (error) {
      // Don't send an error to a phone that has disconnected. It repeats its request after connecting again.
      if (error === notConnected) return this.forgetHello(peer);
      const refusal = error instanceof Refusal ? error : permanentErrors[String(error)]?.();
      if (!refusal) this.noteFailure(message.type, error);
      await this.postRefusal(peer, refusal ?? failed(), message.id);
    }
  }

  private async answer(peer: string, message: Message): Promise<Answer | null> {
    const { type, body } = message;
    if (type === "hello") return this.greet(peer, body);
    const phone = this.phones.get(peer);
    if (!phone?.deviceId) throw helloNeeded();
    const answer = this.answers[type];
    if (!answer) throw new Refusal("unsupported_message", t("zelvo.refusal.unsupported"));
    return answer(body as never, { ...phone, deviceId: phone.deviceId, peer, replyTo: message.id });
  }

  private async greet(
    peer: string,
    { protocolMajor: major, role, deviceId: named }: Members,
  ): Promise<Answer> {
    if (major !== protocolMajor) throw mismatch("protocol_major_mismatch");
    if (role === "desktop") throw mismatch("role_conflict");
    this.checkDevice(peer, named as string);
    const uploads = this.phones.get(peer)?.uploads ?? new Map();
    // Store the phone's device id before the first `await`. The phone may send its next message at once,
    // which would be refused without the id.
    this.phones.set(peer, { deviceId: named as string, following: new Map(), uploads, looksAt: null });
    const hostId = await deviceId();
    return [
      "hello",
      {
        protocolMajor,
        protocolMinor,
        role: "desktop",
        deviceId: hostId,
        runtimeId: this.runtimeId,
        features,
        codex: { available: true },
        maxConcurrentRunners: this.coordinator.scheduler.state.get().maxConcurrentRunners,
      },
    ];
  }

  /** Throws if the phone names another phone's device id, because that id decides what a phone may do. */
  private checkDevice(peer: string, named: string) {
    const granted = grantedPhones();
    const phone = granted.find(({ endpointId }) => endpointId === peer) ?? { endpointId: peer };
    const others = granted.filter(({ endpointId }) => endpointId !== peer);
    if ((deviceOf(phone) ?? named) !== named || others.some((other) => deviceOf(other) === named))
      throw new Refusal("device_mismatch", t("zelvo.refusal.device"));
    noteDevice(peer, named);
  }

  /** Makes a phone say hello again after its connection was lost. Its uploaded pictures stay. */
  private forgetHello(peer: string) {
    const phone = this.phones.get(peer);
    if (phone) Object.assign(phone, { deviceId: null, following: new Map(), looksAt: null });
  }

  private readonly answers: Record<string, (body: never, phone: Sender) => Promise<Answer | null>> = {
    "directory.get": async (_: Members, { deviceId: device }) => {
      const [threads, codexThreads, hostId] = await Promise.all([
        call("zelvo_directory_threads", { phoneDeviceId: device }),
        call("zelvo_codex_threads", { projects: projectPaths() }).catch(() => []),
        deviceId(),
      ]);
      return [
        "directory.snapshot",
        {
          hosts: [{ id: hostId, online: true }],
          projects: allowedProjects.get().map(({ id, name }) => ({ id, name })),
          threads: threads.filter(({ projectId }) => projectOf(projectId)).map(shownThread),
          codexThreads: codexThreads
            .slice(0, 500)
            .map((thread) => ({ ...thread, title: title(thread.title) })),
        },
      ];
    },

    "codex.history.get": async ({ codexThreadId }: { codexThreadId: string }) => {
      const history = await call("zelvo_codex_thread_history", { codexThreadId, projects: projectPaths() });
      const { projectId, events } = history;
      if (!projectOf(projectId)) throw threadGone();
      const newest = fitting(events);
      const truncated = history.truncated || newest.length < events.length;
      return ["codex.history.page", { codexThreadId, projectId, truncated, events: newest }];
    },

    "timeline.get": async (input: TimelineRequest, phone) => {
      const page = await this.page(input, phone);
      const { epoch, endSeq: lastSeq } = page;
      // If the phone also follows the thread, don't send it the events of this page a second time.
      const followed = phone.following.get(input.threadId);
      if (followed && (followed.epoch !== epoch || followed.lastSeq < lastSeq))
        phone.following.set(input.threadId, { epoch, lastSeq });
      return ["timeline.page", page];
    },

    "thread.subscribe": async (input: TimelineRequest, phone) => {
      const { following } = phone;
      const page = await this.page({ ...input, limit: longestPage }, phone);
      following.set(input.threadId, { epoch: page.epoch, lastSeq: page.endSeq });
      return ["timeline.page", page];
    },

    "turn.submit": async (input: Submission, { deviceId: device, uploads }) => {
      const project = allowedProject(input.projectId);
      const { clientOperationId, threadId = null, codexThreadId = null, attachmentIds = [] } = input;
      // If the phone repeats a message, return the existing operation: the message's pictures are no longer
      // in `uploads`.
      const known = await call("zelvo_find_operation_by_client", { deviceId: device, clientOperationId });
      if (known) return accepted(known);
      // An unknown thread is allowed: the message creates it.
      const projectId = threadId && (await this.projectIdOf(threadId, device));
      if (projectId && projectId !== project.id) throw threadGone();
      const attachmentPaths = attachmentIds.map((id) => {
        const path = uploads.get(id);
        if (!path) throw new Refusal("attachment_not_available", t("zelvo.refusal.picture"), true);
        return path;
      });
      const operation = await this.coordinator.submit({
        clientOperationId,
        deviceId: device,
        project,
        threadId,
        codexThreadId,
        attachmentPaths,
        prompt: input.prompt,
        artifactIds: input.artifactIds ?? [],
        model: input.model ?? null,
        effort: input.effort ?? null,
        mayFork: input.forkOnWriterConflict === true,
      });
      for (const id of attachmentIds) uploads.delete(id);
      if (!operation.duplicate)
        notify("phone_turn", t("zelvo.phoneTurn"), t("zelvo.phoneTurn.text"), operation.operationId);
      return accepted(operation);
    },

    "turn.cancel": async (input: { operationId: string; clientOperationId: string }, phone) => {
      const { operationId, clientOperationId } = input;
      if ((await this.coordinator.cancel(operationId, phone.deviceId, clientOperationId)) === "not_found")
        throw new Refusal("operation_not_cancellable", t("zelvo.refusal.finished"));
      // The phone gets the operation's new state instead of an answer.
      return null;
    },

    "thread.queue.resume": async (input: { threadId: string; blockerOperationId: string }, phone) => {
      const { threadId, blockerOperationId } = input;
      await this.checkThread(threadId, phone.deviceId);
      await this.coordinator.resumeQueue(threadId, blockerOperationId);
      return ["thread.queue.state", { threadId, state: "ready" }];
    },

    "approval.resolve": async (
      { approvalId, decision }: { approvalId: string; decision: "approved" | "denied" },
      { deviceId: device },
    ) => {
      // Refuse if the user has excluded the thread's project since Codex asked for this permission.
      const threads = await call("zelvo_directory_threads", { phoneDeviceId: device });
      const isAsked = (approval: DirectoryApproval) => approval.approvalId === approvalId;
      const asking = threads.find(({ pendingApprovals }) => pendingApprovals.some(isAsked));
      if (asking && !projectOf(asking.projectId)) throw threadGone();
      const { summary } = asking?.pendingApprovals.find(isAsked) ?? {};
      if (decision === "approved" && !fitsPhone(summaryOf(summary)))
        throw new Refusal("approval_not_shown", t("zelvo.refusal.approvalNotShown"));
      return ["approval.state", shownApproval(await this.coordinator.resolveApproval(approvalId, decision))];
    },

    "attachment.upload": async (input: Upload, { uploads }) => {
      const { uploadId, name, mime, size, digest } = input;
      try {
        const stored = await call("p2p_take_zelvo_upload", { uploadId, mime, size, digest });
        uploads.set(uploadId, stored.path);
        return ["attachment.stored", { uploadId, attachmentId: uploadId, name, mime, size: stored.size }];
      } catch (error) {
        this.noteFailure("attachment.upload", error);
        throw new Refusal("attachment_not_stored", t("zelvo.refusal.pictureNotStored"), true);
      }
    },

    "artifact.list": async ({ threadId, operationId }: { threadId: string; operationId?: string }, phone) => {
      await this.checkThread(threadId, phone.deviceId);
      const artifacts = await call("zelvo_list_artifacts", { threadId, operationId: operationId ?? null });
      return ["artifact.list.result", { threadId, operationId, artifacts: artifacts.slice(-128) }];
    },

    "artifact.fetch": async ({ artifactId, requestId }: { artifactId: string; requestId: string }, phone) => {
      const artifact = await call("zelvo_artifact_by_id", { artifactId });
      if (!artifact) throw new Refusal("artifact_not_found", t("zelvo.refusal.fileGone"));
      await this.checkThread(artifact.threadId, phone.deviceId).catch(() => {
        throw new Refusal("artifact_not_available", t("zelvo.refusal.file"));
      });
      await this.send(phone.peer, envelope("artifact.meta", artifact, phone.replyTo));
      await call("p2p_send_zelvo_artifact", { peer: phone.peer, artifactId, requestId });
      return null;
    },

    "codex.media.fetch": async ({ handle, requestId }: { handle: string; requestId: string }, phone) => {
      const { peer, replyTo } = phone;
      const projects = projectPaths();
      const media = await call("zelvo_codex_media", { handle, projects }).catch(() => {
        throw new Refusal("codex_media_not_available", t("zelvo.refusal.file"));
      });
      await this.send(peer, envelope("codex.media.ready", withoutNulls(media), replyTo));
      await call("p2p_send_zelvo_codex_media", { peer, handle, requestId, projects });
      return null;
    },

    "codex.models.get": async (either: EitherThread, phone) => {
      const { models, current } = await call("zelvo_codex_models", {
        codexThreadId: await this.codexThreadOf(either, phone.deviceId),
      });
      return ["codex.models.list", { models: models.slice(0, 200), current: withoutNulls(current) }];
    },

    "codex.writer.probe": async (either: EitherThread, phone) => {
      const codexThreadId = await this.codexThreadOf(either, phone.deviceId);
      const state = await call("zelvo_codex_writer_state", { codexThreadId, threadId: null }).catch(
        () => "unknown",
      );
      return ["codex.writer.state", { state }];
    },

    "codex.restart.probe": async (_: Members, { deviceId: device }) => {
      const [running, appReady] = await Promise.all([
        call("zelvo_running_codex_threads"),
        call("zelvo_codex_app_ready").catch(() => undefined),
      ]);
      // Restarting the ChatGPT app interrupts all running threads. A phone requests this list before the
      // restart, so include even threads whose titles the phone may not see.
      const runningThreads = await Promise.all(
        running.map(async ({ codexThreadId, title }) => {
          const shown = this.checkCodexThread(codexThreadId, device).then(
            () => title,
            () => t("zelvo.otherThread"),
          );
          return { codexThreadId, title: await shown };
        }),
      );
      return ["codex.restart.plan", { runningThreads, appReady }];
    },

    "codex.restart.exec": async () => {
      const result = await call("zelvo_restart_codex_app_server");
      notify("codex_restarted", t("zelvo.codexRestarted"), t("zelvo.codexRestarted.text"));
      return ["codex.restart.result", result];
    },

    "workspace.git.get": (input: GitRequest, phone) => this.git(input, phone),
    "workspace.git.change": (input: GitRequest, phone) => this.git(input, phone),

    "ownership.get": async ({ threadId }: { threadId: string }, phone) => {
      await this.checkThread(threadId, phone.deviceId);
      return ["ownership.state", shownOwnership(await call("zelvo_ownership", { threadId }))];
    },

    "ownership.request": async (input: OwnershipRequest, phone) => {
      const { threadId, generation, requestedOwner } = input;
      await this.checkThread(threadId, phone.deviceId);
      const ownership =
        requestedOwner === "zelvo"
          ? await this.coordinator.recheck(threadId, generation)
          : await call("zelvo_ownership", { threadId });
      return ["ownership.state", shownOwnership(ownership)];
    },

    "presence.update": async (input: { activeThreadId?: string; appState: string }, { peer }) => {
      const { activeThreadId = null, appState } = input;
      const foreground = appState === "foreground";
      this.phones.get(peer)!.looksAt = foreground ? { threadId: activeThreadId, at: Date.now() } : null;
      return null;
    },
  };

  private async page({ threadId, epoch, afterSeq, limit }: TimelineRequest, phone: Sender) {
    await this.checkThread(threadId, phone.deviceId);
    return call("zelvo_timeline_page", {
      input: { threadId, epoch: epoch ?? null, afterSeq, limit, maxBytes: null },
      projects: projectPaths(),
    });
  }

  private async git(input: GitRequest, phone: Sender): Promise<Answer> {
    const { projectId, threadId = null, codexThreadId = null } = input;
    const project = allowedProject(projectId);
    if (threadId) await this.checkThread(threadId, phone.deviceId, projectId);
    if (codexThreadId) await this.checkCodexThread(codexThreadId, phone.deviceId, projectId);
    const { branch = null, create = null, expectedRevision = null } = input;
    try {
      const state = await call("zelvo_git", {
        input: {
          projectId,
          projectPath: project.path,
          threadId,
          codexThreadId,
          branch,
          create,
          expectedRevision,
        },
      });
      return [
        "workspace.git.state",
        { ...state, changeBlockedReason: state.changeBlockedReason ?? undefined },
      ];
    } catch (error) {
      const [code, text] = gitProblem(error);
      throw new Refusal(code, text);
    }
  }

  /**
   * Throws unless the thread belongs to a project in which phones may work. If `projectId` is given, the
   * thread must belong to that project.
   */
  private async checkThread(threadId: string, device: string, projectId?: string) {
    const known = await this.projectIdOf(threadId, device);
    if (!known || !projectOf(known) || known !== (projectId ?? known)) throw threadGone();
  }

  private async projectIdOf(threadId: string, phoneDeviceId: string) {
    if (!this.projectIds.has(threadId))
      for (const thread of await call("zelvo_directory_threads", { phoneDeviceId }))
        this.projectIds.set(thread.id, thread.projectId);
    return this.projectIds.get(threadId);
  }

  /**
   * Like `checkThread`, but for a thread that the phone names by its id in Codex. If a phone has already
   * written in this thread, the thread also has an id in Korvel's database.
   */
  private async checkCodexThread(codexThreadId: string, device: string, projectId?: string) {
    const threadId = await call("zelvo_thread_for_codex_thread", { codexThreadId });
    if (threadId) return this.checkThread(threadId, device, projectId);
    const threads = await call("zelvo_codex_threads", { projects: projectPaths() });
    const known = threads.find((thread) => thread.codexThreadId === codexThreadId);
    if (!known || known.projectId !== (projectId ?? known.projectId)) throw threadGone();
  }

  private async codexThreadOf({ threadId, codexThreadId }: EitherThread, device: string) {
    if (codexThreadId) await this.checkCodexThread(codexThreadId, device);
    if (codexThreadId || !threadId) return codexThreadId ?? null;
    await this.checkThread(threadId, device);
    return (await call("zelvo_thread_execution_context", { threadId })).codexThreadId;
  }

  /** Sends a change to the phones that have said hello. */
  private tell(change: Change) {
    // Don't tell phones about a project that the user has excluded, even if Codex is still working in it.
    const projectId = this.projectIds.get(threadOf(change));
    if (projectId && !projectOf(projectId)) return;
    for (const [peer, phone] of this.phones)
      if (phone.deviceId) {
        if (change.kind === "event") this.tellEvent(peer, phone, change.event);
        else void this.post(peer, ...announcement(change));
      }
  }

  private tellEvent(peer: string, phone: Phone, event: TimelineRecord) {
    const { threadId, epoch, seq } = event;
    const followed = phone.following.get(threadId);
    if (!followed || (followed.epoch === epoch && seq <= followed.lastSeq)) return;
    // If the phone lacks too many events, let it request them itself.
    const isFar = followed.epoch !== epoch || seq > followed.lastSeq + longestPage;
    if (isFar) return this.tellGap(peer, followed, event);
    const isFetching = followed.ahead !== undefined;
    if (!isFetching && seq === followed.lastSeq + 1) return this.passOn(peer, followed, event);
    followed.ahead = event;
    if (!isFetching) void this.catchUp(peer, phone, followed);
  }

  private passOn(peer: string, followed: Followed, event: TimelineRecord) {
    Object.assign(followed, { lastSeq: event.seq, toldGap: false });
    void this.post(peer, "timeline.event", event);
  }

  private tellGap(peer: string, followed: Followed, { threadId, epoch, seq: receivedSeq }: TimelineRecord) {
    if (followed.toldGap) return;
    followed.toldGap = true;
    const expectedSeq = followed.lastSeq + 1;
    void this.post(peer, "sync.gap", { threadId, epoch, expectedSeq, receivedSeq });
  }

  /**
   * Reads all events up to the newest one from the database, and sends them to the phone. Published events
   * aren't enough, because they may come out of order or not at all.
   */
  private async catchUp(peer: string, phone: Phone, followed: Followed) {
    while (followed.ahead && followed.ahead.seq > followed.lastSeq) {
      const { threadId, epoch } = followed.ahead;
      const input = { threadId, epoch, afterSeq: followed.lastSeq, limit: longestPage, maxBytes: null };
      const page = await call("zelvo_timeline_page", { input, projects: projectPaths() }).catch(() => null);
      // Stop if the phone has disconnected, or has requested the thread's events itself in the meantime.
      if (phone.following.get(threadId) !== followed) return;
      const next = page?.events.filter(({ seq }) => seq > followed.lastSeq) ?? [];
      if (next[0]?.seq !== followed.lastSeq + 1) {
        this.tellGap(peer, followed, followed.ahead);
        break;
      }
      for (const event of next) this.passOn(peer, followed, event);
    }
    delete followed.ahead;
  }

  private postRefusal(peer: string, { code, message, retryable }: Refusal, replyTo?: string) {
    return this.post(peer, "protocol.error", { code, message, retryable }, replyTo);
  }

  /** Sends a message. Ignores failures, because the phone requests missing content later. */
  private async post(peer: string, type: string, body: object, replyTo?: string) {
    try {
      await this.send(peer, envelope(type, body, replyTo));
    } catch (error) {
      if (error === notConnected) this.forgetHello(peer);
    }
  }

  private noteFailure(type: string, error: unknown) {
    log(
      "error",
      t("zelvo.requestFailed", { type, error: error instanceof Error ? error.message : String(error) }),
    );
    report({ kind: "runtime", message: String(error), path: `zelvo.${type}` });
  }
}

const failed = () => new Refusal("desktop_operation_failed", t("zelvo.refusal.failed"), true);

/** The phone that has sent the current request. */
interface Sender extends Phone {
  deviceId: string;
  peer: string;
  replyTo: string;
}

interface TimelineRequest {
  threadId: string;
  epoch?: string;
  afterSeq: number;
  limit: number;
}
interface EitherThread {
  threadId?: string;
  codexThreadId?: string;
}
interface Submission extends EitherThread {
  clientOperationId: string;
  projectId: string;
  prompt: string;
  artifactIds?: string[];
  attachmentIds?: string[];
  model?: string;
  effort?: string;
  forkOnWriterConflict?: boolean;
}
interface Upload {
  uploadId: string;
  name: string;
  mime: string;
  size: number;
  digest: string;
}
interface GitRequest extends EitherThread {
  projectId: string;
  branch?: string;
  create?: boolean;
  expectedRevision?: string;
}
interface OwnershipRequest {
  threadId: string;
  generation: number;
  requestedOwner: "zelvo" | "idle";
}

const projectPaths = () => allowedProjects.get().map(({ id, path }) => ({ id, path }));
const projectOf = (id: string) => allowedProjects.get().find((project) => project.id === id);

function allowedProject(id: string) {
  const project = projectOf(id);
  if (!project) throw projectGone();
  return project;
}

const withoutNulls = (record: object) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null));

const beginning = (text: string, length: number) => [...text.slice(0, 2 * length)].slice(0, length).join("");
const title = (text: string) => beginning(text, longestTitle).trim() || t("zelvo.untitled");

const shownThread = ({ latestOperation, pendingApprovals, ...thread }: DirectoryThread) => ({
  ...withoutNulls(thread),
  title: title(thread.title),
  pendingApprovals: pendingApprovals
    .slice(0, 128)
    .map((approval) => ({ ...approval, summary: shownSummary(approval.summary) })),
  latestOperation: latestOperation && {
    ...latestOperation,
    prompt: beginning(latestOperation.prompt.trimStart(), longestPreview),
  },
});

const accepted = ({ clientOperationId, operationId, threadId, deliveryState }: OperationRecord): Answer => [
  "turn.accepted",
  { clientOperationId, operationId, threadId, deliveryState },
];

const summaryOf = (value: unknown) => firstText(value)?.trim() ?? t("zelvo.approval");
const fitsPhone = (summary: string) => summary.length <= longestSummary;
function shownSummary(value: unknown): string {
  const summary = summaryOf(value);
  return fitsPhone(summary) ? summary : beginning(summary, longestPreview) + t("zelvo.approval.notWhole");
}

const shownApproval = ({ approvalId, operationId, threadId, state, expiresAt, request }: ApprovalRecord) => ({
  approvalId,
  operationId,
  threadId,
  state,
  expiresAt,
  summary: shownSummary(membersOf(request).summary),
});

const shownOwnership = ({ threadId, owner, generation, reasonCode }: OwnershipRecord) => ({
  threadId,
  owner,
  generation,
  reasonCode: reasonCode ?? undefined,
});

function threadOf(change: Change): string {
  switch (change.kind) {
    case "event":
      return change.event.threadId;
    case "operation":
      return change.operation.threadId;
    case "approval":
      return change.approval.threadId;
    case "ownership":
      return change.ownership.threadId;
    case "artifact":
      return change.artifact.threadId;
  }
}

function announcement(change: Exclude<Change, { kind: "event" }>): Answer {
  switch (change.kind) {
    case "operation": {
      const { clientOperationId, operationId, threadId, ...states } = change.operation;
      const { state, deliveryState, effectState, codexTurnId } = states;
      return [
        "turn.state",
        withoutNulls({
          clientOperationId,
          operationId,
          threadId,
          state,
          deliveryState,
          effectState,
          codexTurnId,
        }),
      ];
    }
    case "approval":
      return ["approval.state", shownApproval(change.approval)];
    case "ownership":
      return ["ownership.state", shownOwnership(change.ownership)];
    case "artifact":
      return ["artifact.meta", change.artifact];
  }
}

/** Returns the newest events that fit into one message, numbered from 1. */
function fitting(events: CodexHistoryItem[]): CodexHistoryItem[] {
  let room = longestHistory;
  const first = events.findLastIndex((event) => {
    room -= new TextEncoder().encode(JSON.stringify(event)).length;
    return room < 0;
  });
  return first < 0 ? events : events.slice(first + 1).map((event, index) => ({ ...event, seq: index + 1 }));
}
