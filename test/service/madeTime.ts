// Runs the built service, whose path the environment holds, in a time that passes only as its parent says.
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { MadeClock } from "../made/madeClock.ts";
import type { LivedMinute, TimePasses } from "./livedService.ts";

setFlagsFromString("--expose-gc");
const collect = runInNewContext("gc") as () => void;
const clock = new MadeClock(Number(process.hrtime.bigint()) / 1e6, Date.now());
const born = clock.m;

/** As Node does: else a timer that sets itself again would hold time up for ever. */
const set = (run: () => void, delayMs: number) => clock.set(run, Math.max(1, delayMs));
const timer = (id: () => number) => {
  const made = { unref: () => made, ref: () => made, clear: () => clock.clear(id()) };
  return made;
};
const clear = (made?: { readonly clear?: () => void }) => made?.clear?.();
Date.now = clock.now;
process.hrtime.bigint = () => BigInt(Math.round(clock.m * 1e6));
Object.assign(globalThis, {
  setTimeout: (run: () => void, delayMs = 0) => {
    const id = set(run, delayMs);
    return timer(() => id);
  },
  setInterval: (run: () => void, periodMs: number) => {
    let id = 0;
    const again = () => {
      id = set(again, periodMs);
      run();
    };
    id = set(again, periodMs);
    return timer(() => id);
  },
  // An answer from the network would come hours late.
  fetch: () => Promise.reject(new Error("offline")),
  clearTimeout: clear,
  clearInterval: clear,
});

/** While the hours fly by, no page could read a state for each second. */
let isPageAway = false;
const send = process.send?.bind(process) as (packet: unknown, ...rest: unknown[]) => boolean;
process.send = (packet: { readonly stream: number }, ...rest: unknown[]) =>
  (isPageAway && packet.stream !== 0) || send(packet, ...rest);

await import(process.env.QM_SERVICE ?? "");
process.on("message", ({ message }: { readonly message: TimePasses }) => {
  if (message.type !== "time") return;
  clock.runTo(born + message.atMs);
  isPageAway = !message.isLast;
  if (!message.asks) return;
  if (message.asks === "memory") collect();
  const { heapUsed, external } = process.memoryUsage();
  const lived: LivedMinute = { type: "lived", atMs: message.atMs, bytes: heapUsed + external };
  // Whatever the service said before has left it by then.
  setImmediate(() => send({ stream: 0, message: lived }));
});
