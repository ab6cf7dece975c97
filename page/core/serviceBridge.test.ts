/*
 * Checks the page's bridge to the service over real message channels, with a made service at the
 * far end. A test hands one end of a channel to `takePort`; the other end records what arrives and
 * may answer it. Messages cross in later tasks, so the tests wait on a promise that an arriving
 * message or a close settles before they judge the outcome. Each test closes the far end of its
 * last port, so that none is left listening.
 */
import { expect, test, vi } from "vitest";
import type { PageToService, ServiceToPage } from "../../src/coreHost/hostMessages.ts";
import { QUIET_OUTPUT } from "../../test/made/quietCore.ts";
import { coreOfService } from "./openCore.ts";
import { ServiceBridge, ServiceError } from "./serviceBridge.ts";
import { standingWords } from "./standingWords.ts";

/** The service's end of a port, which answers a call with what it was given. */
function madePort(answer: (message: PageToService) => ServiceToPage | undefined = () => undefined) {
  const { port1, port2 } = new MessageChannel();
  const heard: PageToService[] = [];
  // Made at once, not when a test asks for it, so that a close that comes early is not missed.
  const closed = new Promise((resolve) => port2.addEventListener("close", resolve));
  port2.onmessage = ({ data }: MessageEvent<PageToService>) => {
    heard.push(data);
    const message = answer(data);
    if (message !== undefined) port2.postMessage(message);
  };
  return { port: port1, service: port2, heard, closed };
}

/**
 * Only calls are answered, under their own id, by which the bridge finds the promise to settle.
 * Other messages get no answer.
 */
const echo = (message: PageToService): ServiceToPage | undefined =>
  message.k === "rpc" ? { k: "rpc", id: message.id, ok: true, value: message.args } : undefined;

test("what was said before there was a port is said when it comes, and answers find their calls", async () => {
  const bridge = new ServiceBridge();
  // Both calls and the ping are queued, since `post` has no port yet. `takePort` sends them in the
  // order they were made, which the list of kinds below confirms.
  const calls = [bridge.call("a", 1), bridge.call("b")];
  bridge.toCore({ type: "ping", id: 3 });
  const { port, heard, service } = madePort(echo);
  bridge.takePort(port);
  // The second call named no arguments, so `call` sent null and the echo brought null back.
  expect(await Promise.all(calls)).toEqual([1, null]);
  expect(heard.map(({ k }) => k)).toEqual(["rpc", "rpc", "core"]);
  service.close();
});

test("a new port fails what the old service owed", async () => {
  const bridge = new ServiceBridge();
  const old = madePort();
  bridge.takePort(old.port);
  // The old service never answers, so this promise stays open until the next port is taken.
  const owed = bridge.call("a");
  const next = madePort(echo);
  bridge.takePort(next.port);
  await expect(owed).rejects.toThrow("the service restarted");
  // Settles only because `takePort` closes the earlier port, which reaches the far end as a close
  // event.
  await old.closed;
  expect(await bridge.call("a", 2)).toBe(2);
  next.service.close();
});

test("failures carry their code, and events reach those who asked for them by name", async () => {
  const bridge = new ServiceBridge();
  const error = { k: "rpc", ok: false, error: "no", code: "UNAVAILABLE" } as const;
  const { port, service } = madePort((message) => (message.k === "rpc" ? { ...error, id: message.id } : undefined));
  bridge.takePort(port);
  await expect(bridge.call("a")).rejects.toEqual(new ServiceError("no", "UNAVAILABLE"));
  const faults: unknown[] = [];
  // The function given to the promise runs at once, so both listeners are in place before anything
  // is posted. A "sound-fault" is not kept for later listeners.
  const heard = new Promise((resolve) => {
    bridge.onEvent("sound-fault", (data) => faults.push(data));
    bridge.onEvent("network", resolve);
  });
  service.postMessage({ k: "event", name: "sound-fault", data: { on: true } });
  // A port delivers in order: once "network" is heard, the fault before it has been handled too.
  service.postMessage({ k: "event", name: "network", data: {} });
  await heard;
  expect(faults).toEqual([{ on: true }]);
  service.close();
});

test("a tapped notification waits until the page can show its thread", async () => {
  const bridge = new ServiceBridge();
  const { port, service } = madePort();
  const arrived = new Promise((resolve) => bridge.onEvent("network", resolve));
  bridge.takePort(port);
  // Nobody hears "message-open" yet, so the bridge keeps its data. "network" follows only to show
  // when it has arrived.
  service.postMessage({ k: "event", name: "message-open", data: { thread: "t" } });
  service.postMessage({ k: "event", name: "network", data: {} });
  await arrived;
  const opened: unknown[] = [];
  // The first listener is handed the kept data during `onEvent`, which also deletes it. The later
  // one finds nothing, so one entry is expected, not two.
  for (const _ of ["first", "later"]) bridge.onEvent("message-open", (data) => opened.push(data));
  expect(opened).toEqual([{ thread: "t" }]);
  service.close();
});

test("a page that waits for its first port, or is cut off, says so until the service speaks", async () => {
  // Only the interval and the clock are made; ports and promises still run for real and can be
  // awaited.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "performance"] });
  const bridge = new ServiceBridge();
  const { core } = coreOfService(bridge);
  const lines: (string | null | undefined)[] = [];
  core.onStanding((standing) => lines.push(standingWords(standing)));
  core.onWatchState(({ presentation }) => lines.push(presentation?.liveness?.statusLine));
  vi.advanceTimersByTime(10_000);
  const { port, service } = madePort();
  bridge.takePort(port);
  const cutOff = new Promise<void>((resolve) => bridge.onEvent("cut-off", () => resolve()));
  const heard = () => new Promise<void>((resolve) => bridge.onCore(() => resolve()));
  const speaks = (to: MessagePort) => {
    // Posting before listening loses nothing, because delivery waits for a later task and `heard`
    // adds its listener in this one.
    to.postMessage({ k: "core", msg: { type: "out", out: QUIET_OUTPUT } });
    return heard();
  };
  await speaks(service);
  service.close();
  // The bridge must have noticed the close before time moves on, or the second silence would not
  // be counted from it.
  await cutOff;
  vi.advanceTimersByTime(10_000);
  const next = madePort();
  bridge.takePort(next.port);
  await speaks(next.service);
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  const line = (s: number) => `The background process is running behind -- ${s} s`;
  // Ten seconds before the first word give 5 and 10, and ten after the cut-off give 5 and 10
  // again. The last ten, after the next service has spoken, add nothing. Empty lines are filtered
  // out.
  expect(lines.filter(Boolean)).toEqual([line(5), line(10), line(5), line(10)]);
  // The next service too is told that this page keeps its log.
  await vi.waitFor(() => expect(next.heard).toContainEqual({ k: "core", msg: { type: "init" } }));
  next.service.close();
});
