/*
 * Runs refreshThroughCore against a core made by hand. A test starts the call, then changes the
 * core's session or refusal through `now`, which wakes the waiting loop, and reads the Response or
 * error that comes out. The counts of requests and hearers show that the core is asked once and
 * that no hearer is left behind.
 */
import { expect, test } from "vitest";
import type { Session } from "../../src/watch/crew/account/session.ts";
import { accessToken } from "../../standin/backend/accounts/tokens.ts";
import type { BackendSession } from "./backendSession.ts";
import { type CoreSession, refreshThroughCore } from "./coreRefresh.ts";

/**
 * The session id serves as the lineage: tokens of one sign-in match whatever their expiry.
 */
const tokenOf = (session_id: string, exp = 0) => accessToken({ sub: "ann", session_id, iat: 0, exp }, "secret");
const stored: BackendSession = {
  access_token: tokenOf("s1"),
  refresh_token: "old",
  token_type: "bearer",
  expires_in: 3600,
  expires_at: 0,
  user: { id: "ann", email: null },
};

class MadeCore implements CoreSession {
  readonly refreshes = true;
  session: Session | null = null;
  refused: string | null = null;
  asked = 0;
  private readonly hearers = new Set<() => void>();

  refreshNow(): void {
    this.asked += 1;
  }

  onChange(changed: () => void): () => void {
    this.hearers.add(changed);
    return () => this.hearers.delete(changed);
  }

  /**
   * The fields change before the hearers run, so the woken loop reads the new state.
   */
  now(change: Partial<Pick<MadeCore, "session" | "refused">>): void {
    Object.assign(this, change);
    for (const changed of [...this.hearers]) changed();
  }

  get waiting(): number {
    return this.hearers.size;
  }
}

const sessionFor = (id: string, leftMs: number): Session => ({
  accessToken: tokenOf(id, leftMs),
  refreshToken: `r-${id}`,
  expiresAt: Date.now() + leftMs,
});
const never = new AbortController().signal;
const turns = () => new Promise((resolve) => setTimeout(resolve, 5));

test("the page waits for a session of its own sign-in that lives, and asks the core once for it", async () => {
  const core = new MadeCore();
  const answer = refreshThroughCore(stored, core, never);
  await turns();
  core.now({ session: sessionFor("s2", 3_600_000) });
  await turns();
  // 5 s is within the 120 s that make the page ask, but below the 10 s that it needs to take a
  // session: it asks, then waits on.
  core.now({ session: sessionFor("s1", 5000) });
  await turns();
  expect([core.asked, core.waiting]).toEqual([1, 1]);
  core.now({ session: sessionFor("s1", 3_600_000) });
  const body = await (await answer).json();
  expect(body).toMatchObject({ refresh_token: "r-s1", token_type: "bearer", user: stored.user });
  expect(body.expires_in).toBeGreaterThan(3590);
  // The hearer is released in a microtask, after the change that ended the waiting.
  await turns();
  expect([core.asked, core.waiting]).toEqual([1, 0]);
});

test("a sign-in that the core was refused is refused here", async () => {
  const core = new MadeCore();
  const answer = refreshThroughCore(stored, core, never);
  // No turn is needed first: the call runs up to its wait at once, so its hearer is already there.
  core.now({ refused: "s1" });
  expect((await answer).status).toBe(400);
  expect(await (await answer).json()).toMatchObject({ code: "refresh_token_not_found" });
});

test("the waiting ends with its signal", async () => {
  const core = new MadeCore();
  const stop = new AbortController();
  const answer = refreshThroughCore(stored, core, stop.signal);
  stop.abort(new Error("too long"));
  await expect(answer).rejects.toThrow("too long");
  expect(core.waiting).toBe(0);
  await expect(refreshThroughCore(null, core, never)).rejects.toThrow("No stored session to refresh");
});
