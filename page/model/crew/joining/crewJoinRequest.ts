// Asks the crew of a boat, over the backend, to let this device join: somebody's device aboard answers with an invite.

import { b64url } from "../../../../src/bytes.ts";
import { openJoinAnswer } from "../../../../src/crew/joinRequest.ts";
import { type EcKeyPair, newEcKeyPair } from "../../../../src/crypto.ts";
import { FetchFailed } from "../../../../src/data/blocks/fetchFailed.ts";
import { isRecord } from "../../../../src/json.ts";
import { isSealedBox } from "../../../../src/watch/crew/sealing/sealedBox.ts";
import { callWithDeadline } from "../../../backend/backendCall.ts";
import type { BackendAnswer } from "../../../backend/backendClient.ts";
import { BackendError } from "../../../backend/backendError.ts";
import { diaryRow } from "../../../diagnostics/diary.ts";

const POLL_MS = 3000;
const QUIET_MS = 60_000;
const DEADLINE_MS = 15_000;
/** As long as devices aboard take a request. */
const ANSWER_MAX_MS = 300_000;

export type CrewJoinState =
  /** "offline": no device aboard listens. "quiet": one may, and has not answered for a while. */
  | { readonly state: "sending" | "asking" | "offline" | "checking" | "quiet" }
  | { readonly state: "answered"; readonly code: string }
  | { readonly state: "failed"; readonly why: JoinFailure };

export type JoinFailure = "network" | "timeout" | "refused" | "expired";

/** Fails when no answer comes. */
type Ask = (name: string, args: object) => Promise<Pick<BackendAnswer, "data" | "error">>;

interface JoinHost {
  /** This device's id in every crew. */
  deviceId(): string;
  readonly ask?: Ask;
  readonly wait?: (ms: number) => Promise<void>;
  readonly now?: () => number;
}

/**
 * The object itself is the token: code that resumes after an await compares it with `current` by
 * reference, so two requests for the same boat stay apart.
 */
interface Request {
  readonly args: { readonly p_vessel: string; readonly p_device: string };
  readonly startedMs: number;
  readonly keys: EcKeyPair;
  readonly tell: (state: CrewJoinState) => void;
}

const random = (count: number): Uint8Array => crypto.getRandomValues(new Uint8Array(count));

export class CrewJoinRequest {
  private readonly host: Required<JoinHost>;
  private current: Request | null = null;

  constructor(host: JoinHost) {
    // The caller's members come last and replace the defaults. The spread copies own properties,
    // so a `deviceId` that sits on a prototype would be lost.
    this.host = {
      ask: (name, args) => callWithDeadline(name, args, DEADLINE_MS),
      wait: (ms) => new Promise((resolve) => setTimeout(resolve, ms)),
      now: Date.now,
      ...host,
    };
  }

  /** Ends an earlier request. Answers how to take this one back. */
  ask(vessel: string, tell: (state: CrewJoinState) => void): () => void {
    // A pair for this request alone: an answer sealed to an earlier request's key does not open
    // with it.
    const keys = newEcKeyPair(random);
    const args = { p_vessel: vessel, p_device: this.host.deviceId() };
    const request: Request = { args, startedMs: this.host.now(), keys, tell };
    this.current = request;
    tell({ state: "sending" });
    void this.run(request);
    // Taking back has an effect while the request is still the current one. The cancel names just
    // vessel and device, so one sent for a request that has been replaced could not be told from
    // one for its successor.
    return () => {
      if (this.end(request)) this.withdraw(request);
    };
  }

  /** Without telling the backend. */
  stop(): void {
    // A pending wait or call still runs out; `run` then sees that its request is no longer current
    // and returns without a word to `tell`.
    this.current = null;
  }

  private async run(request: Request): Promise<void> {
    const { args, keys, tell } = request;
    const sent = await this.call(request, "request_crew_join", { ...args, p_key: b64url(keys.pub) });
    if (!sent || request !== this.current) return;
    if (sent.data !== "sent" && sent.data !== "offline") {
      this.fail(request, "refused", "request_crew_join");
      return;
    }
    tell({ state: sent.data === "sent" ? "asking" : "offline" });
    // One question at a time: the next wait begins when the last answer has been judged. The loop
    // ends once `current` is cleared or replaced, by `end`, `stop` or a new `ask`.
    while (request === this.current) {
      await this.host.wait(POLL_MS);
      if (request !== this.current) return;
      tell({ state: "checking" });
      const status = await this.call(request, "crew_join_status", args);
      if (status && request === this.current) this.take(request, status.data);
    }
  }

  /**
   * The code is looked for before the age, so an answer that opens still counts when it is read
   * after more than five minutes.
   */
  private take(request: Request, status: unknown): void {
    const { startedMs, keys, tell } = request;
    const sealed = isRecord(status) ? status.answer : undefined;
    const code = isSealedBox(sealed) ? openJoinAnswer(keys.priv, sealed) : null;
    const ageMs = this.host.now() - startedMs;
    if (code !== null) {
      this.end(request);
      this.withdraw(request);
      tell({ state: "answered", code });
    } else if (!isRecord(status) || ageMs > ANSWER_MAX_MS) {
      // The age limit is strict: at 300,000 ms the request goes on, and with instant answers the
      // next question, at 303,000 ms, ends it.
      this.fail(request, "expired", "crew_join_status");
    } else if (sealed !== undefined) {
      // An answer is there but is no sealed box or does not open with this key. The diary keeps
      // `invalid-answer`, while `tell` hears of a network failure.
      this.fail(request, "network", "crew_join_status", "invalid-answer");
    } else if (status.listening === false) {
      // `listening` has to be exactly false; a status without it counts as a device that may still
      // answer.
      tell({ state: "offline" });
    } else {
      tell({ state: ageMs > QUIET_MS ? "quiet" : "asking" });
    }
  }

  /** Null: no answer came, or a refusal; the request has failed then. */
  private async call(request: Request, name: string, args: object): Promise<{ readonly data: unknown } | null> {
    try {
      const { data, error } = await this.host.ask(name, args);
      if (!error) return { data };
      // Once the request has been taken, and where the server itself has a fault, nobody was refused.
      const isRefused = name === "request_crew_join" && !error.isTransport && error.status < 500;
      if (request === this.current) this.fail(request, isRefused ? "refused" : "network", name, error.message);
    } catch (error) {
      const isTimeout = error instanceof FetchFailed && error.reason === "timeout";
      const { message } = BackendError.of(error);
      if (request === this.current) this.fail(request, isTimeout ? "timeout" : "network", name, message);
    }
    return null;
  }

  private end(request: Request): boolean {
    // True for one caller per request, which keeps a second final state from being told.
    if (request !== this.current) return false;
    this.current = null;
    return true;
  }

  private withdraw({ args }: Request): void {
    this.host.ask("cancel_crew_join", args).catch(() => undefined);
  }

  private fail(request: Request, why: JoinFailure, phase: string, reason: string = why): void {
    if (!this.end(request)) return;
    const { args, startedMs, tell } = request;
    const elapsedMs = this.host.now() - startedMs;
    diaryRow("crew-join-failed", "web-ui", { vessel: args.p_vessel, device: args.p_device, elapsedMs, phase, reason });
    // When the sending itself failed no cancel follows. From the first status question on, the
    // backend has taken the request and is told to drop it.
    if (phase !== "request_crew_join") this.withdraw(request);
    tell({ state: "failed", why });
  }
}
