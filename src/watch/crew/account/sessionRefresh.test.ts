/*
 * Runs a SessionRefresh against a made clock and store, with the tests answering its requests by
 * hand. Each tick returns the id and refresh token of what was asked, so a test can show which
 * token went out and when. The answers go back through fetched, in time, late or not at all. The
 * last test leaves the answering to a made backend and loses some of its replies over two hours.
 */
import { beforeEach, expect, it } from "vitest";
import { madeBackend } from "../../../../test/made/madeBackend.ts";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import { b64url, utf8 } from "../../../bytes.ts";
import type { CoreInput } from "../../input.ts";
import { CREW_KV } from "../storeKeys.ts";
import type { KeptAccount, Session } from "./session.ts";
import { SessionRefresh } from "./sessionRefresh.ts";

const backend = { url: "https://backend.example/", anonKey: "key" };
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

/**
 * Only the distance from iat to exp matters to the due time: 3600 s gives the full five minutes
 * ahead, 60 s gives half its life, 30 s. The count tells tokens of one sign-in apart.
 */
const tokenOf = (session_id: string, count = 0, lifeS = 3600) =>
  `.${b64url(utf8(JSON.stringify({ sub: "ann", session_id, count, iat: 0, exp: lifeS })))}.`;

let c: MadeStep;
let refresh: SessionRefresh;
/** Answers what the core asked of its host since. */
const tick = (resting = false, asked = false) => {
  refresh.tick(c, { backend, resting }, asked);
  return c.requests.splice(0).map(({ id, body }) => [id, JSON.parse(`${body}`).refresh_token]);
};
const answer = (id: string, body: object, status = 200): CoreInput => ({
  ...{ kind: "fetched", id, ok: status === 200, status, body: JSON.stringify(body) },
});
const renewed = (count: number, more: object = { expires_in: 3600 }) => ({
  ...{ access_token: tokenOf("s1", count), refresh_token: `r${count}`, ...more },
});
/**
 * Begins as after a restart, with a session that ends in leftMs; 0 makes a refresh due at once,
 * and a pending one can be given through more.
 */
const started = (leftMs: number, more: Partial<KeptAccount> = {}) => {
  const session: Session = { accessToken: tokenOf("s1"), refreshToken: "r0", expiresAt: c.t + leftMs };
  refresh = new SessionRefresh({ session, backend, pending: null, refreshes: true, ...more });
};

beforeEach(() => {
  c = new MadeStep();
  started(5 * MINUTE + 1000);
});

it("begins five minutes before the end, notes the token first, and keeps what it gets", () => {
  expect([tick(), refresh.due()]).toEqual([[], c.m + 1000]);
  c.pass(1000);
  // It is due now, but a resting device begins no refresh; the same tick without resting does.
  expect(tick(true)).toEqual([]);
  expect(tick()).toEqual([["auth-1", "r0"]]);
  expect(JSON.parse(c.store.get(CREW_KV.refresh) ?? "")).toEqual({ refreshToken: "r0", sentAt: c.t });
  expect(refresh.fetched(c, answer("auth-1", renewed(1)))).toBe(true);
  const session = { accessToken: tokenOf("s1", 1), refreshToken: "r1", expiresAt: c.t + HOUR };
  expect([refresh.session, JSON.parse(c.store.get(CREW_KV.session) ?? "")]).toEqual([session, session]);
  expect([c.store.has(CREW_KV.refresh), refresh.takeChange(), refresh.takeChange()]).toEqual([false, true, false]);
  // Whoever asks for a fresh one has it.
  expect([tick(false, true), refresh.due()]).toEqual([[], c.m + HOUR - 5 * MINUTE]);
});

it.each([
  ["by its life", { expires_in: 600, expires_at: 1 }, 600_000],
  ["by its time", { expires_at: 1_750_000_777 }, 777_000],
  ["in an hour", {}, HOUR],
])("counts the end of a session %s", (_, more, leftMs) => {
  started(0);
  tick();
  refresh.fetched(c, answer("auth-1", renewed(1, more)));
  // The first row has both fields, and the life of 600 s wins over the time. In the second,
  // 1_750_000_777 s lies 777 s after the made clock's 1_750_000_000_000 ms.
  expect((refresh.session?.expiresAt ?? 0) - c.t).toBe(leftMs);
});

it("sends the same token again while the backend takes it, then waits, and ignores what comes late", () => {
  started(0);
  tick();
  const { t } = c;
  // The list runs pass before tick, and [1] picks what the tick asked.
  expect([c.pass(4999), tick()][1]).toEqual([]);
  expect([c.pass(1), tick()][1]).toEqual([["auth-2", "r0"]]);
  // The note keeps the time of the first use, from which the ten seconds of reuse are counted.
  expect(JSON.parse(c.store.get(CREW_KV.refresh) ?? "").sentAt).toBe(t);
  // Ten seconds after the first use the token is no longer reusable, so this timeout counts as a
  // failure and brings a wait of one second.
  expect([c.pass(5000), tick(), refresh.due()].slice(1)).toEqual([[], c.m + 1000]);
  expect([c.pass(1000), tick()][1]).toEqual([["auth-3", "r0"]]);
  // A refusal of a request that was given up is ignored, but a late success is taken as long as
  // its token is still the held one. After auth-2 the session holds r2, so the answer to auth-3,
  // asked with r0, is dropped.
  refresh.fetched(c, answer("auth-1", {}, 401));
  refresh.fetched(c, answer("auth-2", renewed(2)));
  refresh.fetched(c, answer("auth-3", renewed(3)));
  expect([refresh.session?.refreshToken, refresh.refused]).toEqual(["r2", null]);
});

it("goes on after a restart, also while the device rests", () => {
  // Nine seconds after the first use the token is sent again even at rest, as that refresh is
  // already under way. At ten seconds it counts as a new one, which waits until the rest is over.
  started(0, { pending: { refreshToken: "r0", sentAt: c.t - 9000 } });
  expect(tick(true)).toEqual([["auth-1", "r0"]]);
  started(0, { pending: { refreshToken: "r0", sentAt: c.t - 10_000 } });
  expect([tick(true), tick()]).toEqual([[], [["auth-1", "r0"]]]);
});

it("is signed out by a refusal alone, and takes that sign-in from nobody", () => {
  started(0);
  tick();
  // As a gateway's error page.
  refresh.fetched(c, answer("auth-1", {}, 403));
  expect([refresh.session?.refreshToken, tick(), refresh.due()]).toEqual(["r0", [], c.m + 1000]);
  c.pass(1000);
  tick();
  // A refusal takes both a listed status and a code in the body; the 403 above had no code and was
  // merely retried.
  refresh.fetched(c, answer("auth-2", { code: "refresh_token_not_found" }, 400));
  expect([refresh.session, refresh.refused, refresh.takeEnd()]).toEqual([null, "s1", "session refused"]);
  expect(refresh.problem).toBe("Sign in again to reach the crew over the internet.");
  expect(c.store.size).toBe(0);
  const session = (id: string) => ({ accessToken: tokenOf(id, 9), refreshToken: "r9", expiresAt: c.t + HOUR });
  // Another token but the same session id, so it belongs to the refused sign-in and is passed
  // over.
  refresh.set(c, session("s1"));
  expect(refresh.session).toBeNull();
  refresh.set(c, session("s2"));
  expect([refresh.session, refresh.problem]).toEqual([session("s2"), null]);
  refresh.set(c, null);
  expect([refresh.session, refresh.takeEnd(), c.store.size]).toEqual([null, "signed out", 0]);
});

it("uses no token that it could not store, and loses none", () => {
  started(0);
  c.storing = false;
  // Without its note stored no request goes out, so r0 is still unused and can be sent a second
  // later.
  expect([tick(), refresh.problem]).toEqual([[], "This device could not save its sign-in."]);
  c.storing = true;
  expect([c.pass(1000), tick()][1]).toEqual([["auth-1", "r0"]]);
  c.storing = false;
  refresh.fetched(c, answer("auth-1", renewed(1)));
  // The new tokens are held in memory until they can be stored; the session still shows r0,
  // although that one is used up.
  expect([refresh.session?.refreshToken, refresh.takeEnd()]).toEqual(["r0", "session not durable"]);
  // Each retry now tries to store r1 again and asks the backend for nothing.
  expect([c.pass(MINUTE), tick()][1]).toEqual([]);
  c.storing = true;
  expect([c.pass(MINUTE), tick()][1]).toEqual([]);
  expect([refresh.session?.refreshToken, refresh.problem]).toEqual(["r1", null]);
});

it("stays signed in for hours with tokens of a minute, whatever answers are lost", async () => {
  const { ann, backend: server } = await madeBackend({ tokenLifeS: 60, now: () => c.t });
  const { accounts } = server;
  const first = accounts.signInWithLink(accounts.writeMail("sign-in", ann.email, "")?.token ?? "");
  const session = {
    ...{ accessToken: first.access_token, refreshToken: first.refresh_token, expiresAt: 1000 * first.expires_at },
  };
  started(0, { session });
  const random = new SeededRandom(1);
  const until = c.m + 2 * HOUR;
  const coming: { readonly atM: number; readonly input: CoreInput }[] = [];
  let wasLost = false;
  let refreshes = 0;
  while (c.m < until) {
    for (const [id, refreshToken] of tick()) {
      refreshes += 1;
      // No two answers in a row are lost: a token goes out twice within its reuse time, so one of
      // the two has to get through.
      wasLost = !wasLost && random.chance(0.5);
      const answered = accounts.refresh(refreshToken);
      // Late ones come after the core has given them up.
      const atM = c.m + random.whole(50, wasLost ? 15_000 : 4000);
      if (!wasLost || random.chance(0.5)) coming.push({ atM, input: answer(id, answered) });
    }
    coming.sort((a, b) => a.atM - b.atM);
    // Jumps to the next due time or answer, whichever is first, and by at least 1 ms so that the
    // loop moves on.
    c.pass(Math.max(1, Math.min(refresh.due() ?? until, coming[0]?.atM ?? until) - c.m));
    for (const { input } of coming.splice(0, coming.filter(({ atM }) => atM <= c.m).length)) refresh.fetched(c, input);
    expect(refresh.refused).toBeNull();
  }
  expect(accounts.callerOf(refresh.session?.accessToken ?? "").account).toBe(ann.id);
  // Fewer than 720, which is less than one request in ten seconds on average.
  expect(refreshes).toBeLessThan((2 * HOUR) / 10_000);
});
