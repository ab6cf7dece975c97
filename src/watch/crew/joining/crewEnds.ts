// Tells the backend of ended crews and removed members until it knows, and asks whether this crew has ended.
import { asText, listOf, parseJson } from "../../../json.ts";
import { earliest } from "../../../numbers.ts";
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput } from "../../input.ts";
import { liveToken, RPC_RETRY_MS, RPC_TIMEOUT_MS, rpcRequest } from "../account/rpcRequest.ts";
import type { Backend } from "../account/session.ts";
import { CREW_KV } from "../storeKeys.ts";
import type { Transport } from "../transport/transport.ts";

export interface CrewEndTokens {
  readonly end: string;
  /** That this device was removed. */
  readonly removed: string;
}

/** What the backend may say of this crew. */
export type CrewEnd = "ended" | "removed";

const CHECK_EVERY_MS = 1_800_000;
/**
 * Whoever was removed knows the key from before, and may say anything by it. A device that missed the next key is given it
 * by the others meanwhile, and then asks by that one.
 */
const BELIEVED_MS = 60_000;
const PENDING_MAX = 32;
const TOKEN = /^[\w-]{43}$/;
const NEVER = Number.NEGATIVE_INFINITY;
/** After a write that the store refused. */
const KEEP_AGAIN_MS = 30_000;

/** The two questions go together, and are over together. */
interface Questions {
  /** By request. */
  readonly open: Map<unknown, CrewEnd>;
  readonly untilM: number;
  isFailed: boolean;
}

export class CrewEnds {
  private readonly transport: Pick<Transport, "server">;
  /** What the backend is still to be told, the oldest first. */
  private pending: readonly string[];
  /** Null: the store has them. */
  private keepAgainM: number | null = null;
  private calls = 0;
  private post: { readonly id: string; readonly token: string; readonly untilM: number } | null = null;
  private nextPostM = NEVER;
  /** The crew's tokens and the backend; empty when there is nothing to ask. */
  private scope = "";
  private questions: Questions | null = null;
  private nextAskM = NEVER;
  /** From when on an end of this crew is believed; null while the backend knows of none. */
  private believedM: number | null = null;
  private online: boolean | null = null;
  /** A failure is logged once, until some answer comes. */
  private isFailing = false;

  constructor(c: CrewStepContext, transport: Pick<Transport, "server">) {
    this.transport = transport;
    const stored = listOf(parseJson(c.kvGet(CREW_KV.ends)));
    this.pending = stored.filter((token): token is string => typeof token === "string" && TOKEN.test(token));
  }

  /** The backend says that this crew ended or this device was removed, which may not be believed yet. */
  get isToldOver(): boolean {
    return this.believedM !== null;
  }

  /** Each token says that a crew ended, or that a member was removed from one. Stored before anything is sent. */
  ended(c: CrewStepContext, tokens: readonly string[]): void {
    this.keep(c, [...new Set([...this.pending, ...tokens])].slice(-PENDING_MAX));
    this.nextPostM = NEVER;
  }

  /** `crew`: this crew's tokens, null in none. */
  step(c: CrewStepContext, crew: CrewEndTokens | null, fetched: CoreInput | null): CrewEnd | null {
    const { backend, online } = this.transport.server;
    if (this.keepAgainM !== null && c.m >= this.keepAgainM) this.keep(c, this.pending);
    this.hearPost(c, fetched);
    const end = this.hearAnswer(c, fetched);
    const scope = crew && backend ? [crew.end, crew.removed, backend.url].join("\n") : "";
    if (scope !== this.scope) {
      this.scope = scope;
      this.questions = null;
      this.nextAskM = NEVER;
      this.believedM = null;
    }
    if (online === true && this.online === false) {
      this.nextAskM = NEVER;
      this.nextPostM = NEVER;
    }
    this.online = online;
    if (!backend || online === false) return end;
    this.tell(c, backend);
    if (crew && !end && !this.questions && c.m >= this.nextAskM) this.ask(c, backend, crew);
    return end;
  }

  /** Nothing is asked without internet: its return comes as an input. */
  due(): number | null {
    const { post, questions, pending, keepAgainM } = this;
    if (this.online === false) return keepAgainM;
    const postM = post ? post.untilM : pending.length > 0 ? this.nextPostM : null;
    const askM = questions ? questions.untilM : this.scope !== "" ? this.nextAskM : null;
    return earliest(postM, askM, keepAgainM) ?? null;
  }

  private tell(c: CrewStepContext, backend: Backend): void {
    const token = liveToken(this.transport.server.session, c.t);
    const [oldest] = this.pending;
    if (this.post || oldest === undefined || token === null || c.m < this.nextPostM) return;
    this.calls += 1;
    this.post = { id: `crew-end-${this.calls}`, token: oldest, untilM: c.m + RPC_TIMEOUT_MS };
    c.request(rpcRequest({ backend, token }, this.post.id, "end_crew", { p_token: oldest }));
  }

  /** Also without a sign-in: a device that was signed out may still be in a crew that ended. */
  private ask(c: CrewStepContext, backend: Backend, { end, removed }: CrewEndTokens): void {
    const token = liveToken(this.transport.server.session, c.t);
    const open = new Map<unknown, CrewEnd>();
    for (const [kind, p_token] of [
      ["ended", end],
      ["removed", removed],
    ] as const) {
      this.calls += 1;
      const id = `crew-ended-${this.calls}`;
      open.set(id, kind);
      c.request(rpcRequest({ backend, token }, id, "crew_ended", { p_token }));
    }
    this.questions = { open, untilM: c.m + RPC_TIMEOUT_MS, isFailed: false };
  }

  private hearPost(c: CrewStepContext, fetched: CoreInput | null): void {
    const { post } = this;
    if (!post) return;
    if (fetched?.id === post.id) {
      this.post = null;
      if (fetched.ok === true) {
        this.isFailing = false;
        this.nextPostM = NEVER;
        this.keep(
          c,
          this.pending.filter((token) => token !== post.token),
        );
        return;
      }
      this.failed(c, "crew-end-failed", fetched);
    } else if (c.m < post.untilM) return;
    this.post = null;
    this.nextPostM = c.m + RPC_RETRY_MS;
  }

  private hearAnswer(c: CrewStepContext, fetched: CoreInput | null): CrewEnd | null {
    const { questions } = this;
    if (!questions) return null;
    const kind = fetched ? questions.open.get(fetched.id) : undefined;
    if (!fetched || !kind) {
      if (c.m >= questions.untilM) this.asked(c.m + RPC_RETRY_MS);
      return null;
    }
    questions.open.delete(fetched.id);
    const answer = fetched.ok === true ? parseJson(asText(fetched.body)) : undefined;
    if (typeof answer === "boolean") this.isFailing = false;
    else {
      questions.isFailed = true;
      this.failed(c, "crew-ended-failed", fetched);
    }
    if (answer === true) this.believedM ??= c.m + BELIEVED_MS;
    const isBelieved = this.believedM !== null && c.m >= this.believedM;
    if (questions.open.size === 0) {
      const nextM = c.m + (questions.isFailed ? RPC_RETRY_MS : CHECK_EVERY_MS);
      this.asked(this.believedM === null || isBelieved ? nextM : this.believedM);
    }
    return answer === true && isBelieved ? kind : null;
  }

  private asked(nextM: number): void {
    this.questions = null;
    this.nextAskM = nextM;
  }

  private failed(c: CrewStepContext, kind: "crew-end-failed" | "crew-ended-failed", fetched: CoreInput): void {
    if (!this.isFailing) c.log(kind, { status: fetched.status ?? null, error: fetched.error ?? null });
    this.isFailing = true;
  }

  private keep(c: CrewStepContext, pending: readonly string[]): void {
    this.pending = pending;
    const isKept = c.kvPut(CREW_KV.ends, pending.length > 0 ? JSON.stringify(pending) : null);
    this.keepAgainM = isKept ? null : c.m + KEEP_AGAIN_MS;
  }
}
