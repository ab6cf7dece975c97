// Where the watch core keeps the session fresh, the page takes its new tokens from there: a refresh token is good once.
import { type Session, sessionLineage } from "../../src/watch/crew/account/session.ts";
import type { Release } from "../../storage/listeners.ts";
import type { CoreHandle } from "../core/coreHandle.ts";
import type { BackendSession } from "./backendSession.ts";

/** The core is asked for a new session when its own ends within this. */
const ASK_MS = 120_000;
/** One that ends sooner is not taken. */
const USELESS_MS = 10_000;

export interface CoreSession {
  /** The core refreshes the session. Elsewhere the page does. */
  readonly refreshes: boolean;
  readonly session: Session | null;
  /** The lineage of the sign-in that the backend refused. */
  readonly refused: string | null;
  refreshNow(): void;
  onChange(changed: () => void): Release;
}

/** The core refreshes beside the desktop's service and on a phone, as soon as it tells of a session. */
export function coreSessionOf(core: CoreHandle): CoreSession {
  const crew = () => core.watchState?.crew;
  const refused = () => crew()?.sessionRefused ?? null;
  const session = () => crew()?.session ?? null;
  /** Tells one session from another: every state may bring new objects. */
  const mark = () => `${session()?.accessToken} ${refused()}`;
  return {
    get refreshes() {
      return core.where !== "page" && crew()?.session !== undefined;
    },
    get session() {
      return session();
    },
    get refused() {
      return refused();
    },
    refreshNow: () => core.command({ type: "crew.refresh-session" }),
    onChange(changed) {
      let before = mark();
      return core.onWatchState(() => {
        const now = mark();
        if (now === before) return;
        before = now;
        changed();
      });
    },
  };
}

/** Answers as the backend would. Fails when nobody is signed in or the signal ends the waiting. */
export async function refreshThroughCore(
  stored: BackendSession | null,
  core: CoreSession,
  signal: AbortSignal,
): Promise<Response> {
  if (!stored) throw new Error("No stored session to refresh");
  const lineage = sessionLineage(stored.access_token);
  let wasAsked = false;
  while (true) {
    if (core.refused === lineage) {
      return Response.json({ code: "refresh_token_not_found", message: "The sign-in was refused" }, { status: 400 });
    }
    const own = core.session && sessionLineage(core.session.accessToken) === lineage ? core.session : null;
    const leftMs = own ? own.expiresAt - Date.now() : 0;
    if (own && leftMs <= ASK_MS && !wasAsked) {
      wasAsked = true;
      core.refreshNow();
    } else if (own && leftMs > USELESS_MS) {
      return Response.json({
        access_token: own.accessToken,
        refresh_token: own.refreshToken,
        token_type: "bearer",
        expires_in: Math.max(1, Math.floor(leftMs / 1000)),
        expires_at: Math.round(own.expiresAt / 1000),
        user: stored.user,
      });
    } else {
      await changeOf(core, signal);
    }
  }
}

function changeOf(core: CoreSession, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    let release: Release = () => {};
    const ended = () => {
      release();
      reject(signal.reason);
    };
    signal.addEventListener("abort", ended, { once: true });
    release = core.onChange(() => {
      signal.removeEventListener("abort", ended);
      // The first word may come before there is anything to release.
      queueMicrotask(() => release());
      resolve();
    });
  });
}
