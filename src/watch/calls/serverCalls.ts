// Calls between accounts, which the account's server carries: rings here while the page is away, and tells the page of all.
import { t } from "../../i18n/index.ts";
import { asText, isRecord, type JsonRecord, listOf, parseJson, recordOf } from "../../json.ts";
import { finiteOrNull, isFiniteNumber } from "../../numbers.ts";
import { isUuid } from "../chat/chatThreads.ts";
import type { CrewStepContext } from "../context.ts";
import type { AccountCallsPart, CallsFacts } from "../core/crewContracts.ts";
import { liveToken, rpcRequest } from "../crew/account/rpcRequest.ts";
import { Seen } from "../crew/seen.ts";
import type { CoreCommand, CoreInput } from "../input.ts";
import { CALL_ID, callerName, callOwner } from "./callIdentity.ts";
import type { CallEvent, CallsView, RingOutcome } from "./callsView.ts";
import { ANSWER_MS, type Queued, type QueuedSignal, SignalQueue } from "./signalQueue.ts";

/** How long a call rings, and how long one that was answered here waits for the page. */
const RING_MS = 45_000;
/** How often the server is asked whether a ring is still on. */
const OPEN_EVERY_MS = 10_000;
/**
 * Beyond this the oldest events go, even if the page has not seen them.
 */
const EVENTS_MAX = 300;
const DONE_KEPT = 64;
/**
 * By this prefix step() tells the answers to its own requests from those of others.
 */
const REQUEST = "calls-";

/** A call that comes in. */
interface Ring {
  readonly id: string;
  /** The caller's account. */
  readonly from: string;
  readonly name: string;
  readonly isAnswered: boolean;
  /** The host rings. */
  readonly isRaised: boolean;
  /** The read of open rings that was on its way when it came: that one knows nothing of it. */
  readonly openBefore: string | null;
  /**
   * Monotonic. It is set when the ring comes, and anew when it is answered here, to give the page
   * its own 45 s.
   */
  readonly untilM: number;
}

/** The call whose media the page runs: enough to end it while the page is away. */
interface PageCall {
  readonly id: string;
  /** The other account. */
  readonly from: string;
  readonly role: "caller" | "callee";
  /**
   * True from the start for a callee. For a caller it turns true once the other account accepts,
   * and decides whether ending the call here sends a cancel or a hangup.
   */
  readonly isAnswered: boolean;
  /** How the server took this device's own ring; "over": it rings nowhere. */
  readonly rung: "sent" | "ok" | "over";
}

const isCallId = (value: unknown): value is string => typeof value === "string" && CALL_ID.test(value);
/**
 * The same form as the first part of a call id.
 */
const isDevice = (value: unknown): value is string => typeof value === "string" && /^[0-9a-f]{12}$/.test(value);

/**
 * Holds at most one incoming ring and one call of the page. Server events, the host's buttons and
 * the page's commands change these two at once, but what they have to tell the server is only
 * queued. step() takes in answers, lets deadlines pass and then sends, so it must run after the
 * other methods for anything to go out. due() says when it is needed next even if nothing happens.
 */
export class ServerCalls implements AccountCallsPart {
  private readonly askFacts: () => CallsFacts;
  private account = "";
  /**
   * Not reset when the account changes, so a late "calls.seen" from before cannot drop a newer
   * event.
   */
  private n = 0;
  private events: readonly CallEvent[] = [];
  private ring: Ring | null = null;
  private pageCall: PageCall | null = null;
  /** Rings that ended here never ring again. */
  private readonly done = new Seen(DONE_KEPT);
  private readonly signals = new SignalQueue();
  /** The rings still open are to be read, and when that may be done again for one that rings. */
  private isOpenWanted = false;
  private openNextM = 0;
  /**
   * The read that is on its way, one at a time. An answer counts as its own only by this id.
   */
  private open: { readonly id: string; readonly untilM: number } | null = null;
  private requests = 0;
  /**
   * The time of the last step, against which due() judges what still lies ahead.
   */
  private lastM = 0;
  /**
   * The view as last built. Whatever changes a field shown in it must set this to null, or the
   * page keeps reading the old one.
   */
  private shown: CallsView | null = null;

  constructor(facts: () => CallsFacts) {
    this.askFacts = facts;
  }

  // ---- what is shown

  view(): CallsView {
    const { ring, pageCall, events } = this;
    this.shown ??= {
      ring: ring && { id: ring.id, from: ring.from, name: ring.name, ...(ring.isAnswered && { answered: true }) },
      ...(pageCall && { active: pageCall.id }),
      events,
    };
    return this.shown;
  }

  due(): number | null {
    const { ring, open } = this;
    const times = [...this.signals.times];
    // An answered ring waits only for the page, so it needs no more reads.
    if (ring) times.push(ring.untilM, ...(ring.isAnswered ? [] : [this.openNextM]));
    if (open) times.push(open.untilM);
    // A time that has passed is left out. While offline, for instance, openNextM may go by without
    // a read being sent, and to return it would ask for step after step.
    const ahead = times.filter((m) => m > this.lastM);
    return ahead.length === 0 ? null : Math.min(...ahead);
  }

  private tell(event: Omit<CallEvent, "n">): void {
    this.n += 1;
    // The list is replaced and not changed in place, as a view handed out earlier still holds the
    // old one.
    this.events = [...this.events, { n: this.n, ...event }].slice(-EVENTS_MAX);
    this.shown = null;
  }

  /** Something that was done here. */
  private tellOwn(id: string, event: string, payload: RingOutcome | null = null): void {
    this.tell({ call_id: id, from: this.account, event, payload });
  }

  // ---- the account

  private follow(c: CrewStepContext): CallsFacts {
    const facts = this.askFacts();
    // The methods that act on account state come through here first, so that nothing of one
    // account is carried on under the next. The ring, the page's call, the events and the queued
    // signals all go; `done` stays, so a ring that ended does not come back with its account.
    if (facts.account === this.account) return facts;
    this.account = facts.account;
    this.setPageCall(null);
    this.stop(c);
    this.events = [];
    this.signals.clear();
    this.open = null;
    return facts;
  }

  private setPageCall(call: PageCall | null): void {
    this.pageCall = call;
    this.shown = null;
  }

  // ---- the ring

  private raise(c: CrewStepContext, id: string, from: string, name: unknown): void {
    // A ring turned away because of another ring or a busy link is not marked as done: if it is
    // still open at a later read, it may ring then.
    if (this.ring || this.askFacts().linkBusy || this.done.has(id)) return;
    const call = { id, from, name: callerName(name) };
    this.ring = {
      ...{ ...call, isAnswered: false, isRaised: true },
      ...{ openBefore: this.open?.id ?? null, untilM: c.m + RING_MS },
    };
    // It has only just come, so the first check whether it is still on waits 10 s.
    this.openNextM = c.m + OPEN_EVERY_MS;
    this.shown = null;
    // The host is given the caller's member id, cut from the call's id, while `ring.from` stays
    // the account that signals are addressed to.
    c.request({ kind: "ring", call: { ...call, from: callOwner(id) } });
    c.log("server-call", { action: "ring", call: id });
  }

  private quiet(c: CrewStepContext, ring: Ring): Ring {
    // A ring of the crew may have come since.
    if (ring.isRaised && !this.askFacts().linkBusy) c.request({ kind: "ring", call: null });
    // Only a copy: the caller stores it, or drops it as stop() does.
    return { ...ring, isRaised: false };
  }

  private stop(c: CrewStepContext): void {
    const { ring } = this;
    if (!ring) return;
    this.quiet(c, ring);
    this.ring = null;
    this.shown = null;
    // Also for a ring that the page took over, so that a repeated event or a read that still lists
    // it cannot ring again.
    this.done.fresh(ring.id);
  }

  // ---- the server's word

  event(c: CrewStepContext, event: string | null, payload: unknown): void {
    // First of all, as a change of account clears the events, and would take this one with them.
    const { selfId } = this.follow(c);
    if (event === null) {
      // Something may have been missed.
      this.isOpenWanted = true;
      // Only noted here; the read leaves with the next step that can send.
      return;
    }
    const { call_id: id, from, payload: said = null } = recordOf(payload);
    if (!isCallId(id) || !isUuid(from)) return;
    // The page hears of each well-formed event, also of calls that are unknown here and before the
    // state below changes.
    this.tell({ call_id: id, from, event, payload: said });
    const { name, device } = recordOf(said);
    const { pageCall: call } = this;
    const isEnd = event === "cancel" || event === "decline" || event === "hangup";
    if (call?.id === id) {
      // Only the called account's own accept makes an outgoing call answered, and below it must
      // name a device other than this one.
      const isTaken = event === "accept" && call.role === "caller" && from === call.from;
      if (isTaken && isDevice(device) && device !== selfId) this.setPageCall({ ...call, isAnswered: true });
      if (isEnd) this.setPageCall(null);
    }
    if (event === "ring") {
      // A ring from this very account was placed by it, perhaps on another device, and is only
      // told to the page.
      if (from !== this.account) this.raise(c, id, from, name);
      return;
    }
    const { ring } = this;
    if (ring?.id !== id) return;
    // Taken by this device, or answered here already: the sound stops but the ring stays for the
    // page. Taken elsewhere, it ends.
    if (event === "taken" && (ring.isAnswered || device === selfId)) this.ring = this.quiet(c, ring);
    else if (event === "taken" || isEnd) this.stop(c);
  }

  // ---- what is pressed on the host's screen, or on the page's

  answer(c: CrewStepContext, callId: unknown): boolean {
    const { ring } = this;
    if (!ring || ring.id !== callId) return false;
    // A second press is fine, but sends no second accept.
    if (ring.isAnswered) return true;
    // quiet() comes first in the spread, so that the new fields win over those of its copy.
    this.ring = { ...this.quiet(c, ring), isAnswered: true, untilM: c.m + RING_MS };
    this.shown = null;
    const device = this.askFacts().selfId;
    this.signals.add({ to: ring.from, id: ring.id, event: "accept", payload: { device } }, c.m);
    return true;
  }

  decline(c: CrewStepContext, callId: unknown): boolean {
    const { ring } = this;
    if (!ring || ring.id !== callId) return false;
    if (!ring.isAnswered) {
      this.say(c, ring.from, ring.id, "decline");
      this.tellOwn(ring.id, "decline");
    }
    this.stop(c);
    return true;
  }

  hangup(c: CrewStepContext, callId: unknown): boolean {
    // Without an id the ring goes before the page's call, and one press ends one of them.
    const call = [this.ring, this.pageCall].find((known) => known && (callId == null || known.id === callId));
    if (!call) return false;
    const { id } = call;
    const page = this.pageCall?.id === id ? this.pageCall : null;
    // Nobody has picked up yet, so the other side must stop ringing rather than hang up.
    const isCancel = page?.role === "caller" && !page.isAnswered;
    if (isCancel) this.cancelOutgoing(c, page);
    else this.say(c, call.from, id, "hangup");
    this.tellOwn(id, isCancel ? "cancel" : "hangup");
    if (page) this.setPageCall(null);
    if (this.ring?.id === id) this.stop(c);
    return true;
  }

  ringSeen(c: CrewStepContext, callId: unknown, answered: boolean): boolean {
    const { ring } = this;
    if (!ring || ring.id !== callId) return false;
    // Either screen may have answered. The call becomes the page's before stop() clears the ring;
    // if neither did, the ring just ends.
    if (answered || ring.isAnswered) {
      this.setPageCall({ id: ring.id, from: ring.from, role: "callee", isAnswered: true, rung: "ok" });
    }
    this.stop(c);
    return true;
  }

  // ---- the page

  intent(c: CrewStepContext, { type, id, to, n }: CoreCommand): void {
    const { selfId, account } = this.follow(c);
    if (type === "calls.seen" && isFiniteNumber(n)) {
      // Events that came after the page last looked have higher numbers and stay.
      const left = this.events.filter((event) => event.n > n);
      if (left.length === this.events.length) return;
      this.events = left;
      this.shown = null;
    } else if (type === "calls.outgoing" && typeof id === "string" && id !== this.pageCall?.id) {
      // An id must start with this device's own member id. With a foreign one, or no other account
      // to call, the page gets its failed "rung" at once and nothing is queued.
      const isOwn = account !== "" && isCallId(id) && callOwner(id) === selfId;
      if (!isOwn || !isUuid(to) || to === account) {
        this.tellOwn(id, "rung", { failed: true });
        return;
      }
      // "sent" from the start, though the ring is still queued: it means that no outcome is known
      // yet, which step() relies on for late answers.
      this.setPageCall({ id, from: to, role: "caller", isAnswered: false, rung: "sent" });
      this.say(c, to, id, "ring");
    } else if (type === "calls.ended" && this.pageCall?.id === id) {
      const { pageCall: call } = this;
      // Once answered, or for a callee, the end that the page reports is only noted and no signal
      // is queued here.
      if (call?.role === "caller" && !call.isAnswered) this.cancelOutgoing(c, call);
      this.setPageCall(null);
    }
  }

  /**
   * "accept" is ruled out because it must carry the device that answered; these carry nothing.
   */
  private say({ m }: CrewStepContext, to: string, id: string, event: Exclude<QueuedSignal["event"], "accept">): void {
    this.signals.add({ to, id, event, payload: null }, m);
  }

  /**
   * `from` is the called account here. No cancel is due either when the ring is known to ring
   * nowhere.
   */
  private cancelOutgoing(c: CrewStepContext, { id, from, rung }: PageCall): void {
    // A ring that never went out needs no cancel.
    if (rung !== "over" && !this.signals.dropRing(id)) this.say(c, from, id, "cancel");
  }

  // ---- the clock and the answers

  step(c: CrewStepContext, fetched: CoreInput | null): void {
    this.lastM = c.m;
    const facts = this.follow(c);
    // Answers come before the deadlines below, so one that arrives just as its time runs out still
    // counts.
    if (typeof fetched?.id === "string" && fetched.id.startsWith(REQUEST)) this.answered(c, fetched.id, fetched);
    if (this.open && c.m >= this.open.untilM) this.open = null;
    for (const signal of this.signals.expire(c.m)) this.gaveUp(c, signal);
    // A ring that ran out of time may still be answered late; that matters only while the page's
    // call waits for its outcome.
    this.signals.keepLate(({ id }) => this.pageCall?.id === id && this.pageCall.rung === "sent");
    if (this.ring && c.m >= this.ring.untilM) this.stop(c);
    // Last, so that what this step queued, such as a cancel after a failed ring, can leave at
    // once.
    this.send(c, facts);
  }

  private send(c: CrewStepContext, { session, backend, account, online }: CallsFacts): void {
    const token = liveToken(session, c.t);
    // Nothing is lost by returning: signals stay queued and the wanted read stays wanted until a
    // later step can send, unless their time runs out.
    if (account === "" || token === null || !backend || online === false) return;
    const call = (procedure: string, args: object) => {
      this.requests += 1;
      const id = `${REQUEST}${this.requests}`;
      c.request(rpcRequest({ backend, token }, id, procedure, args));
      return id;
    };
    const isRinging = this.ring !== null && !this.ring.isAnswered;
    // After a missed stretch it reads whether or not something rings; otherwise only for an
    // unanswered ring, every 10 s. A read at 1_000 allows the next from 11_000.
    if (!this.open && (this.isOpenWanted || (isRinging && c.m >= this.openNextM))) {
      this.isOpenWanted = false;
      this.openNextM = c.m + OPEN_EVERY_MS;
      this.open = { id: call("call_rings_open", {}), untilM: c.m + ANSWER_MS };
    }
    this.signals.send(c.m, ({ to, id, event, payload }) =>
      call("call_signal", { p_to: to, p_call_id: id, p_event: event, p_payload: payload }),
    );
  }

  private answered(c: CrewStepContext, request: string, answer: CoreInput): void {
    const body = parseJson(asText(answer.body));
    const isGood = answer.ok === true;
    // A read is not tried again as a signal is, so it is settled before the queue is asked.
    if (this.open?.id === request) {
      this.open = null;
      this.readOpen(c, request, isGood && Array.isArray(body) ? body : null, answer);
      return;
    }
    const sent = this.signals.answered(request, isGood);
    if (!sent) return;
    const { signal } = sent;
    // Any status is the server's word on a ring.
    const isWord = isGood || (finiteOrNull(answer.status) ?? 0) > 0;
    // A ring refused with status 500 is settled and not sent again, while one that failed without
    // a status is. Other signals are tried again after any failure.
    if (signal.event === "ring" && isWord) this.ringAnswered(c, signal, outcomeOf(isGood, recordOf(body)));
    else if (!isGood) this.again(c, sent);
  }

  private again(c: CrewStepContext, sent: Queued): void {
    // The queue decides whether another try is left; if not, the signal is given up.
    if (!this.signals.again(sent, c.m)) this.gaveUp(c, sent.signal);
  }

  private gaveUp(c: CrewStepContext, signal: QueuedSignal): void {
    const { id, event } = signal;
    c.log("server-call", { action: "signal-failed", call: id, event });
    // Only the ring has an outcome that the page waits for; other signals end in the log.
    if (event === "ring") this.ringAnswered(c, signal, { failed: true });
  }

  private ringAnswered(c: CrewStepContext, { id }: QueuedSignal, outcome: RingOutcome): void {
    // Null when the page's call has ended or changed meanwhile: the page still hears the outcome,
    // but no state changes and no further cancel is sent.
    const call = this.pageCall?.id === id ? this.pageCall : null;
    if (call) this.setPageCall({ ...call, rung: "ok" in outcome ? "ok" : "over" });
    this.tellOwn(id, "rung", outcome);
    // It may have arrived all the same.
    if (call && "failed" in outcome) this.say(c, call.from, id, "cancel");
  }

  private readOpen(c: CrewStepContext, request: string, rows: readonly unknown[] | null, answer: CoreInput): void {
    // A failed read says nothing about what is open, so a ring goes on.
    if (!rows) {
      const { status = null, error = null } = answer;
      c.log("server-call", { action: "open-failed", status, error });
      return;
    }
    const open = listOf(rows).flatMap((row) => {
      const { call_id: id, from, name } = recordOf(row);
      return isCallId(id) && isUuid(from) ? [{ id, from, name }] : [];
    });
    const { ring } = this;
    // Only a read sent after the ring came can show that it is closed. An answered ring is left
    // alone, as it may well be gone from the list.
    const isKnown = ring && !ring.isAnswered && ring.openBefore !== request;
    if (isKnown && !open.some(({ id }) => id === ring.id)) {
      c.log("server-call", { action: "closed", call: ring.id });
      this.stop(c);
    }
    // A ring stopped just above is in `done` by now, so another one from the same list may take
    // its place.
    const next = open.find(({ id }) => !this.done.has(id));
    if (!this.ring && next) this.raise(c, next.id, next.from, next.name);
  }
}

/** What the server says of a ring, in its own words where it has some. */
function outcomeOf(isGood: boolean, { refused, message }: JsonRecord): RingOutcome {
  // A good answer with no body is a plain yes; one with `refused` is still a no.
  if (isGood && !refused) return { ok: true };
  // The reason lies in refused.why when the request went well, and in `message` when it failed. An
  // empty one falls back to a general sentence.
  const why = asText(isGood ? isRecord(refused) && refused.why : message);
  return { refused: why || t(isGood ? "crewCore.call.ended" : "crewCore.call.failed") };
}
