// Calls between accounts: the core rings over the account's server, and the page's signals go the same way.
import { t } from "../../../src/i18n/index.ts";
import { asText, recordOf } from "../../../src/json.ts";
import { CALL_ID_RANDOM, callIdAt, callOwner } from "../../../src/watch/calls/callIdentity.ts";
import type { CallEvent, CallsView } from "../../../src/watch/calls/callsView.ts";
import { isUuid } from "../../../src/watch/chat/chatThreads.ts";
import type { BackendClient } from "../../backend/backendClient.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { CallController } from "./callController.ts";
import { type CallSignal, isCallSignal, isMemberId } from "./callSignal.ts";
import type { CallWay } from "./callWays.ts";

export interface AccountCallsOptions {
  readonly core: Pick<CoreHandle, "command" | "watchState">;
  readonly client: Pick<BackendClient, "rpc">;
  readonly controller: Pick<
    CallController,
    "current" | "startCall" | "presentIncoming" | "answer" | "handleMessage" | "endQuietly" | "onNews" | "isActive"
  >;
}

/** The one call between accounts that this page has in hand. */
interface OwnCall {
  readonly id: string;
  /** The other account. */
  readonly account: string;
  readonly isIncoming: boolean;
  /** Settles when the server has taken the ring: the other side knows nothing of the call before. */
  readonly rung: Promise<void>;
  readonly settle: (refused: Error | null) => void;
}

/** An offer with its candidates. */
const HELD_MAX = 64;

/** What the server tells of an end, and how the page names it. */
const ENDS: Readonly<Record<string, string>> = { cancel: "hangup", hangup: "hangup", decline: "decline" };

export class AccountCalls implements CallWay {
  private readonly options: AccountCallsOptions;
  private call: OwnCall | null = null;
  /** The other side answered this call. */
  private accepted: string | null = null;
  private seen = 0;
  /** The core was told that this page has everything up to here. */
  private told = 0;
  /** The core was told that the user answered. */
  private isTaken = false;
  /** What came for a ring that waits until the call that is on ends: its offer comes once. */
  private held: readonly CallEvent[] = [];
  /** A call that a device of the other side would have taken, had it not been in another one. */
  private busy: string | null = null;
  /** Of calls that the server refused, in its words. */
  private refusal: { readonly id: string; readonly words: string } | null = null;

  constructor(options: AccountCallsOptions) {
    this.options = options;
    options.controller.onNews(({ type, snapshot }) => this.followed(type, snapshot.callId, snapshot.phase));
  }

  /** What the server said when it refused to ring, or why nobody answered; empty for every other end. */
  endedNote(callId: string): string {
    const { endedReason, participants } = this.options.controller.current;
    if (this.busy === callId && endedReason === "no-answer") {
      return t("calls.busy", { name: participants[1]?.name || t("calls.member") });
    }
    return this.refusal?.id === callId ? this.refusal.words : "";
  }

  /** The account on the other side of a call that came or went through here; null for any other. */
  accountOf(callId: string | null): string | null {
    return callId !== null && this.call?.id === callId ? this.call.account : null;
  }

  /** Answers whether the call was made. */
  async place(account: string): Promise<boolean> {
    const { core, controller } = this.options;
    const selfId = core.watchState?.crew?.self.id;
    if (!isMemberId(selfId) || !isUuid(account) || controller.isActive) return false;
    const id = callIdAt(selfId, Date.now(), crypto.getRandomValues(new Uint8Array(CALL_ID_RANDOM)));
    this.call = newCall(id, account, false);
    core.command({ type: "calls.outgoing", id, to: account });
    return controller.startCall([account], id);
  }

  // ---- the core's word

  sync({ ring, events }: CallsView): void {
    // A core that started anew counts from one again.
    const last = events.at(-1);
    if (last && last.n < this.seen) [this.seen, this.told] = [0, 0];
    const news = events.filter(({ n }) => n > this.seen);
    if (ring) this.present(ring);
    for (const event of news) {
      const { call_id: id } = event;
      // While the crew talks the core raises no other ring, but its caller is told so all the same.
      const isWaiting = id !== this.call?.id && (id === ring?.id || this.options.controller.isActive);
      if (isWaiting) this.hold(event);
      else this.take(event);
    }
    const { call } = this;
    const { controller } = this.options;
    // Its time is over.
    const isRinging =
      call?.isIncoming && controller.current.callId === call.id && controller.current.phase === "ringing";
    if (isRinging && ring?.id !== call.id) controller.endQuietly(call.id, "no-answer");
    this.seen = last?.n ?? this.seen;
    this.tellSeen(ring, events);
  }

  /** What came of a ring stays with the core until it is over: a page that is loaded anew can still answer. */
  private tellSeen(ring: CallsView["ring"], events: CallsView["events"]): void {
    const first = events.findIndex(({ call_id }) => call_id === ring?.id);
    const n = events.at(first < 0 ? -1 : first - 1)?.n;
    if (first === 0 || n === undefined || n === this.told) return;
    this.told = n;
    this.options.core.command({ type: "calls.seen", n });
  }

  private present({ id, from, name, answered }: NonNullable<CallsView["ring"]>): void {
    const { controller } = this.options;
    if (this.call?.id !== id) {
      const before = this.call;
      this.call = newCall(id, from, true);
      if (!controller.presentIncoming({ callId: id, fromDevice: callOwner(id), name })) {
        this.call = before;
        return;
      }
      const { held } = this;
      this.held = [];
      for (const event of held) if (event.call_id === id) this.take(event);
    }
    // On the telephone's own screen.
    if (answered && controller.current.phase === "ringing") void controller.answer();
  }

  private hold(held: CallEvent): void {
    const { call_id: id, from, event, payload } = held;
    this.held = [...this.held.filter((other) => other.call_id === id), held].slice(-HELD_MAX);
    if (event !== "call-offer") return;
    const device = this.options.core.watchState?.crew?.self.id;
    const msg = { t: "call-busy", v: 1, cid: id, pcid: recordOf(recordOf(payload).msg).pcid };
    const args = { p_to: from, p_call_id: id, p_event: msg.t, p_payload: { device, msg } };
    this.options.client.rpc("call_signal", args).catch(() => {});
  }

  private take({ call_id: id, from, event, payload }: CallEvent): void {
    const { call } = this;
    const { controller, core } = this.options;
    if (call?.id !== id) return;
    const said = recordOf(payload);
    if (event === "rung") {
      this.rung(call, said);
    } else if (event === "taken") {
      if (said.device !== core.watchState?.crew?.self.id) controller.endQuietly(id, "taken");
    } else if (ENDS[event]) {
      // Whoever answers and lacks a microphone, or a way to here, can only hang up.
      const hasFailed = event === "hangup" && from === call.account && this.accepted === id;
      controller.endQuietly(id, hasFailed && controller.current.startedAt === null ? "failed" : ENDS[event]);
    } else if (event === "accept") {
      if (from === call.account) this.accepted = id;
    } else if (event === "call-busy") {
      // Another device of theirs may still answer.
      if (from === call.account) this.busy = id;
    } else if (from === call.account) {
      const { device } = said;
      const signal: unknown = { ...recordOf(said.msg), cid: id, from: device };
      if (!isMemberId(device) || !isCallSignal(signal) || signal.t !== event) return;
      // Whom this device calls it knows by the account: any of its devices may answer.
      controller.handleMessage(event === "call-offer" && !call.isIncoming ? call.account : device, signal);
    }
  }

  private rung(call: OwnCall, { ok, refused }: { readonly ok?: unknown; readonly refused?: unknown }): void {
    if (ok === true) {
      call.settle(null);
      return;
    }
    const words = asText(refused);
    if (words) this.refusal = { id: call.id, words };
    call.settle(new Error(words ?? "the ring was not sent"));
    this.options.controller.endQuietly(call.id, "failed");
  }

  /** What the user did on the call's screen, the core tells the server. */
  private followed(type: string, callId: string | null, phase: string): void {
    const { call } = this;
    const { core, controller } = this.options;
    if (!call || call.id !== callId) return;
    const ring = core.watchState?.calls?.ring;
    if (call.isIncoming && phase === "connecting" && ring?.id === call.id && !this.isTaken) {
      this.isTaken = true;
      core.command({ type: "crew.call-answer", id: call.id });
      core.command({ type: "crew.ring-seen", id: call.id, answered: true });
    }
    if (type !== "ended") return;
    // The core knows of the answer, and may not have said so yet.
    const isTaken = this.isTaken && ring?.id === call.id;
    this.isTaken = false;
    call.settle(new Error("the call has ended"));
    if (ring?.id === call.id && controller.current.endedReason === "decline") {
      core.command({ type: "crew.call-decline", id: call.id });
    } else if (isTaken || core.watchState?.calls?.active === call.id) {
      core.command({ type: "crew.call-hangup", id: call.id });
    }
    core.command({ type: "calls.ended", id: call.id });
  }

  // ---- signals of this page

  readonly takes = (_to: string, { cid }: CallSignal): boolean => this.call?.id === cid;

  readonly send = async (_to: string, signal: CallSignal): Promise<void> => {
    const { call } = this;
    const { core, client } = this.options;
    // How a call ends the core tells, also when the page is gone.
    if (!call || signal.t === "call-hangup") return;
    await call.rung;
    const payload = { device: core.watchState?.crew?.self.id, msg: signal };
    const args = { p_to: call.account, p_call_id: call.id, p_event: signal.t, p_payload: payload };
    const { error } = await client.rpc("call_signal", args);
    if (error) throw error;
  };
}

function newCall(id: string, account: string, isIncoming: boolean): OwnCall {
  let settle: OwnCall["settle"] = () => {};
  const rung = new Promise<void>((resolve, reject) => {
    settle = (refused) => (refused ? reject(refused) : resolve());
  });
  // Nobody may be waiting for it.
  rung.catch(() => {});
  if (isIncoming) settle(null);
  return { id, account, isIncoming, rung, settle };
}
