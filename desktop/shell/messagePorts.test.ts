/*
 * Two PortStreams in one process feed each other's `take`, and two channel ends are sent across.
 * Deliveries between channel ends run in microtasks, so results are read only after `settled`.
 */
import { expect, test } from "vitest";
import type { ShellPort } from "./desktopShell.ts";
import { messageChannel, PortStreams } from "./messagePorts.ts";

const settled = () => new Promise((resolve) => setImmediate(resolve));

function heardBy(port: ShellPort): unknown[] {
  const heard: unknown[] = [];
  port.on("message", (message) => heard.push(message));
  port.on("close", () => heard.push("closed"));
  return heard;
}

test("a port sent over a channel speaks with the end that stayed, until one of them closes", async () => {
  // The clone throws on a port left in a packet, since its functions can't be cloned, but keeps an
  // infinite number.
  const near: PortStreams = new PortStreams(0, (packet) => far.take(structuredClone(packet)));
  const far: PortStreams = new PortStreams(1, (packet) => near.take(structuredClone(packet)));
  const arrived: ShellPort[] = [];
  far.main.on("message", (_message, ports) => arrived.push(...ports));
  near.main.start();
  far.main.start();
  const channels = [messageChannel(), messageChannel()];
  const heard = channels.map(([stays]) => heardBy(stays));
  for (const [stays, goes] of channels) {
    stays.start();
    stays.post("early");
    near.main.post({ type: "page" }, [goes]);
  }
  await settled();
  const heardFar = arrived.map(heardBy);
  // "early" has crossed by now, but is held until the arrived ports start.
  expect(heardFar).toEqual([[], []]);
  for (const port of arrived) port.start();
  arrived[0]?.post(Number.POSITIVE_INFINITY);
  arrived[1]?.close();
  await settled();
  expect(heardFar).toEqual([["early"], ["early", "closed"]]);
  expect(heard).toEqual([[Number.POSITIVE_INFINITY], ["closed"]]);
  // Ending stream 2 closes the end that was sent, which then ends the one that stayed.
  near.ended();
  await settled();
  expect(heard[0]?.at(-1)).toBe("closed");
});
