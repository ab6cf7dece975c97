// The page's one client of the hosted backend: who is signed in, its procedures, its tables and its files.
// The forms of its requests stand in this file alone.
import { backoffMs } from "../../src/backoff.ts";
import { isRecord, parseJson, recordOf, recordsOf } from "../../src/json.ts";
import { type Session, tokenAccount } from "../../src/watch/crew/account/session.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";
import type { CoreHandle } from "../core/coreHandle.ts";
import { nativeHost } from "../platform/nativeHost.ts";
import { BackendError } from "./backendError.ts";
import { backendFetch, type SessionKeeper } from "./backendFetch.ts";
import { type BackendSession, parseBackendSession, parseUser } from "./backendSession.ts";
import { backendSettings } from "./buildSettings.ts";
import { type CoreSession, coreSessionOf } from "./coreRefresh.ts";
import { noteEndedSignIn } from "./endedSignIns.ts";
import type { PageRequest } from "./nativeFetch.ts";
import { CookieSessionStorage } from "./sessionCookies.ts";

/** "INITIAL_SESSION" tells what the page found at its start. */
export interface SessionNews {
  readonly event: "INITIAL_SESSION" | "SIGNED_IN" | "TOKEN_REFRESHED" | "SIGNED_OUT";
  readonly session: BackendSession | null;
}

/** Of a procedure or a table. Nothing is thrown: a call that got no answer has an error with the status 0. */
export interface BackendAnswer {
  readonly data: unknown;
  readonly error: BackendError | null;
  readonly status: number;
}

export type Where = readonly (readonly [
  column: string,
  is: "eq" | "in" | "gt" | "gte" | "lt" | "lte",
  value: unknown,
])[];

export interface Selection {
  readonly columns: readonly string[];
  readonly where?: Where;
  readonly order?: readonly (readonly [column: string, direction: "asc" | "desc"])[];
  readonly limit?: number;
}

export interface SignUp {
  /** Nothing when the address has an account already. */
  readonly isNew: boolean;
  /** Nothing while the address waits for its confirmation. */
  readonly session: BackendSession | null;
}

/** What a mail is for: the confirmation of an address, a new password, or a sign-in without one. */
export type MailPurpose = "confirm" | "reset" | "sign-in";

export interface SessionStorage {
  getItem(key: string): string | null;
  setItem(key: string, value: string): void;
  removeItem(key: string): void;
}

type Request = (keeper: SessionKeeper, url: string, options: PageRequest) => Promise<Response>;

/** `sent`: hears how many bytes of a file have gone, where that can be told. */
interface CallOptions extends Pick<PageRequest, "sent"> {
  readonly signal?: AbortSignal | undefined;
  readonly service?: "rest/v1" | "storage/v1";
}

const SESSION_KEY = "quillomarn:session";
/** One tab refreshes; the others take what it got. */
const REFRESH_LOCK = "quillomarn-session-refresh";
/** A token is renewed this long before its end, and not used any more when it ends sooner than `SPENT_MS`. */
const AHEAD_MS = 90_000;
const SPENT_MS = 5000;
/** A caller who sets no time waits so long for a server that says nothing: enough for megabytes over a slow link. */
const STALLED_MS = 120_000;
/** A read that got no word at all is given up: a browser has few connections, and those that hang keep all others waiting. */
const SILENT_MS = 30_000;
/** Nobody waits longer for an answer about a sign-in, and not as long for the end of one. */
const AUTH_MS = 30_000;
const SIGN_OUT_MS = 5000;
const RETRY_MS = 2000;
const RETRY_MAX_MS = 60_000;

export class BackendClient implements SessionKeeper {
  readonly url: string;
  private readonly key: string;
  private readonly storage: SessionStorage;
  private readonly request: Request;
  private readonly news = new Listeners<SessionNews>();
  private held: BackendSession | null;
  private refreshing: Promise<BackendSession> | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private failures = 0;

  constructor(settings: { readonly url: string; readonly key: string }, storage: SessionStorage, request: Request) {
    this.url = settings.url;
    this.key = settings.key;
    this.storage = storage;
    this.request = request;
    this.held = this.storedSession();
    this.planRefresh();
  }

  get session(): BackendSession | null {
    return this.held;
  }

  storedSession(): BackendSession | null {
    return parseBackendSession(parseJson(this.storage.getItem(SESSION_KEY)));
  }

  dropStoredSession(): void {
    this.storage.removeItem(SESSION_KEY);
  }

  /** Also hears, a moment later, the session that the page began with. */
  onSession(hear: (news: SessionNews) => void): Release {
    queueMicrotask(() => hear({ event: "INITIAL_SESSION", session: this.held }));
    return this.news.add(hear);
  }

  /** Another tab may have signed in or out, or taken new tokens, while this one slept. */
  rereadSession(): void {
    const stored = this.storedSession();
    if (stored?.access_token === this.held?.access_token) this.planRefresh();
    else if (!stored) this.take("SIGNED_OUT", null);
    else this.take(stored.user.id === this.held?.user.id ? "TOKEN_REFRESHED" : "SIGNED_IN", stored);
  }

  // Signing in and out. All of these fail with a `BackendError`.

  async signIn(email: string, password: string): Promise<void> {
    this.signedIn(await this.auth("token?grant_type=password", { email, password }));
  }

  /** With what a mailed sign-in link carries. */
  async signInWithLink(token: string): Promise<void> {
    this.signedIn(await this.auth("token?grant_type=link", { token }));
  }

  async signUp(email: string, password: string, inviteKey: string, redirectTo: string): Promise<SignUp> {
    const fields = { email, password, invite_key: inviteKey, redirect_to: redirectTo };
    const answer = await this.auth("accounts", fields);
    const { user, session } = recordOf(answer);
    if (!parseUser(user)) throw new BackendError("Invalid sign-up response", 200);
    const isNew = !(isRecord(user) && Array.isArray(user.identities) && user.identities.length === 0);
    if (isNew && session) this.signedIn(session);
    return { isNew, session: isNew ? this.held : null };
  }

  async checkInviteKey(key: string): Promise<"valid" | "invalid" | "unknown"> {
    const answer = await this.auth("invite-key", { key }).catch(() => null);
    return answer === "valid" || answer === "invalid" ? answer : "unknown";
  }

  async sendMail(kind: MailPurpose, email: string, redirectTo: string): Promise<void> {
    await this.auth("mail", { kind, email, redirect_to: redirectTo });
  }

  /** This page is signed out even when the backend can't be told: its tokens are gone then. */
  async signOut(): Promise<void> {
    if (this.held) {
      noteEndedSignIn(this.held.access_token);
      await this.auth("sign-out", {}, this.held.access_token, SIGN_OUT_MS).catch(() => {});
    }
    this.dropSession();
  }

  /** The sign-in as the watch core keeps it. */
  takeSession({ accessToken, refreshToken, expiresAt }: Session): void {
    const id = tokenAccount(accessToken);
    if (id === "") return;
    const isSame = this.held?.user.id === id;
    this.keep(isSame ? "TOKEN_REFRESHED" : "SIGNED_IN", {
      ...{ access_token: accessToken, refresh_token: refreshToken, token_type: "bearer" },
      expires_in: Math.max(1, Math.floor((expiresAt - Date.now()) / 1000)),
      expires_at: Math.round(expiresAt / 1000),
      user: this.held && isSame ? this.held.user : { id, email: null },
    });
  }

  /** The backend has ended the sign-in: it need not be told. */
  dropSession(): void {
    this.dropStoredSession();
    this.take("SIGNED_OUT", null);
  }

  refreshSession(): Promise<BackendSession> {
    this.refreshing ??= this.alone(() => this.refresh()).finally(() => {
      this.refreshing = null;
      this.planRefresh();
    });
    return this.refreshing;
  }

  // Procedures and tables.

  rpc(name: string, args: object = {}, signal?: AbortSignal): Promise<BackendAnswer> {
    return this.call("POST", `rpc/${name}`, args, { signal });
  }

  select(table: string, selection: Selection, signal?: AbortSignal): Promise<BackendAnswer> {
    return this.call("GET", `${table}?q=${encodeURIComponent(JSON.stringify(selection))}`, undefined, { signal });
  }

  insert(table: string, row: object): Promise<BackendAnswer> {
    return this.call("POST", table, row);
  }

  update(table: string, where: Where, changes: object): Promise<BackendAnswer> {
    return this.call("PATCH", `${table}?q=${encodeURIComponent(JSON.stringify({ where }))}`, changes);
  }

  remove(table: string, where: Where): Promise<BackendAnswer> {
    return this.call("DELETE", `${table}?q=${encodeURIComponent(JSON.stringify({ where }))}`);
  }

  // Files.

  /** Never over another file: one that is there already is refused with the status 409. */
  upload(
    bucket: string,
    path: string,
    file: Blob,
    signal?: AbortSignal,
    sent?: PageRequest["sent"],
  ): Promise<BackendAnswer> {
    return this.call("POST", `object/${bucket}/${path}`, file, { signal, sent, service: "storage/v1" });
  }

  /** Addresses that open the files for so long. A path that is missing in the answer is not there for this account. */
  async signedUrls(
    bucket: string,
    paths: readonly string[],
    seconds: number,
    signal?: AbortSignal,
  ): Promise<{ readonly urls: ReadonlyMap<string, string>; readonly error: BackendError | null }> {
    const { data, error } = await this.call(
      "POST",
      `sign/${bucket}`,
      { paths, seconds },
      { signal, service: "storage/v1" },
    );
    const urls = recordsOf(data).flatMap(({ path, signedUrl }): [string, string][] =>
      typeof path === "string" && typeof signedUrl === "string" ? [[path, signedUrl]] : [],
    );
    return { urls: new Map(urls), error };
  }

  private async call(
    method: string,
    path: string,
    body?: object,
    { signal = AbortSignal.timeout(STALLED_MS), service = "rest/v1", sent }: CallOptions = {},
  ): Promise<BackendAnswer> {
    try {
      const asker = this.held?.user.id;
      const session = await this.usableSession();
      // Another tab signed in as somebody else: what this account asked is not theirs to say.
      if (session && session.user.id !== asker) throw new BackendError("The session changed", 401);
      const token = session?.access_token;
      const answer = await this.send(method, `${service}/${path}`, body, token, { signal, sent });
      return { ...answer, error: answer.ok ? null : BackendError.ofAnswer(answer.status, answer.data) };
    } catch (error) {
      const failed = BackendError.of(error);
      return { data: null, error: failed, status: failed.status };
    }
  }

  private async auth(path: string, body: object, token?: string, deadlineMs = AUTH_MS): Promise<unknown> {
    const signal = AbortSignal.timeout(deadlineMs);
    const { ok, status, data } = await this.send("POST", `auth/v1/${path}`, body, token, { signal }).catch((error) => {
      throw BackendError.of(error);
    });
    if (!ok) throw BackendError.ofAnswer(status, data);
    return data;
  }

  private async send(method: string, path: string, body?: object, token?: string, { signal, sent }: CallOptions = {}) {
    const headers: Record<string, string> = { apikey: this.key };
    if (token !== undefined) headers.authorization = `Bearer ${token}`;
    const isFile = body instanceof Blob;
    if (body) headers["content-type"] = isFile ? body.type : "application/json";
    const silence = new AbortController();
    const silent = () => silence.abort(new DOMException("The server said nothing", "TimeoutError"));
    const timer = body ? undefined : setTimeout(silent, SILENT_MS);
    const response = await this.request(this, `${this.url}/${path}`, {
      method,
      headers,
      ...(body && { body: isFile ? body : JSON.stringify(body) }),
      signal: signal ? AbortSignal.any([signal, silence.signal]) : silence.signal,
      ...(sent && { sent }),
    }).finally(() => clearTimeout(timer));
    const { ok, status } = response;
    const text = await response.text();
    const data = text === "" ? null : parseJson(text);
    // The page of a harbour's network, or half an answer: nobody knows whether the backend was asked at all.
    if (ok && data === undefined) throw new BackendError("The answer makes no sense");
    return { ok, status, data: data ?? null };
  }

  private async usableSession(): Promise<BackendSession | null> {
    if (!this.held || leftMs(this.held) > SPENT_MS) return this.held;
    return this.refreshSession();
  }

  private signedIn(answer: unknown): void {
    const session = parseBackendSession(answer, Date.now());
    if (!session) throw new BackendError("Invalid sign-in response", 200);
    this.keep("SIGNED_IN", session);
  }

  private async refresh(): Promise<BackendSession> {
    const stored = this.storedSession();
    if (stored && stored.access_token !== this.held?.access_token && leftMs(stored) > AHEAD_MS) {
      this.take("TOKEN_REFRESHED", stored);
      return stored;
    }
    const spent = stored ?? this.held;
    if (!spent) throw new BackendError("No session", 401);
    try {
      const answer = await this.auth("token?grant_type=refresh_token", { refresh_token: spent.refresh_token });
      const session = parseBackendSession(answer, Date.now());
      if (!session) throw new BackendError("Invalid refresh response", 200);
      // Signed out, or in as somebody else, while the answer was on its way.
      if (this.storedSession()?.refresh_token !== spent.refresh_token)
        throw new BackendError("The session changed", 401);
      // The core answers with its present session while it gets the next: that one is asked for in a while, not at once.
      this.failures = leftMs(session) > AHEAD_MS ? 0 : this.failures + 1;
      this.keep("TOKEN_REFRESHED", session);
      return session;
    } catch (error) {
      this.failures += 1;
      if (this.held && !this.storedSession()) this.take("SIGNED_OUT", null);
      throw error;
    }
  }

  private alone<Answer>(run: () => Promise<Answer>): Promise<Answer> {
    // Never at once: whoever asks several things in one go asks them all as the same account.
    return "locks" in navigator ? navigator.locks.request(REFRESH_LOCK, run) : Promise.resolve().then(run);
  }

  private keep(event: SessionNews["event"], session: BackendSession): void {
    this.storage.setItem(SESSION_KEY, JSON.stringify(session));
    this.take(event, session);
  }

  private take(event: SessionNews["event"], session: BackendSession | null): void {
    this.held = session;
    this.planRefresh();
    this.news.tell({ event, session });
  }

  private planRefresh(): void {
    clearTimeout(this.timer);
    if (!this.held) return;
    const wait = this.failures > 0 ? backoffMs(this.failures, RETRY_MS, RETRY_MAX_MS) : 0;
    const untilDue = leftMs(this.held) - AHEAD_MS;
    this.timer = setTimeout(() => this.refreshSession().catch(() => {}), Math.max(wait, untilDue, 0));
  }
}

const leftMs = ({ expires_at }: BackendSession): number => expires_at * 1000 - Date.now();

let coreSession: CoreSession | null = null;

/** From when on the page knows its watch core, which may be the one that keeps the session fresh. */
export function letCoreRefresh(core: CoreHandle): void {
  coreSession = coreSessionOf(core);
}

export const backendClient = new BackendClient(
  backendSettings,
  new CookieSessionStorage({ mirror: nativeHost !== null }),
  (keeper, url, options) => backendFetch(keeper, coreSession, url, options),
);

/** Calls a procedure of the backend. */
export const rpc = (name: string, args?: object, signal?: AbortSignal): Promise<BackendAnswer> =>
  backendClient.rpc(name, args, signal);
