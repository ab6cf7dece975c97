// Sends this device's logs to the upload service while the app is away: on a charger or over free Wi-Fi, one log at a time.
import { backoffMs } from "../../../backoff.ts";
import { asText, isRecord, type JsonRecord, parseJson, recordOf } from "../../../json.ts";
import type { PartContext } from "../../context.ts";
import { type Session, tokenAccount } from "../../crew/account/session.ts";
import { isSecureAddress } from "../../host/secureAddress.ts";
import type { CoreInput, HostPower } from "../../input.ts";
import { type SourceSteps, sendSource } from "./sendSource.ts";
import { isSent, type LogSource, readLogSource } from "./uploadReceipt.ts";

/**
 * Counted from start to start; a failed run may wait longer.
 */
const BACKGROUND_UPLOAD_EVERY_MS = 1_800_000;
const BACKGROUND_SETTLE_MS = 600_000;
/**
 * For a single request, not for the whole run.
 */
const BACKGROUND_STEP_TIMEOUT_MS = 300_000;
const RETRY_CAP_MS = 14_400_000;
const LOG_UPLOAD_KV = "log-upload.policy";
/** A sign-in that ends sooner is not used. */
const SESSION_MARGIN_MS = 60_000;

export interface LogUploadCommand extends LogUploadPolicy {
  readonly type: "log-upload.policy";
}

export interface LogUploadPolicy {
  readonly on: boolean;
  /** The account that the logs belong to. */
  readonly owner: string;
  /** The upload service. */
  readonly url: string;
  /** Recordings of the watch go too. */
  readonly tapes: boolean;
}

interface Network {
  readonly online: boolean;
  readonly path: string | null;
  readonly metered: boolean | undefined;
}

/**
 * Undefined means that the host has not said. Such a value does not count in favour of sending.
 */
export interface UploadFacts {
  readonly policy: LogUploadPolicy | null;
  readonly token: string | null;
  readonly front: boolean | undefined;
  /** How long the app has been away from the front. */
  readonly awayMs: number;
  readonly charging: boolean | undefined;
  readonly net: Network;
}

/**
 * Every condition must hold at once. The time away is inclusive: 599,999 ms refuses, 600,000 ms
 * passes.
 */
export function backgroundUploadMay({ policy, token, front, awayMs, charging, net }: UploadFacts): boolean {
  if (!policy?.on || !policy.owner || !isSecureAddress(policy.url)) return false;
  if (token === null || tokenAccount(token) !== policy.owner) return false;
  if (front !== false || awayMs < BACKGROUND_SETTLE_MS) return false;
  if (!net.online || net.path === null || net.path === "none") return false;
  // On a charger any line will do, even a metered one. On battery it must be Wi-Fi that is
  // reported as not metered; an unknown `metered` refuses.
  return charging === true || (net.path === "wifi" && net.metered === false);
}

/** What a run waits for: the list, the host's or the service's answer to a log's step, or the sending of so many bytes. */
type Awaited = { readonly of: "list" | "host" | "service" } | { readonly of: "put"; readonly bytes: number };

/**
 * One pass over the logs. Token and policy are those of its start; `next` compares the policy with
 * the current one before each further request.
 */
interface Run {
  readonly id: number;
  readonly startM: number;
  readonly token: string;
  readonly policy: LogUploadPolicy;
  seq: number;
  deviceId: string;
  /** Those still to send. */
  sources: LogSource[];
  source: LogSource | undefined;
  steps: SourceSteps | undefined;
  /**
   * At most one request is out at a time; an answer with another id is ignored.
   */
  waiting: (Awaited & { readonly id: string; readonly atM: number }) | undefined;
  readonly counts: { sources: number; ranges: number; bytes: number; failed: number };
}

type Ending = "timeout" | "list-failed" | "stopped";

/** A step's answer, or why there is none. */
type Answer = { readonly value: JsonRecord } | { readonly error: Error };

/**
 * A state machine without timers: it moves only when `step` is called. With no run in hand, a step
 * may start one by asking for the list. After that, each matching answer goes through `answer` and
 * `next`, which either make one more request or end the run.
 */
export class BackgroundLogUpload {
  /** Undefined: not read yet. */
  private policy: LogUploadPolicy | null | undefined;
  /** The policy's text, while the store has refused it: after a restart an older one would count again. */
  private unkept: string | null = null;
  private front: boolean | undefined;
  /**
   * Monotonic ms of the turn away from the front; null while the app is in front or its state is
   * unknown.
   */
  private awaySinceM: number | null = null;
  private charging: boolean | undefined;
  private net: Network = { online: false, path: null, metered: undefined };
  /**
   * Lets the first run start without a wait.
   */
  private nextM = Number.NEGATIVE_INFINITY;
  private failures = 0;
  /**
   * Part of each request's id, so a late answer to an ended run does not match the next run.
   */
  private runs = 0;
  private run: Run | null = null;
  /** The wall time of the last step. */
  private t = 0;

  /**
   * News and power are taken in before anything else, because the store read further down may
   * throw and what was heard must survive that.
   */
  step(c: PartContext, input: CoreInput, power: HostPower, session: Session | null): void {
    this.t = c.t;
    this.hear(c, input);
    this.takePower(c, power);
    const { run } = this;
    if (run) {
      const { waiting } = run;
      // The answer is looked at before the clock, so one that arrives after five minutes still
      // counts if no step has ended the run by then.
      if (waiting && isAnswer(input, waiting)) this.answer(c, run, waiting, input);
      else if (waiting && c.m - waiting.atM >= BACKGROUND_STEP_TIMEOUT_MS) this.end(c, run, "timeout");
      return;
    }
    const token = session && session.expiresAt - c.t > SESSION_MARGIN_MS ? session.accessToken : null;
    // These checks come before the store is read, so it is not asked on steps that could start
    // nothing.
    if (c.m < this.nextM || token === null || this.front !== false) return;
    // A store that does not answer keeps nothing else from being heard.
    if (this.policy === undefined) this.policy = readPolicy(parseJson(c.kvGet(LOG_UPLOAD_KV)));
    if (this.policy && this.may(c, token)) this.start(c, token, this.policy);
  }

  private hear(c: PartContext, input: CoreInput): void {
    if (input.kind === "net") {
      const { online, internetPath, metered } = input;
      this.net = {
        online: online === true,
        path: asText(internetPath),
        metered: typeof metered === "boolean" ? metered : undefined,
      };
    }
    if (input.kind !== "command" || input.cmd?.type !== "log-upload.policy") return;
    const { on, owner, url, tapes } = input.cmd;
    const next = { on: on === true, owner: asText(owner) ?? "", url: asText(url) ?? "", tapes: tapes === true };
    const text = JSON.stringify(next);
    // The same text leaves `unkept` alone: a write that was refused stays due, and one that
    // succeeded is not repeated.
    if (text !== JSON.stringify(this.policy)) this.unkept = text;
    // A new record also when it says the same: it ends the run in hand.
    this.policy = next;
    this.keepPolicy(c);
  }

  private keepPolicy(c: PartContext): void {
    // A refused write stays due and is tried again at the next policy command or front change, not
    // at every step.
    if (this.unkept !== null && c.kvPut(LOG_UPLOAD_KV, this.unkept)) this.unkept = null;
  }

  private takePower(c: PartContext, power: HostPower): void {
    const front = typeof power.front === "boolean" ? power.front : undefined;
    const isTurn = front !== this.front;
    // Only a change sets the clock, so repeated reports of being away do not restart the ten
    // minutes. The first report after a start counts as a change.
    if (isTurn) this.awaySinceM = front === false ? c.m : null;
    this.front = front;
    this.charging = typeof power.charging === "boolean" ? power.charging : undefined;
    if (isTurn) this.keepPolicy(c);
  }

  private may({ m }: PartContext, token: string): boolean {
    const { policy = null, front, charging, net, awaySinceM } = this;
    const awayMs = awaySinceM === null ? 0 : m - awaySinceM;
    return backgroundUploadMay({ policy, token, front, awayMs, charging, net });
  }

  private start(c: PartContext, token: string, policy: LogUploadPolicy): void {
    this.runs += 1;
    // Counted from the start: a run that begins at minute 10 and takes 20 minutes still allows the
    // next one at minute 40.
    this.nextM = c.m + BACKGROUND_UPLOAD_EVERY_MS;
    const run: Run = {
      ...{ id: this.runs, startM: c.m, token, policy, seq: 0, deviceId: "", sources: [] },
      ...{ source: undefined, steps: undefined, waiting: undefined },
      counts: { sources: 0, ranges: 0, bytes: 0, failed: 0 },
    };
    this.run = run;
    c.request({ kind: "log-upload", id: this.await(c, run, { of: "list" }), action: "list" });
  }

  /** Answers the id of the request that the run waits for now. */
  private await({ m }: PartContext, run: Run, awaited: Awaited): string {
    run.seq += 1;
    // The second run's third request is `log-upload-2-3`.
    const id = `log-upload-${run.id}-${run.seq}`;
    run.waiting = { ...awaited, id, atM: m };
    return id;
  }

  private answer(c: PartContext, run: Run, waiting: Awaited, input: CoreInput): void {
    // Cleared first; what follows either sets a new wait or ends the run.
    run.waiting = undefined;
    if (waiting.of === "list") {
      const { deviceId, days } = recordOf(input.result);
      if (input.ok !== true || typeof deviceId !== "string" || !Array.isArray(days)) {
        this.end(c, run, "list-failed");
        return;
      }
      const { owner, tapes } = run.policy;
      run.deviceId = deviceId;
      // Entries that cannot be read are dropped, as are logs already sent for this owner and,
      // unless the policy allows them, tapes.
      run.sources = days
        .flatMap((day: unknown) => readLogSource(day) ?? [])
        .filter((source) => (tapes || source.kind !== "tape") && !isSent(source, owner));
      this.next(c, run);
      return;
    }
    // Counts a put that the host reports as done, before the service has committed it. A failed
    // put is not counted, yet its error still goes to the log's steps, which may go on.
    if (waiting.of === "put" && input.ok === true) {
      run.counts.ranges += 1;
      run.counts.bytes += waiting.bytes;
    }
    this.next(c, run, waiting.of === "service" ? serviceAnswer(input) : hostAnswer(input));
  }

  /** Hands the answer to the log in hand and makes its next request; the next log follows one that is done or failed. */
  private next(c: PartContext, run: Run, first?: Answer): void {
    let answer = first;
    // A log that is done or failed makes no request, so the loop goes straight to the next one
    // instead of waiting for an input that would not come.
    for (;;) {
      if (!run.steps) {
        run.source = run.sources.shift();
        if (!run.source) {
          this.end(c, run);
          return;
        }
        // Counts logs that were begun, including those that fail.
        run.counts.sources += 1;
        // The clock is read at each call, so a receipt bears the time of the step that brought the
        // acknowledgement, not that of the run's start.
        run.steps = sendSource(run.source, run.policy.owner, () => this.t);
        // An error left from the log before would otherwise be thrown into the new steps and fail
        // this log too.
        answer = undefined;
      }
      const step = advance(run.steps, answer);
      if (step === "failed") run.counts.failed += 1;
      if (step === "failed" || step === "done") {
        run.steps = undefined;
        continue;
      }
      // Compared by identity, so any newer command ends the run. Conditions are checked again
      // before each request of a log; the step just drawn is dropped, not sent.
      if (this.policy !== run.policy || !this.may(c, run.token)) this.end(c, run, "stopped");
      else this.ask(c, run, step);
      return;
    }
  }

  private ask(c: PartContext, run: Run, step: Exclude<ReturnType<typeof advance>, string>): void {
    const { kind, day, segment, name } = run.source as LogSource;
    const source = { kind, day, ...(segment !== undefined && { segment }) };
    if ("action" in step) {
      // The length is remembered with the wait, because the answer to a put is counted by it.
      const id = this.await(c, run, step.action === "put" ? { of: "put", bytes: step.length } : { of: "host" });
      // The name goes to the host alone; the request to the service below carries kind, day and
      // segment.
      const opts = { ...source, ...(name !== undefined && { name }), ...step };
      c.request({ kind: "log-upload", id, action: "day", opts });
      return;
    }
    c.request({
      kind: "http",
      id: this.await(c, run, { of: "service" }),
      method: "POST",
      url: run.policy.url,
      headers: { "content-type": "application/json", authorization: `Bearer ${run.token}` },
      body: JSON.stringify({ device_id: run.deviceId, ...source, ...step }),
    });
  }

  private end(c: PartContext, run: Run, why?: Ending): void {
    // Closes the steps of a log that was cut off, so they cannot go on later.
    run.steps?.return();
    this.run = null;
    // A stopped run whose logs had not failed neither raises the count of failures nor clears it;
    // only a run that gets through its list without a failure sets it to zero.
    const hasFailed = why === "timeout" || why === "list-failed" || run.counts.failed > 0;
    if (hasFailed) {
      this.failures += 1;
      const waitMs = backoffMs(this.failures, BACKGROUND_UPLOAD_EVERY_MS, RETRY_CAP_MS);
      // The backoff counts from the end of the run and the usual interval from its start; the
      // later of the two holds.
      this.nextM = Math.max(this.nextM, c.m + waitMs);
    } else if (why === undefined) this.failures = 0;
    c.log("log-upload-background", {
      ...run.counts,
      ...(why !== undefined && { why }),
      ms: c.m - run.startM,
      path: this.net.path,
      ...(this.charging !== undefined && { charging: this.charging }),
    });
  }
}

/**
 * Null means that the store was read and gave no usable policy. It differs from undefined, so the
 * store is not read again.
 */
function readPolicy(kept: unknown): LogUploadPolicy | null {
  if (!isRecord(kept)) return null;
  const { on, owner, url, tapes } = kept;
  if (typeof owner !== "string" || typeof url !== "string") return null;
  return { on: on === true, owner, url, tapes: tapes === true };
}

/**
 * Both id and kind must fit: a step for the host is not answered by a fetch, nor the other way
 * round.
 */
const isAnswer = ({ kind, id }: CoreInput, waiting: Awaited & { readonly id: string }): boolean =>
  id === waiting.id && kind === (waiting.of === "service" ? "fetched" : "log-upload");

function hostAnswer({ ok, result, error }: CoreInput): Answer {
  if (ok !== true) return { error: new Error(asText(error) ?? "the host could not take this step") };
  // Only `meta` reaches the steps; an answer without it becomes an empty record.
  return { value: recordOf(recordOf(result).meta) };
}

function serviceAnswer({ ok, status, body }: CoreInput): Answer {
  const isGood = ok === true && typeof status === "number" && status >= 200 && status < 300;
  // A 2xx status is not enough: the body must also parse to a JSON object, so an empty 204 counts
  // as an error.
  const value = isGood ? parseJson(asText(body)) : undefined;
  return isRecord(value) ? { value } : { error: new Error(`the upload service answered ${String(status)}`) };
}

/** The log's next step. */
function advance(steps: SourceSteps, answer: Answer | undefined) {
  // An error is thrown in at the point where the steps wait, so they may catch it and go on. One
  // they let through makes the log "failed"; its text is not kept.
  try {
    // What a fresh one is handed is not read.
    const { done, value } = answer && "error" in answer ? steps.throw(answer.error) : steps.next(answer?.value ?? {});
    return done || !value ? "done" : value;
  } catch {
    return "failed";
  }
}
