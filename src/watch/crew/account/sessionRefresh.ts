// Keeps the account's sign-in fresh, and never loses a token: a refresh uses one up, and its answer may not arrive.
import { backoffMs } from "../../../backoff.ts";
import { t } from "../../../i18n/index.ts";
import { asText, parseJson, recordOf } from "../../../json.ts";
import { clamp, isFiniteNumber } from "../../../numbers.ts";
import type { CrewStepContext, StepClock } from "../../context.ts";
import type { CoreInput } from "../../input.ts";
import { CREW_KV } from "../storeKeys.ts";
import {
  addressAt,
  type Backend,
  type KeptAccount,
  type PendingRefresh,
  type Session,
  sessionLineage,
  tokenClaims,
} from "./session.ts";

/** A session is refreshed when it ends within this. */
const AHEAD_MS = 300_000;
/** For so long after a token's first use the backend takes it once more. */
const REUSE_MS = 10_000;
/** Half of that: who gets no answer can ask again. */
const TIMEOUT_MS = 5_000;
const RETRY_MS = 1_000;
const RETRY_CAP_MS = 60_000;
const USUAL_LIFE_MS = 3_600_000;
/** With these the backend says that the sign-in has ended for good. */
const REFUSALS: readonly unknown[] = [400, 401, 403];
const SERVER_WORD_MAX = 120;

/** Why connections that rest on the sign-in are closed. */
export type SessionEnd = "signed out" | "session refused" | "session not durable";

/** What a refresh needs. `resting`: none begins, but one under way is brought to its end. */
export interface RefreshNow {
  readonly backend: Backend | null;
  readonly resting: boolean;
}

interface Attempt {
  readonly id: string;
  readonly sentM: number;
}

export class SessionRefresh {
  private held: Session | null;
  private pending: PendingRefresh | null;
  private readonly refreshes: boolean;
  /** The lineage of the sign-in that the backend refused. */
  refused: string | null = null;
  private trouble: "saveSignIn" | "signInAgain" | null = null;
  private attempt: Attempt | null = null;
  /** The token that each unanswered request went with, also of requests that were given up. */
  private readonly sent = new Map<string, string>();
  /** Tokens that the store refused: the ones before them are used up. */
  private unsaved: Session | null = null;
  private attempts = 0;
  private failures = 0;
  private retryM = Number.NEGATIVE_INFINITY;
  private isChanged = false;
  private end: SessionEnd | null = null;
  private now: RefreshNow = { backend: null, resting: true };
  private clock: StepClock = { t: 0, m: 0 };

  constructor({ session, pending, refreshes }: KeptAccount) {
    this.held = session;
    this.pending = pending;
    this.refreshes = refreshes;
  }

  get session(): Session | null {
    return this.held;
  }

  /** In words. */
  get problem(): string | null {
    return this.trouble && t(`crewCore.problem.${this.trouble}`);
  }

  /** Once after each change of the session. */
  takeChange(): boolean {
    const { isChanged } = this;
    this.isChanged = false;
    return isChanged;
  }

  /** Once, when connections are to be closed. */
  takeEnd(): SessionEnd | null {
    const { end } = this;
    this.end = null;
    return end;
  }

  /** The page's session; null: signed out. Of a sign-in that the backend refused nothing is taken. */
  set(c: CrewStepContext, session: Session | null): void {
    if (session && sessionLineage(session.accessToken) === this.refused) return;
    if (!this.keep(c, session)) {
      log(c, "session-refresh-failed", { reason: "session not durable" });
      return;
    }
    this.refused = null;
    this.retry();
    this.settled(c);
    if (!session) this.end = "signed out";
  }

  /** Whoever waits after a failure tries again now. */
  retry(): void {
    this.retryM = Number.NEGATIVE_INFINITY;
  }

  /** `asked`: the page needs a fresh one. Even then none is refreshed before its time, since each refresh rotates the tokens. */
  tick(c: CrewStepContext, now: RefreshNow, asked = false): void {
    this.now = now;
    this.clock = c;
    const { held } = this;
    const { backend, resting } = now;
    if (!this.refreshes || !held || !backend) return;
    if (this.attempt) {
      if (c.m - this.attempt.sentM < TIMEOUT_MS) return;
      this.giveUp(c, held, c.m - this.attempt.sentM);
    }
    if (asked && this.failures === 0) this.retry();
    if (this.pending && this.pending.refreshToken !== held.refreshToken) this.dropPending(c);
    if (c.m < this.retryM) return;
    if (this.unsaved) this.refreshed(c, this.unsaved);
    else if (this.isReusable(c.t)) this.send(c, backend, this.pending as PendingRefresh);
    else if (!resting && c.t >= dueAt(held)) this.begin(c, backend, held);
  }

  /** Whether the input was the answer to a refresh. */
  fetched(c: CrewStepContext, input: CoreInput): boolean {
    const id = asText(input.id) ?? "";
    const token = this.sent.get(id);
    if (token === undefined) return false;
    this.sent.delete(id);
    const isAwaited = this.attempt?.id === id;
    if (isAwaited) this.attempt = null;
    // The session may be another one by now, or none.
    if (this.held?.refreshToken !== token) return true;
    const session = input.ok === true ? sessionIn(input.body, c.t) : null;
    if (session) this.refreshed(c, session);
    else if (isAwaited) this.refusedOrFailed(c, this.held, input);
    return true;
  }

  /** Monotonic ms. */
  due(): number | null {
    const { attempt, held, now, clock } = this;
    if (attempt) return attempt.sentM + TIMEOUT_MS;
    if (!this.refreshes || !held || !now.backend || now.resting) return null;
    return Math.max(clock.m + Math.max(0, dueAt(held) - clock.t), this.retryM);
  }

  private isReusable(t: number): boolean {
    const sinceMs = this.pending ? t - this.pending.sentAt : REUSE_MS;
    return sinceMs >= 0 && sinceMs < REUSE_MS;
  }

  /** The token may be used up from here on, also when the core is killed now: it is noted before anything goes out. */
  private begin(c: CrewStepContext, backend: Backend, { refreshToken }: Session): void {
    const pending = { refreshToken, sentAt: c.t };
    if (c.kvPut(CREW_KV.refresh, JSON.stringify(pending))) {
      this.pending = pending;
      this.send(c, backend, pending);
      return;
    }
    this.trouble = "saveSignIn";
    this.failed(c, { reason: "pending refresh not durable" });
  }

  private send(c: CrewStepContext, backend: Backend, { refreshToken }: PendingRefresh): void {
    this.attempts += 1;
    const id = `auth-${this.attempts}`;
    this.attempt = { id, sentM: c.m };
    this.sent.set(id, refreshToken);
    c.request({
      kind: "http",
      id,
      method: "POST",
      url: addressAt(backend, "/auth/v1/token?grant_type=refresh_token"),
      headers: { apikey: backend.anonKey, "Content-Type": "application/json" },
      body: JSON.stringify({ refresh_token: refreshToken }),
    });
  }

  private giveUp(c: CrewStepContext, { expiresAt }: Session, elapsedMs: number): void {
    this.attempt = null;
    const facts = { reason: "timeout", elapsedMs, expiresAt };
    if (!this.isReusable(c.t)) {
      this.failed(c, facts);
      return;
    }
    this.failures = 0;
    this.retry();
    log(c, "session-refresh-failed", facts);
  }

  private failed(c: CrewStepContext, facts: object): void {
    this.failures += 1;
    this.retryM = c.m + backoffMs(this.failures, RETRY_MS, RETRY_CAP_MS);
    log(c, "session-refresh-failed", facts);
  }

  private refreshed(c: CrewStepContext, session: Session): void {
    if (!this.keep(c, session)) {
      this.unsaved = session;
      this.failed(c, { reason: "session not durable" });
      return;
    }
    const { failures } = this;
    this.settled(c);
    log(c, "session-refreshed", { expiresInS: Math.round((session.expiresAt - c.t) / 1000) });
    if (c.t < dueAt(session)) return;
    // It is due already: the next one is not asked for as fast as answers come.
    this.failures = failures + 1;
    this.retryM = c.m + backoffMs(this.failures, RETRY_MS, RETRY_CAP_MS);
  }

  private refusedOrFailed(c: CrewStepContext, { accessToken, expiresAt }: Session, input: CoreInput): void {
    const { status } = input;
    const answer = recordOf(parseJson(asText(input.body)));
    const word = asText(answer.message) ?? asText(answer.msg) ?? asText(input.error) ?? "Invalid refresh response";
    const code = asText(answer.code) ?? asText(answer.error_code) ?? null;
    this.failed(c, {
      status: status ?? null,
      code,
      message: word.slice(0, SERVER_WORD_MAX),
      expiresAt,
      failures: this.failures + 1,
    });
    // Without a word of the backend's own it is the error page of something on the way there.
    if (!code || !REFUSALS.includes(status)) return;
    log(c, "session-refused", { status });
    this.refused = sessionLineage(accessToken);
    this.dropPending(c);
    c.kvPut(CREW_KV.session, null);
    this.held = null;
    this.isChanged = true;
    this.trouble = "signInAgain";
    this.end = "session refused";
  }

  /** Stores it first: a session that is lost with the next restart is none. */
  private keep(c: CrewStepContext, session: Session | null): boolean {
    if (c.kvPut(CREW_KV.session, session && JSON.stringify(session))) {
      this.held = session;
      this.isChanged = true;
      return true;
    }
    this.trouble = "saveSignIn";
    this.end = "session not durable";
    return false;
  }

  private settled(c: CrewStepContext): void {
    this.attempt = null;
    this.unsaved = null;
    this.failures = 0;
    this.trouble = null;
    this.dropPending(c);
  }

  private dropPending(c: CrewStepContext): void {
    if (!this.pending) return;
    this.pending = null;
    c.kvPut(CREW_KV.refresh, null);
  }
}

const log = (c: CrewStepContext, action: string, facts: object): void => c.log("crew-relay", { action, ...facts });

/** Wall ms. A token that lives for a few minutes only is good for half of them. */
function dueAt({ accessToken, expiresAt }: Session): number {
  const { iat, exp } = tokenClaims(accessToken) ?? {};
  const lifeMs = isFiniteNumber(iat) && isFiniteNumber(exp) ? 1000 * (exp - iat) : USUAL_LIFE_MS;
  return expiresAt - clamp(lifeMs / 2, 0, AHEAD_MS);
}

/** Its end is counted by this device's clock where that is possible: it may be far from the backend's. */
function sessionIn(body: unknown, now: number): Session | null {
  const { access_token, refresh_token, expires_in, expires_at } = recordOf(parseJson(asText(body)));
  const accessToken = asText(access_token);
  const refreshToken = asText(refresh_token);
  if (!accessToken || !refreshToken) return null;
  if (isFiniteNumber(expires_in)) return { accessToken, refreshToken, expiresAt: now + 1000 * expires_in };
  return { accessToken, refreshToken, expiresAt: isFiniteNumber(expires_at) ? 1000 * expires_at : now + USUAL_LIFE_MS };
}
