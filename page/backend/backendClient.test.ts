/*
 * Runs the backend client through sign-in, refresh and failure, mostly against a server that is
 * started anew for each test on a folder of its own. Clients opened in one test share a cookie
 * jar, so they act as tabs of one browser: what one stores, another finds when it is made or
 * rereads. Server, jar and clock offset are set before each test, and a test may close and replace
 * the server midway.
 */
import "../../test/made/pageGlobals.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BackendServer } from "../../standin/backend/server.ts";
import { madeFolder } from "../../test/made/madeFolder.ts";
import { MadeCookies } from "../../test/made/pageGlobals.ts";
import { BackendClient, type SessionNews } from "./backendClient.ts";
import { backendFetch } from "./backendFetch.ts";
import { CookieSessionStorage } from "./sessionCookies.ts";

const EMAIL = "ann@boats.example";
const PASSWORD = "correct horse";

let folder: string;
/**
 * Moves the server's clock alone. The page goes on by the real time, so it still sends a token
 * that the server already counts as ended.
 */
let aheadMs: number;
let backend: BackendServer;
let jar: MadeCookies;

beforeEach(async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  folder = madeFolder();
  aheadMs = 0;
  backend = await BackendServer.start({ folder, now: () => Date.now() + aheadMs });
  jar = new MadeCookies();
});

afterEach(async () => {
  vi.restoreAllMocks();
  await backend.close();
});

/** A tab of the browser that holds the cookies. */
function openTab() {
  const news: SessionNews["event"][] = [];
  const settings = { url: backend.origin, key: backend.accounts.key };
  const client = new BackendClient(settings, new CookieSessionStorage({ jar }), (keeper, url, options) =>
    backendFetch(keeper, null, url, options),
  );
  client.onSession(({ event }) => news.push(event));
  return { client, news };
}

const signUp = (client: BackendClient) =>
  client.signUp(EMAIL, PASSWORD, backend.accounts.inviteKey, `${backend.origin}/`);

test("a sign-in is there after the page was loaded anew, and gone after signing out", async () => {
  const first = openTab();
  expect(await signUp(first.client)).toMatchObject({ isNew: true, session: { user: { email: EMAIL } } });
  // For an address that is taken, the user comes back with an empty `identities`; the client then
  // keeps the session it holds.
  expect(await signUp(first.client)).toMatchObject({ isNew: false });
  const { client, news } = openTab();
  expect(client.session).toEqual(first.client.session);
  expect(await client.rpc("notices")).toMatchObject({ data: [], error: null, status: 200 });
  await client.signOut();
  expect(news).toEqual(["INITIAL_SESSION", "SIGNED_OUT"]);
  // A tab isn't told when the shared cookie goes: it holds its old session until it compares the
  // two here.
  first.client.rereadSession();
  expect(first.client.session).toBeNull();
  expect(openTab().client.session).toBeNull();
});

test("a request refused for its token is sent again with a new one; several at once refresh once", async () => {
  const { client, news } = openTab();
  await signUp(client);
  const before = client.session?.refresh_token;
  // Each of the three calls gets a 401. They share the one promise in `refreshing`, and a call
  // refused later finds that the held token has changed already and takes that.
  aheadMs = 3_600_000;
  const answers = await Promise.all([client.rpc("notices"), client.rpc("my_blocks"), client.rpc("my_lists")]);
  expect(answers.map(({ status }) => status)).toEqual([200, 200, 200]);
  expect(news.filter((event) => event === "TOKEN_REFRESHED")).toHaveLength(1);
  expect(client.storedSession()?.refresh_token).not.toBe(before);
});

test("a refused refresh signs out; a backend that is away does not", async () => {
  const { client } = openTab();
  await signUp(client);
  const other = openTab().client;
  // The client's address is fixed when it is made, so the second server has to listen on the same
  // port, with the same folder for its accounts.
  const port = Number(new URL(backend.origin).port);
  await backend.close();
  await expect(client.refreshSession()).rejects.toMatchObject({ isTransport: true });
  expect(await client.rpc("notices")).toMatchObject({ status: 0, error: { code: "" } });
  expect(client.session).not.toBeNull();
  backend = await BackendServer.start({ folder, port });
  await client.refreshSession();
  // This tab still holds the tokens from before the refresh, yet its sign-out removes the cookie
  // that both share.
  await other.signOut();
  client.rereadSession();
  expect(client.session).toBeNull();

  await client.signIn(EMAIL, PASSWORD);
  // Ends the sign-in at the server alone. The call gets a 401, the refresh is refused with a code,
  // `noteRefusal` drops the cookie, and the client, finding nothing stored, lets go of its session
  // too.
  backend.accounts.signOut(backend.accounts.callerOf(client.session?.access_token ?? ""));
  expect((await client.rpc("notices")).status).toBe(401);
  expect([client.session, client.storedSession()]).toEqual([null, null]);
});

test.each([403, 503])("the error page of a gateway signs nobody out: %i", async (status) => {
  const { client } = openTab();
  await signUp(client);
  // A 403 with a code would drop the tokens; this page has none, so they stay.
  const asked = vi.spyOn(globalThis, "fetch").mockImplementation(async () => new Response("<h1>No</h1>", { status }));
  await expect(client.refreshSession()).rejects.toThrow();
  expect(asked).toHaveBeenCalled();
  asked.mockRestore();
  expect([client.session, client.storedSession()]).not.toContain(null);
});

test.each(["<h1>Welcome to the harbour</h1>", '[{"id":'])("what makes no sense is no answer: %s", async (words) => {
  const { client } = openTab();
  await signUp(client);
  const asked = vi.spyOn(globalThis, "fetch").mockImplementation(async () => new Response(words));
  expect(await client.rpc("notices")).toMatchObject({ data: null, error: { isTransport: true } });
  asked.mockRestore();
});

test("a session that comes near its end is renewed again in a while, not at once and for ever", async () => {
  // With 60 s left, less than the 90 s of `AHEAD_MS`, the first refresh is due at once. It brings
  // another 60 s, which counts as a failure, so the next waits for the backoff: two calls after
  // 300 ms.
  const asked = vi.fn(async () => {
    const session = {
      access_token: `t${asked.mock.calls.length}`,
      refresh_token: "r",
      expires_in: 60,
      user: { id: "a" },
    };
    return Response.json(session);
  });
  const settings = { url: backend.origin, key: "k" };
  const client = new BackendClient(settings, new CookieSessionStorage({ jar }), asked);
  await client.signIn(EMAIL, PASSWORD);
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(asked).toHaveBeenCalledTimes(2);
  // Also clears the planned refresh, which would otherwise outlast the test.
  await client.signOut();
});

test("another tab's new tokens are taken instead of refreshing again", async () => {
  const one = openTab().client;
  await signUp(one);
  const two = openTab().client;
  await one.refreshSession();
  // The stored token differs from the held one and has time left, so it is taken without a
  // request. A real refresh would leave the first tab behind.
  await two.refreshSession();
  expect(two.session).toEqual(one.session);
});

test("a wrong password is told with the backend's words", async () => {
  const { client } = openTab();
  await expect(client.signIn(EMAIL, "wrong")).rejects.toMatchObject({
    message: "Invalid login credentials",
    status: 400,
    isTransport: false,
  });
  expect(await client.checkInviteKey(backend.accounts.inviteKey)).toBe("valid");
  expect(await client.checkInviteKey("x")).toBe("invalid");
});

test("a read that gets no word at all ends after half a minute, and leaves its connection to others", async () => {
  // Has to come before the read, whose timer for silence is set in `send`, and just for requests
  // without a body.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const settings = { url: backend.origin, key: backend.accounts.key };
  const client = new BackendClient(
    settings,
    new CookieSessionStorage({ jar }),
    (_keeper, _url, { signal }) =>
      new Promise((_, reject) => signal?.addEventListener("abort", () => reject(signal.reason))),
  );
  const asked = client.select("marks", { columns: ["id"] });
  await vi.advanceTimersByTimeAsync(30_000);
  vi.useRealTimers();
  expect(await asked).toMatchObject({ data: null, error: { isTransport: true } });
});
