/*
 * Plays the host to an AccountSocket: each tick hands back the requests made since the last look,
 * and server messages are fed in as socket inputs. Phoenix's own Serializer decodes what is sent
 * and encodes what is heard, so the frame layout is held to that library and not to the code under
 * test. The clocks of the made step move when a test passes time. Step, socket and spy are set up
 * anew before each test.
 */
import { Serializer } from "phoenix";
import { beforeEach, expect, it, vi } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { b64url, utf8 } from "../../../bytes.ts";
import { AccountSocket, type TopicSaid } from "./accountSocket.ts";
import type { Session } from "./session.ts";

const backend = { url: "https://backend.example/", anonKey: "a key" };
const HOUR = 3_600_000;
/**
 * The count changes the token's text but not its account, which makes a refreshed token. It reads
 * c when called, so it works from beforeEach on.
 */
const session = (count = 0, sub = "ann"): Session => ({
  ...{ accessToken: `.${b64url(utf8(JSON.stringify({ sub, count })))}.`, refreshToken: "", expiresAt: c.t + HOUR },
});

let c: MadeStep;
let socket: AccountSocket;
const said = vi.fn<TopicSaid>();
/** What went to the host since; messages as the backend's own library reads them. */
const asked = () =>
  c.requests.splice(0).map(({ op, id, data, url }) => {
    let sent: unknown = url ?? id;
    if (op === "send")
      Serializer.decode(`${data}`, ({ topic, event, ref, join_ref }) => (sent = [topic, event, join_ref, ref]));
    return [op, sent];
  });
const hear = (topic: string, event: string, payload: object, ref: string | null = null) =>
  Serializer.encode({ join_ref: ref, ref, topic, event, payload }, (data) =>
    socket.socket(c, { kind: "socket", event: "message", id: "relay-1", data }),
  );
const tick = (given: Session | null = session()) => {
  socket.tick(c, given && { session: given, backend });
  return asked();
};
const openSocket = () => {
  tick();
  socket.socket(c, { kind: "socket", event: "open", id: "relay-1" });
};

beforeEach(() => {
  c = new MadeStep();
  said.mockClear();
  socket = new AccountSocket((m) => m + 25_000, said);
});

it("joins the inbox and the calls, and tells what they say", () => {
  expect(tick()).toEqual([["open", "wss://backend.example/realtime/v1/websocket?apikey=a%20key&vsn=2.0.0"]]);
  expect([tick(), socket.due()]).toEqual([[], 20_000]);
  socket.socket(c, { kind: "socket", event: "open", id: "relay-1" });
  expect(tick()).toEqual([
    ["send", ["realtime:inbox-ann", "phx_join", "1", "1"]],
    ["send", ["realtime:calls-ann", "phx_join", "2", "2"]],
  ]);
  // Passed over, as the topic is still joining: no "early" turns up among the calls below.
  hear("realtime:inbox-ann", "broadcast", { event: "early", payload: {} });
  hear("realtime:inbox-ann", "phx_reply", { status: "ok", response: {} }, "1");
  hear("realtime:calls-ann", "phx_reply", { status: "error", response: { reason: "no" } }, "2");
  hear("realtime:inbox-ann", "broadcast", { event: "chat", payload: { n: "é" } });
  // Counted in UTF-8, where the é takes two bytes, so the string's own length would be one short.
  const bytes = utf8('[null,null,"realtime:inbox-ann","broadcast",{"event":"chat","payload":{"n":"é"}}]').length;
  expect(said.mock.calls.map(([, ...call]) => call)).toEqual([
    ["inbox", null, null, 0],
    ["inbox", "chat", { n: "é" }, bytes],
  ]);
  // The refused topic waits one second, which comes before the heartbeat at 25,000.
  expect([socket.joined("inbox"), socket.joined("calls"), socket.due()]).toEqual([true, false, 1000]);
  c.pass(1000);
  expect(tick()).toEqual([["send", ["realtime:calls-ann", "phx_join", "3", "3"]]]);
});

it("tells its topics each new token, and leaves them with the account", () => {
  openSocket();
  tick();
  hear("realtime:inbox-ann", "phx_reply", { status: "ok" }, "1");
  expect([tick(), tick(session(1)), tick(session(1))]).toEqual([
    [],
    [["send", ["realtime:inbox-ann", "access_token", "1", "3"]]],
    [],
  ]);
  // References 4 and 5 go to leaving both of ann's topics, though her calls were still joining, so
  // ben's first join bears 6.
  const [left, , joined] = tick(session(0, "ben"));
  expect([left, joined]).toEqual([
    ["send", ["realtime:inbox-ann", "phx_leave", "1", "4"]],
    ["send", ["realtime:inbox-ben", "phx_join", "6", "6"]],
  ]);
  expect(tick(null).at(-1)).toEqual(["close", "relay-1"]);
  expect([socket.open, socket.due(), tick(null)]).toEqual([false, null, []]);
});

it("opens anew when nothing is heard, later each time until the network is back", () => {
  openSocket();
  tick();
  c.pass(25_000);
  expect(tick()).toEqual([["send", ["phoenix", "heartbeat", null, "3"]]]);
  hear("phoenix", "phx_reply", { status: "ok" }, "3");
  c.pass(25_000);
  tick();
  c.pass(25_000);
  expect([tick(), socket.due()]).toEqual([[["close", "relay-1"]], c.m + 1000]);
  c.pass(1000);
  expect(tick()).toMatchObject([["open", expect.any(String)]]);
  socket.socket(c, { kind: "socket", event: "closed", id: "relay-2", error: "no route" });
  // The second failure in a row doubles the wait, since relay-2 closed without having opened; an
  // open would have reset the count.
  expect(socket.due()).toBe(c.m + 2000);
  socket.retry();
  expect(tick()).toHaveLength(1);
});

it("opens nothing with a session that has ended, and passes over what is no message", () => {
  expect([tick({ ...session(), expiresAt: c.t }), socket.due()]).toEqual([[], null]);
  openSocket();
  // The fourth has five parts but a number for its topic. All still count as handled, because the
  // id is the socket's.
  for (const data of ["", "{}", "[1,2,3]", '[null,null,7,"x",{}]', undefined]) {
    expect(socket.socket(c, { kind: "socket", event: "message", id: "relay-1", data })).toBe(true);
  }
  expect(socket.socket(c, { kind: "socket", event: "open", id: "crew-relay-1" })).toBe(false);
});
