/*
 * Drives CrewLineOfCore through one scripted life, with a fake network service whose calls are
 * recorded. What the core would hear gathers in `inputs`, which is emptied at each check, and
 * `failure` chooses how the next start ends. The steps share one line, so each depends on those
 * before it.
 */
import { expect, test } from "vitest";
import type { CoreInput } from "../src/watch/input.ts";
import { type CrewLanEvents, CrewLineOfCore } from "./crewLineOfCore.ts";

test("the line is made once and tells its state; a start that a stop overtook is taken back", async () => {
  const inputs: CoreInput[] = [];
  const listens: string[] = [];
  const made: CrewLanEvents[] = [];
  const calls: unknown[] = [];
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void calls.push([name, ...args]);
  let failure: string | undefined;
  const line = new CrewLineOfCore({
    make: (events) => {
      made.push(events);
      const start = async () => failure;
      return { start, stop: note("stop"), networkChanged: note("net"), send: note("send"), keep: note("keep") };
    },
    beforeListen: (why) => listens.push(why),
    input: (input) => inputs.push(input),
  });
  const running = { kind: "lan", event: "state", running: true };
  const stopped = { ...running, running: false };
  // No service exists before the first start, so these two calls go nowhere and leave no entry in
  // `calls`.
  line.networkChanged();
  line.send("early", undefined);
  await line.start();
  made[0]?.peers(1, ["10.0.0.2"]);
  made[0]?.line("abc", "10.0.0.2");
  expect(inputs.splice(0)).toEqual([
    running,
    { kind: "lan", event: "peers", count: 1, addresses: ["10.0.0.2"] },
    { kind: "lan", event: "line", line: "abc", from: "10.0.0.2" },
  ]);
  failure = "Could not open a local socket: x";
  await line.start();
  expect(inputs.splice(0)).toEqual([{ ...stopped, error: failure }]);
  failure = undefined;
  // The start runs up to its await before stop is called. The stop reports the state, and the
  // resumed start adds nothing to it.
  const starting = line.start();
  line.stop();
  await starting;
  expect(inputs.splice(0)).toEqual([stopped]);
  line.send("abc", ["10.0.0.2"]);
  // One stop comes from line.stop, the other from the start that it overtook.
  expect(calls).toEqual([["stop"], ["stop"], ["send", "abc", ["10.0.0.2"]]]);
  expect([made.length, listens]).toEqual([1, ["the crew line", "the crew line", "the crew line"]]);
});
