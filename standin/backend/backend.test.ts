/*
 * Starts a BackendServer for each test on a folder of its own and speaks to it from outside, over
 * HTTP and in one test over a WebSocket. The tests share four variables that are set anew before
 * each one: the folder, the clock, the mails that were written, and the running server. The
 * helpers read the server's origin and keys when they are called, so they follow a test that
 * closes the server and starts another. Such a test must close the old one first and store the new
 * one in `backend`, as the clean-up closes just what that variable holds.
 */
import { scryptSync } from "node:crypto";
import { mkdirSync, readdirSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { tokenClaims } from "../../src/watch/crew/account/session.ts";
import { madeFolder } from "../../test/made/madeFolder.ts";
import { secretHash } from "./accounts/tokens.ts";
import { BackendServer } from "./server.ts";

const EMAIL = "ann@boats.example";
const PASSWORD = "correct horse";

let folder: string;
/**
 * Wall ms. The server gets a function that reads this variable, so `now += 9000` puts its clock
 * nine seconds ahead without any waiting.
 */
let now: number;
/**
 * What would have been sent, oldest first. Tests take the links from here as a reader of the mail
 * would.
 */
let mails: { readonly words: string; readonly link: string }[];
let backend: BackendServer;

/**
 * `more` is spread last, so a test can replace the folder or the clock as well as add options.
 * With no folder given, a restart gets the same one as the server before it, and so finds its
 * accounts.
 */
const start = (more = {}) =>
  BackendServer.start({ folder, now: () => now, mail: (words, link) => mails.push({ words, link }), ...more });

beforeEach(async () => {
  // The folder must be there before the start, as it is handed over as a value; the clock and the
  // mails are looked up later, through functions.
  folder = madeFolder();
  now = Date.now();
  mails = [];
  backend = await start();
});

afterEach(async () => {
  await backend.close();
});

interface Answer {
  readonly status: number;
  // biome-ignore lint/suspicious/noExplicitAny: the expectations tell what it is.
  readonly body: any;
}

/**
 * A body makes it a POST and its lack a GET, unless the fourth argument names another method. The
 * answer is always parsed as JSON, so what answers with a redirect is fetched directly by the
 * tests instead.
 */
async function ask(path: string, body?: object, token?: string, method = body ? "POST" : "GET"): Promise<Answer> {
  const headers: Record<string, string> = { apikey: backend.accounts.key, "content-type": "application/json" };
  // Compared with undefined, so that an empty token still sends the header. Leaving the token out
  // and giving an empty one are two different cases.
  if (token !== undefined) headers.authorization = `Bearer ${token}`;
  const answer = await fetch(`${backend.origin}/${path}`, {
    method,
    headers,
    ...(body && { body: JSON.stringify(body) }),
  });
  return { status: answer.status, body: await answer.json() };
}

/**
 * The default key is read at each call, so a second sign-up takes the key that is current by then.
 * The address to return to lies on a foreign host on purpose: the test of the confirming link
 * expects to land on the server's own origin all the same.
 */
const signUp = (email = EMAIL, inviteKey = backend.accounts.inviteKey) =>
  ask("auth/v1/accounts", { email, password: PASSWORD, invite_key: inviteKey, redirect_to: "https://evil.example/" });
const signIn = (password = PASSWORD) => ask("auth/v1/token?grant_type=password", { email: EMAIL, password });
const refresh = (token: string) => ask("auth/v1/token?grant_type=refresh_token", { refresh_token: token });
/**
 * Each condition is a list of column, operator and value, as in ["id", "eq", id]. The whole
 * question travels as JSON in one parameter, so it is percent-encoded.
 */
const query = (columns: string[], where: unknown[] = []) =>
  `q=${encodeURIComponent(JSON.stringify({ columns, where }))}`;

test("an invite key opens one account, and a taken address spends none", async () => {
  // Held from before the sign-up, because `inviteKey` gives another key once this one is spent.
  const invite = backend.accounts.inviteKey;
  expect((await signUp(EMAIL, "0".repeat(32))).body.message).toContain("invite key");
  const { body } = await signUp();
  expect(body.user.identities).toHaveLength(1);
  expect(tokenClaims(body.session.access_token)?.sub).toBe(body.user.id);
  expect(await ask("auth/v1/invite-key", { key: invite })).toEqual({ status: 200, body: "invalid" });
  const next = backend.accounts.inviteKey;
  // The same address in capitals counts as taken. The sign of that is a user without identities
  // and without a session, not an error status, and the key offered with it stays valid.
  expect((await signUp(EMAIL.toUpperCase())).body).toMatchObject({ user: { identities: [] }, session: null });
  expect(await ask("auth/v1/invite-key", { key: next })).toEqual({ status: 200, body: "valid" });
});

test("both tokens change with a refresh, the sign-in stays the same, and a spent token is good for ten seconds", async () => {
  const { session: first } = (await signUp()).body;
  const { body: second } = await refresh(first.refresh_token);
  expect(second.refresh_token).not.toBe(first.refresh_token);
  expect(second.access_token).not.toBe(first.access_token);
  expect(tokenClaims(second.access_token)?.session_id).toBe(tokenClaims(first.access_token)?.session_id);
  // Nine seconds after its first use the spent token is still taken, within the ten that it has.
  now += 9000;
  expect((await refresh(first.refresh_token)).status).toBe(200);
  // Now eleven seconds after the first use, but two after the second. The refusal shows that the
  // time runs from the first use and that a repeat does not prolong it.
  now += 2000;
  expect(await refresh(first.refresh_token)).toMatchObject({ status: 400, body: { code: "refresh_token_not_found" } });
  // A late try with the spent token does not end the sign-in: its successor still works.
  expect((await refresh(second.refresh_token)).status).toBe(200);
});

test("accounts and sign-ins outlive the server, in a file that only its owner reads", async () => {
  const { session } = (await signUp()).body;
  await backend.close();
  backend = await start();
  expect((await refresh(session.refresh_token)).status).toBe(200);
  // The mask drops the bits for the file's type and leaves the permissions: 0o600 is read and
  // write for the owner, nothing for others.
  expect(statSync(join(folder, "backend.sqlite")).mode & 0o777).toBe(0o600);
});

test("accounts that an earlier build kept in a file are taken over once", async () => {
  // The server from the set-up has to go first, since `backend` is overwritten below and the
  // clean-up would no longer reach it.
  await backend.close();
  const old = join(madeFolder(), "old");
  mkdirSync(old);
  // The salt goes into scrypt as the text it is, not as decoded bytes. The server has to derive
  // the same 32 bytes for the sign-in below to succeed.
  const password = { passwordSalt: "c2FsdA", passwordHash: scryptSync(PASSWORD, "c2FsdA", 32).toString("base64url") };
  const contacts = { methods: [{ kind: "vhf", value: "ANN", label: "" }], emergency: null };
  const account = {
    id: "a1",
    email: EMAIL,
    ...password,
    isConfirmed: true,
    profile: { display_name: "Ann" },
    contacts,
  };
  // The first sign-in holds the hash of an unused token, so the plain word "spare" can be
  // refreshed later. The second belongs to an account that is not in the list, which must not stop
  // the start.
  const signIns = [
    { id: "s1", account: "a1", tokens: [{ hash: secretHash("spare"), usedAt: null }] },
    { id: "s2", account: "gone", tokens: [] },
  ];
  const kept = {
    secret: "s",
    key: "the key",
    inviteKeys: ["i"],
    accounts: [{ ...account, pushOff: ["crew"] }],
    signIns,
  };
  writeFileSync(join(old, "accounts.json"), JSON.stringify(kept));
  // Swallows one warning; a second would still be printed.
  vi.spyOn(console, "warn").mockImplementationOnce(() => {});
  backend = await start({ folder: old });
  // The keys are the old ones, so what was handed out with them still holds, and accounts.json has
  // left the folder, so a later start finds nothing to take over again.
  expect([backend.accounts.key, backend.accounts.inviteKey, readdirSync(old)]).toEqual([
    "the key",
    "i",
    expect.not.arrayContaining(["accounts.json"]),
  ]);
  expect((await refresh("spare")).body.user.id).toBe("a1");
  const token = (await signIn()).body.access_token;
  expect((await ask(`rest/v1/profiles?${query(["display_name"])}`, undefined, token)).body).toEqual([
    { display_name: "Ann" },
  ]);
  // `pushOff` lists what is switched off: "crew" is in it and reads false, "messages" is not and
  // reads true.
  expect((await ask("rest/v1/rpc/push_prefs", {}, token)).body).toMatchObject({ crew: false, messages: true });
});

test("only a token of ours that lives and was not signed out is taken", async () => {
  const { session } = (await signUp()).body;
  const token: string = session.access_token;
  // The token's three parts are head, claims and seal. The claims are skipped here because another
  // set takes their place, under the seal of the real ones.
  const [head, , seal] = token.split(".");
  const other = Buffer.from(JSON.stringify({ ...tokenClaims(token), sub: "someone" })).toString("base64url");
  const asked = (given?: string) => ask("rest/v1/rpc/notices", {}, given);
  expect(await asked(token)).toEqual({ status: 200, body: [] });
  const refused = { status: 401, body: { code: "PGRST301" } };
  expect(await asked()).toMatchObject(refused);
  expect(await asked(`${head}.${other}.${seal}`)).toMatchObject(refused);
  // An hour ends the access token but not the refresh token, which still brings a new pair.
  now += 3_600_000;
  expect(await asked(token)).toMatchObject(refused);
  const { body: next } = await refresh(session.refresh_token);
  // By the clock this token would still live, so its refusal comes from the sign-out alone. The
  // refresh token of the same sign-in ends with it.
  await ask("auth/v1/sign-out", {}, next.access_token);
  expect(await asked(next.access_token)).toMatchObject(refused);
  expect((await refresh(next.refresh_token)).status).toBe(400);
});

test("a wrong password says what the page reads, and ten of them close the door for a while", async () => {
  await signUp();
  expect((await signIn()).status).toBe(200);
  // One after the other, so that the count is exact: all ten hear the usual words, and the next
  // try is turned away even though its password is right.
  for (let i = 0; i < 10; i++) expect((await signIn("wrong")).body.message).toBe("Invalid login credentials");
  expect(await signIn()).toMatchObject({ status: 429, body: { message: "Too many tries" } });
  // Five minutes and one millisecond, just past the wait.
  now += 300_001;
  expect((await signIn()).status).toBe(200);
});

test("a new account waits for its mail's link, which leads home alone and works once", async () => {
  await backend.close();
  backend = await start({ confirmsMail: true });
  // One key serves both sign-ups below. An unconfirmed account does not use it up, so somebody who
  // mistyped the address can try again with the same key.
  const invite = backend.accounts.inviteKey;
  expect((await signUp("mistyped@boats.example", invite)).body.session).toBeNull();
  // Emptied so that the first mail is the one to the right address, not the one to the mistyped
  // address.
  mails = [];
  expect((await signUp(EMAIL, invite)).body.session).toBeNull();
  expect((await signIn()).body.message).toBe("Email not confirmed");
  // Redirects are not followed, so that the status and the location themselves can be checked.
  const opened = () => fetch(mails[0]?.link ?? "", { redirect: "manual" });
  const first = await opened();
  expect([first.status, first.headers.get("location")]).toEqual([303, backend.origin]);
  expect((await signIn()).status).toBe(200);
  expect((await opened()).status).toBe(400);
  // The confirmation spends the key and removes the other account that was waiting on it.
  expect(backend.accounts.all.map(({ email }) => email)).toEqual([EMAIL]);
  expect(backend.accounts.isInvited(invite)).toBe(false);
});

test("mailed links sign in and set a new password, which ends the older sign-ins", async () => {
  const { session } = (await signUp()).body;
  const redirect_to = `${backend.origin}/`;
  await ask("auth/v1/mail", { kind: "sign-in", email: EMAIL, redirect_to });
  await ask("auth/v1/mail", { kind: "reset", email: EMAIL, redirect_to });
  await ask("auth/v1/mail", { kind: "reset", email: "nobody@boats.example", redirect_to });
  // Three were asked for and two were written: the unknown address gets none, in silence.
  expect(mails.map(({ words }) => words)).toEqual(["Sign in", "Choose a new password"]);
  // This token stands behind the `#`, a part of a link that browsers do not send to the server, so
  // it is cut out here and traded in by hand. The reset link carries its token in the query.
  const token = mails[0]?.link.split("#sign-in=")[1];
  expect((await ask("auth/v1/token?grant_type=link", { token })).status).toBe(200);
  const link = new URL(mails[1]?.link ?? "");
  const body = new URLSearchParams({ token: link.searchParams.get("token") ?? "", password: "battery staple" });
  expect((await fetch(link, { method: "POST", body, redirect: "manual" })).status).toBe(303);
  expect((await refresh(session.refresh_token)).status).toBe(400);
  expect((await signIn("battery staple")).status).toBe(200);
});

test("tables show and change what the account may, by their own columns alone", async () => {
  const { user, session } = (await signUp()).body;
  const other = (await signUp("ben@boats.example")).body.user.id;
  const token = session.access_token;
  const change = (id: string, changes: object) =>
    ask(`rest/v1/profiles?${query([], [["id", "eq", id]])}`, changes, token, "PATCH");
  expect((await change(user.id, { display_name: "Ann", bio: "" })).status).toBe(200);
  expect((await change(user.id, { display_name: "www.ann.example" })).body.hint).toBe("name_link");
  expect((await change(other, { display_name: "Eve" })).body.code).toBe("42501");
  // The column can be read, but it is not among those that the table lets one change.
  expect((await change(user.id, { contributor_since: "2020-01-01" })).status).toBe(400);
  const named = `rest/v1/profiles?${query(["display_name"], [["id", "in", [user.id, other]]])}`;
  // The other account's profile is seen too, with the empty name that a new one has.
  expect((await ask(named, undefined, token)).body).toEqual([{ display_name: "Ann" }, { display_name: "" }]);
  // Asked without a condition, and still just the own row comes back.
  expect((await ask(`rest/v1/accounts?${query(["id", "admin"])}`, undefined, token)).body).toEqual([
    { id: user.id, admin: false },
  ]);
  expect((await ask(`rest/v1/accounts?${query(["passwordHash"])}`, undefined, token)).body.code).toBe("42703");
});

test("contacts are kept as they are read, and a deleted account is gone", async () => {
  const { session } = (await signUp()).body;
  const token = session.access_token;
  // Comes back with 0044 turned into +44, the spaces gone and an empty label added.
  const phone = { kind: "phone", value: "0044 20 7946 0958" };
  await ask("rest/v1/rpc/set_my_contacts", { p_methods: [phone], p_emergency: null }, token);
  const contacts = await ask(`rest/v1/account_contacts?${query(["methods"])}`, undefined, token);
  expect(contacts.body[0].methods).toEqual([{ kind: "phone", value: "+442079460958", label: "" }]);
  await ask("rest/v1/rpc/delete_my_account", {}, token);
  expect((await signIn()).status).toBe(400);
});

test("what is not built does not exist", async () => {
  const token = (await signUp()).body.session.access_token;
  // The last two are names that plain JavaScript objects inherit, so a careless lookup by name
  // would find something for them.
  for (const name of ["no_such_call", "constructor", "__proto__"]) {
    expect(await ask(`rest/v1/rpc/${name}`, {}, token)).toMatchObject({ status: 404, body: { code: "42883" } });
  }
  expect((await ask("rest/v1/server_secrets", {}, token)).status).toBe(404);
  expect((await ask("services/ais", undefined, token)).status).toBe(404);
  expect((await ask("services/logs", undefined, token, "DELETE")).status).toBe(200);
  expect((await ask("services/logs", undefined, "", "DELETE")).status).toBe(401);
});

test("an account hears its own topics alone, until its token ends", async () => {
  await backend.close();
  // This one needs the real clock: the token has to run out after two seconds while the socket
  // waits.
  backend = await start({ now: Date.now, tokenLifeS: 2 });
  const { user, session } = (await signUp()).body;
  const url = `${backend.origin.replace("http", "ws")}/realtime/v1/websocket?vsn=2.0.0&apikey=${backend.accounts.key}`;
  const socket = new WebSocket(url);
  const heard: unknown[][] = [];
  let more = () => {};
  socket.on("message", (data) => {
    heard.push(JSON.parse(data.toString()));
    more();
  });
  // Takes the oldest frame, or waits for one. Frames that arrive while nobody waits stay in
  // `heard`, and `more` wakes the one who does.
  const next = async () => {
    while (heard.length === 0) await new Promise<void>((resolve) => (more = resolve));
    return heard.shift();
  };
  await new Promise((resolve) => socket.on("open", resolve));
  // A frame is a list of join reference, reference, topic, event and payload, so index 4 is the
  // payload.
  const send = (frame: unknown[]) => socket.send(JSON.stringify(frame));
  const inbox = `realtime:inbox-${user.id}`;
  const payload = { config: { private: true }, access_token: session.access_token };

  send([null, "1", "phoenix", "heartbeat", {}]);
  expect(await next()).toEqual([null, "1", "phoenix", "phx_reply", { status: "ok", response: {} }]);
  send(["2", "2", "realtime:inbox-someone", "phx_join", payload]);
  expect((await next())?.[4]).toMatchObject({ status: "error" });
  send(["3", "3", inbox, "phx_join", payload]);
  expect(await next()).toEqual(["3", "3", inbox, "phx_reply", { status: "ok", response: {} }]);
  backend.realtime.tell(`inbox-${user.id}`, "chat", { n: 1 });
  backend.realtime.tell("inbox-someone", "chat", { n: 2 });
  expect(await next()).toEqual([null, null, inbox, "broadcast", { event: "chat", payload: { n: 1 } }]);
  // The very next frame is the close at the token's end, which also proves that the message to the
  // other inbox did not arrive in between.
  expect(await next()).toEqual(["3", null, inbox, "phx_close", {}]);
  socket.close();
});
