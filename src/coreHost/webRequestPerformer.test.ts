/*
 * Drives `WebRequestPerformer` and `readBody` with a fake network, sockets, clock and crew line.
 * Requests go in through `perform`, and what the performer feeds back gathers in one list that
 * `taken` empties, so the order of calls in a test matters. A test plays the server by calling the
 * `events` of a made socket. HTTP answers come only after promises settle; the other answers come
 * at once.
 */
import { expect, test } from "vitest";
import { MadeClock } from "../../test/made/madeClock.ts";
import { utf8 } from "../bytes.ts";
import type { CoreInput } from "../watch/input.ts";
import type { CoreRequest } from "../watch/request.ts";
import {
  type CrewLine,
  type HttpAnswer,
  type HttpExchange,
  readBody,
  type SocketEvents,
  WebRequestPerformer,
} from "./webRequestPerformer.ts";

class MadeSocket {
  readonly sent: unknown[] = [];
  isClosed = false;
  readonly url: string;
  readonly events: SocketEvents;

  constructor(url: string, events: SocketEvents) {
    this.url = url;
    this.events = events;
  }

  send(data: unknown): void {
    if (this.isClosed) throw new Error("not open");
    this.sent.push(data);
  }

  /** A real one closes later, when nobody may listen any more. */
  close(): void {
    this.isClosed = true;
    // Reports back inside the performer's own `close()` call. This goes unheard because `forget`
    // removes the id from its map first; in the other order the closed handler would still take
    // the socket for the id's own.
    this.events.closed();
  }
}

function made(answer?: (exchange: HttpExchange) => HttpAnswer, crewLine?: CrewLine) {
  const clock = new MadeClock();
  const sockets: MadeSocket[] = [];
  const warnings: string[] = [];
  const answers: CoreInput[] = [];
  const exchanges: HttpExchange[] = [];
  const performer = new WebRequestPerformer({
    http: async (exchange) => {
      exchanges.push(exchange);
      if (answer === undefined) throw new Error("no network");
      return answer(exchange);
    },
    openSocket: (url, events) => {
      if (url === "bad") throw new SyntaxError("bad");
      const socket = new MadeSocket(url, events);
      sockets.push(socket);
      return socket;
    },
    ...(crewLine && { crewLine }),
    timers: clock,
    warn: (text) => warnings.push(text),
  });
  const perform = (...requests: CoreRequest[]) => performer.perform(requests, (input) => answers.push(input));
  const socket = (op: "open" | "send" | "close", more = {}) => perform({ kind: "socket", op, id: "s", ...more });
  const taken = () => answers.splice(0);
  return { clock, sockets, warnings, exchanges, perform, socket, taken };
}

const answering = (status: number, body: string) => () => ({ status, body: utf8(body), bytes: utf8(body).length });

test("an exchange answers once, whatever the server does", async () => {
  const request = { kind: "http", id: "1", url: "https://a.example/", headers: { a: "b", c: 1 as never } } as const;
  // Server's answer, change to the request, and the inputs expected in order. The bytes of `??>`
  // are 3F 3F 3E, or the six-bit values 15, 51, 60 and 62: `Pz8-`. The last is `-` only in the
  // URL-safe alphabet.
  const cases: [ReturnType<typeof answering> | undefined, Partial<CoreRequest>, object[]][] = [
    [answering(200, "\uFEFFgood"), {}, [{ ok: true, status: 200, body: "good" }]],
    [answering(200, "??>"), { binary: true }, [{ ok: true, status: 200, bin: "Pz8-" }]],
    [answering(404, "none"), {}, [{ ok: false, status: 404, body: "none" }]],
    [undefined, {}, [{ ok: false, error: "no network" }]],
    [answering(200, ""), { url: 1 }, [{ ok: false, error: "no url" }]],
    [
      () => ({ status: 200, body: new Uint8Array(), bytes: 70_000 }),
      {},
      [
        { kind: "host", event: "too-large", message: "http 1 70000 bytes" },
        { ok: false, status: 200, error: "response too large" },
      ],
    ],
  ];
  for (const [answer, more, expected] of cases) {
    const { perform, taken, exchanges, warnings } = made(answer);
    expect(perform({ ...request, ...more } as CoreRequest)).toEqual([]);
    // `perform` does not hand out the promise of the exchange, so the test gives it one turn of
    // the event loop to settle.
    await new Promise(setImmediate);
    expect(taken()).toEqual(
      expected.map((input) => ({ kind: "fetched", ...(!("kind" in input) && { id: "1" }), ...input })),
    );
    // The number under `c` must not get through. Without a url the client is not called at all,
    // and the fallback lets that case pass.
    expect(exchanges[0]?.headers ?? { a: "b" }).toEqual({ a: "b" });
    expect(warnings).toEqual(expected.length > 1 ? ["background process HTTP result too large: 1 70000 bytes"] : []);
  }
});

test("a body is counted to its end and kept only while it is short enough", async () => {
  const reader = (chunks: string[]) => ({
    read: async () => {
      const chunk = chunks.shift();
      return chunk === undefined ? { done: true } : { done: false, value: utf8(chunk) };
    },
  });
  // An empty chunk is not the end, and a body of exactly the limit is kept.
  expect(await readBody(reader(["ab", "", "cd"]), 4)).toEqual({ bytes: 4, body: utf8("abcd") });
  // The count goes 2, 5, 6: at 5 the kept `ab` is dropped, and as the count never falls, `f` is
  // not kept either.
  expect(await readBody(reader(["ab", "cde", "f"]), 4)).toEqual({ bytes: 6, body: new Uint8Array() });
  expect(await readBody(undefined, 4)).toEqual({ bytes: 0, body: new Uint8Array() });
});

test("a socket's whole life", () => {
  const { sockets, socket, taken } = made();
  const event = (name: string, more = {}) => ({ kind: "socket", id: "s", event: name, ...more });
  socket("open", { url: "wss://a.example" });
  sockets[0]?.events.open();
  sockets[0]?.events.message("é");
  sockets[0]?.events.message(utf8("??>"));
  socket("send", { data: "text" });
  socket("send", { bin: "Pz8-" });
  // Bytes that cannot be decoded fail inside `send`, which swallows the error, so neither the
  // socket nor the core hears of them.
  socket("send", { bin: "?" });
  expect(sockets[0]?.sent).toEqual(["text", utf8("??>")]);
  expect(taken()).toEqual([event("open"), event("message", { data: "é" }), event("message", { bin: "Pz8-" })]);

  // The id is still in use: its old socket is closed without a closed event, and the late message
  // is dropped because the id now holds another socket.
  socket("open", { url: "wss://b.example" });
  expect(sockets[0]?.isClosed).toBe(true);
  sockets[0]?.events.message("late");
  expect(taken()).toEqual([]);
  sockets[1]?.events.closed();
  sockets[1]?.events.closed();
  expect(taken()).toEqual([event("closed")]);

  socket("open", { url: "wss://c.example" });
  // A close that the core asked for is not reported back, and sending to an id without a socket
  // does nothing.
  socket("close");
  socket("send", { data: "nobody" });
  expect([sockets[2]?.isClosed, taken()]).toEqual([true, []]);
  // An opener that throws and a request without a url both end in a closed event with no error
  // text.
  socket("open", { url: "bad" });
  socket("open");
  expect(taken()).toEqual([event("closed"), event("closed")]);
});

test("a socket that does not open in time, and one that says too much, are closed", () => {
  const { clock, sockets, socket, taken, warnings } = made();
  socket("open", { url: "wss://a.example", timeoutMs: 500, maxBytes: 4 });
  clock.pass(499);
  expect(taken()).toEqual([]);
  clock.pass(1000);
  expect(taken()).toEqual([{ kind: "socket", id: "s", event: "closed", error: "socket open timeout" }]);

  socket("open", { url: "wss://a.example", timeoutMs: 500, maxBytes: 4 });
  // Opening stops the timer; otherwise passing 500 ms would close this socket too.
  sockets[1]?.events.open();
  clock.pass(1000);
  // Size counts in UTF-8 bytes: `éé` is 4 and just fits, `ééa` is 5 though only 3 characters long.
  sockets[1]?.events.message("éé");
  sockets[1]?.events.message("ééa");
  expect(taken().slice(1)).toEqual([
    { kind: "socket", id: "s", event: "message", data: "éé" },
    { kind: "host", event: "too-large", message: "socket s 5 bytes" },
    { kind: "socket", id: "s", event: "closed", error: "message too large" },
  ]);
  expect(warnings).toEqual(["background process socket result too large: s 5 bytes"]);
  expect(sockets[1]?.isClosed).toBe(true);
});

test("the crew's line gets what is its own, and what nobody here performs is left", () => {
  const calls: unknown[] = [];
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      calls.push([name, ...args]);
  const line = { start: note("start"), stop: note("stop"), send: note("send"), keep: note("keep") };
  const requests: CoreRequest[] = [
    { kind: "lan", op: "start" },
    { kind: "lan-send", line: "abc", to: ["10.0.0.2", 7] },
    { kind: "lan-send", line: "abc" },
    { kind: "speak", text: "hello" },
    { kind: "lan-keep", from: "10.0.0.2" },
    { kind: "lan", op: "stop" },
    { kind: "internet" },
    { kind: "barometer" },
  ];
  const host = made(undefined, line);
  expect(host.perform(...requests)).toEqual([{ kind: "speak", text: "hello" }]);
  // The 7 is filtered out of the addresses, while a missing list stays undefined instead of
  // becoming an empty one.
  expect(calls).toEqual([
    ["start"],
    ["send", "abc", ["10.0.0.2"]],
    ["send", "abc", undefined],
    ["keep", "10.0.0.2"],
    ["stop"],
  ]);
  expect(host.taken()).toEqual([{ kind: "barometer", none: true }]);
  // Without a crew line only `start` is answered; stop, send and keep are taken in silence.
  const browser = made();
  browser.perform(...requests);
  expect(browser.taken()).toEqual([
    { kind: "lan", event: "state", running: false, error: "no LAN line in a browser" },
    { kind: "barometer", none: true },
  ]);
});
