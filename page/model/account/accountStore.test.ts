/*
 * Drives AccountStore through a real BackendClient against a BackendServer that is started anew
 * for each test and holds one account. Every openPage of a test shares one cookie jar and what the
 * device keeps, so a second call plays another tab, or the same page opened later. Trouble comes
 * in three ways: isOffline rejects what the client sends, backend.faults spoils the server's
 * answer, and a spied fetch answers the deletion of the logs, which does not go through the
 * client.
 */
import "../../../test/made/pageGlobals.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BackendServer } from "../../../standin/backend/server.ts";
import { madeFolder } from "../../../test/made/madeFolder.ts";
import { MadeCookies } from "../../../test/made/pageGlobals.ts";
import { BackendClient } from "../../backend/backendClient.ts";
import { BackendError } from "../../backend/backendError.ts";
import { backendFetch } from "../../backend/backendFetch.ts";
import { CookieSessionStorage } from "../../backend/sessionCookies.ts";
import { AccountStore } from "./accountStore.ts";

let folder: string;
let backend: BackendServer;
let jar: MadeCookies;
let isOffline: boolean;

beforeEach(async () => {
  // Failed reads and hooks warn by design here, and would fill the test's output.
  for (const method of ["error", "warn"] as const) vi.spyOn(console, method).mockImplementation(() => {});
  folder = madeFolder();
  backend = await BackendServer.start({ folder });
  await backend.accounts.ensure("ann@boats.example", "correct horse", "Ann");
  jar = new MadeCookies();
  isOffline = false;
});

afterEach(async () => {
  vi.restoreAllMocks();
  await backend.close();
});

function openPage() {
  const settings = { url: backend.origin, key: backend.accounts.key };
  // isOffline is looked at for each request, so a test can cut and restore the network of pages
  // that are already open.
  const client = new BackendClient(settings, new CookieSessionStorage({ jar }), (keeper, url, options) => {
    if (isOffline) return Promise.reject(new TypeError("Failed to fetch"));
    return backendFetch(keeper, null, url, options);
  });
  return { client, store: new AccountStore(client) };
}

const signedIn = async () => {
  const page = openPage();
  expect(await page.store.signInWithEmail("ann@boats.example", "correct horse")).toEqual({ ok: true });
  // The sign-in does not wait for the account's rows. Without this wait a test could start while
  // they are still under way.
  await vi.waitFor(() => expect(page.store.snapshot.profile?.display_name).toBe("Ann"));
  return page;
};

test("a sign-in brings the account's rows; a page without a network knows them at once", async () => {
  const { store } = await signedIn();
  // This account has no contacts yet. Having read that gives an empty list, while null would mean
  // never read.
  expect(store.snapshot).toMatchObject({ signedInHere: true, isAdmin: false, contacts: { methods: [] } });
  isOffline = true;
  // The jar still holds the session, so the constructor applies it at once and fills the rows from
  // the saved copy. That makes developerKnown true without any answer from the backend.
  const later = openPage().store;
  await later.ready;
  expect(later.snapshot).toMatchObject({
    signedInHere: false,
    user: { email: "ann@boats.example" },
    profile: { display_name: "Ann" },
  });
  expect(later.developerKnown).toBe(true);
});

test("what was read with trouble is read again when the page comes back", async () => {
  const { store, client } = await signedIn();
  const phone = { kind: "phone", value: "+14105550123", label: "" };
  await client.rpc("set_my_contacts", { p_methods: [phone], p_emergency: null });
  await store.refreshProfile();
  // Contacts are taken only from an answer without an error that is a list, so the phone read
  // before has to outlast this one.
  backend.faults.set("account_contacts", { kind: "nonsense" });
  await store.refreshProfile();
  expect(store.snapshot.contacts?.methods).toEqual([phone]);
  isOffline = true;
  // Offline, the read ends without throwing and plans another. That plan is what retryAccountNow
  // needs below: with none waiting it does nothing.
  await store.refreshProfile();
  backend.db.run("UPDATE profiles SET display_name = 'Ann B'");
  isOffline = false;
  expect(store.snapshot.profile?.display_name).toBe("Ann");
  store.retryAccountNow();
  await vi.waitFor(() => expect(store.snapshot.profile?.display_name).toBe("Ann B"));
});

test("a session that ends elsewhere keeps the profile; signing out here clears all", async () => {
  const { store, client } = await signedIn();
  const other = openPage();
  await other.store.signOut();
  expect(other.store.snapshot).toMatchObject({ user: null, profile: null, sessionLost: false });
  // The other page removed the shared session, but this one keeps its user until it looks again.
  // No sign-out was begun here, so it counts as lost and the profile stays.
  store.noticeSessionGone();
  expect(store.snapshot).toMatchObject({ user: null, sessionLost: true, profile: { display_name: "Ann" } });
  // Goes past the store on purpose: the state has to follow from the client's news alone.
  await client.signIn("ann@boats.example", "correct horse");
  expect(store.snapshot).toMatchObject({ user: {}, sessionLost: false, signedInHere: true });
});

test("what an account has on the device stays its own while its sign-in has merely ended, and not after a sign-out", async () => {
  const { store, client } = await signedIn();
  const { user } = store.snapshot;
  client.dropSession();
  // With no user in the state, ownerId falls back to the id in the saved copy, which only leaving
  // the account removes.
  expect([store.snapshot.user, store.ownerId]).toEqual([null, user?.id]);
  expect(openPage().store.ownerId).toBe(user?.id);
  await store.signInWithEmail("ann@boats.example", "correct horse");
  await store.signOut();
  expect(store.ownerId).toBeNull();
});

test("deleting needs a sign-in, runs the hooks, and ends the account", async () => {
  const { store } = openPage();
  const order: string[] = [];
  store.beforeAccountExit(() => void order.push("before"));
  store.afterAccountExit(() => void order.push("after"));
  store.whenExitFailed(() => void order.push("failed"));
  // The hooks run even though nobody is signed in, which gives the first "before" and "failed" of
  // the order checked at the end.
  expect(await store.deleteAccount()).toEqual({ ok: false, message: "Sign in first." });
  await store.signInWithEmail("ann@boats.example", "correct horse");
  // Only the next request is answered by each mockImplementationOnce. The logs are asked for
  // first, so the deletion itself still reaches the server.
  const logs = vi.spyOn(globalThis, "fetch");
  logs.mockImplementationOnce(async () => Response.json({ error: "busy" }, { status: 500 }));
  expect(await store.deleteAccount()).toEqual({ ok: false, message: "busy" });
  // Logs that could not be deleted stop everything before the account is touched.
  expect(backend.accounts.all).toHaveLength(1);
  // A server that takes the question and never answers.
  vi.spyOn(AbortSignal, "timeout").mockReturnValueOnce(AbortSignal.abort());
  // Were the signal not handed on to fetch, this promise would never settle and the test would run
  // out of time.
  logs.mockImplementationOnce(async (_, options) =>
    options?.signal?.aborted ? Response.error() : new Promise(() => {}),
  );
  expect(await store.deleteAccount()).toMatchObject({ ok: false });
  logs.mockImplementationOnce(async () => new Response(null, { status: 204 }));
  expect(await store.deleteAccount()).toEqual({ ok: true });
  expect([backend.accounts.all.length, store.snapshot.user]).toEqual([0, null]);
  // Four attempts: signed out, busy, timed out, done. Each runs "before", and just the last one
  // ends in "after".
  expect(order).toEqual(["before", "failed", "before", "failed", "before", "failed", "before", "after"]);
});

test.each(["at once", "later"])(
  "a deletion whose answer is lost ends the account, also here, when the backend can be asked %s",
  async (when) => {
    const { client, store } = await signedIn();
    const left = vi.fn();
    store.afterAccountExit(left);
    vi.spyOn(globalThis, "fetch").mockImplementationOnce(async () => new Response(null, { status: 204 }));
    // The server deletes the account, but its answer does not arrive, so the store has to find out
    // by itself.
    backend.faults.set("delete_my_account", { kind: "lose" });
    const cut = { data: null, error: new BackendError("cut"), status: 0 };
    // This is the question whether the account still exists. Cut off as well, it leaves the
    // deletion noted as asked for, and the user is told that it failed.
    if (when === "later") vi.spyOn(client, "select").mockResolvedValueOnce(cut);
    expect(await store.deleteAccount()).toMatchObject({ ok: when === "at once" });
    expect(backend.accounts.all).toHaveLength(0);
    // The refresh fails since the account is gone. The session's end then meets the noted deletion
    // and counts as leaving, not as a lost session.
    if (when === "later") await client.refreshSession().catch(() => {});
    expect(store.snapshot).toMatchObject({ user: null, sessionLost: false });
    expect([store.ownerId, left.mock.calls.length]).toEqual([null, 1]);
  },
);

test("a deletion that never arrived leaves the account as it was, and a sign-in that ends later merely ended", async () => {
  const { client, store } = await signedIn();
  vi.spyOn(globalThis, "fetch").mockImplementationOnce(async () => new Response(null, { status: 204 }));
  // The request never leaves, but the question after it does, and finds the account. That removes
  // the note; if it stayed, the lost session below would clear the profile.
  vi.spyOn(client, "rpc").mockResolvedValueOnce({ data: null, error: new BackendError("cut"), status: 0 });
  expect(await store.deleteAccount()).toMatchObject({ ok: false });
  client.dropStoredSession();
  store.noticeSessionGone();
  expect(store.snapshot).toMatchObject({ user: null, sessionLost: true, profile: { display_name: "Ann" } });
});
