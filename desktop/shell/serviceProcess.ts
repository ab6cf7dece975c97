// A service in a process of its own, with message ports between it and the main process.
import { fork } from "node:child_process";
import { EventEmitter } from "node:events";
import type { ServiceProcess, ShellPort } from "./desktopShell.ts";
import { PortStreams } from "./messagePorts.ts";

export function forkService(script: string, name: string): ServiceProcess {
  const child = fork(script, [name], {
    // Keeps infinite and not-a-number values, which the watch state holds.
    serialization: "advanced",
    stdio: ["ignore", "pipe", "pipe", "ipc"],
  });
  const events = new EventEmitter();
  const streams = new PortStreams(0, (packet) => child.connected && child.send(packet, () => {}));
  streams.main.on("message", (message) => events.emit("message", message));
  streams.main.start();
  child.on("message", (packet) => streams.take(packet));
  for (const out of [child.stdout, child.stderr]) {
    out?.setEncoding("utf8").on("data", (text: string) => events.emit("output", text));
  }
  const exited = (code: number | null) => {
    streams.ended();
    events.emit("exit", code);
  };
  child.on("exit", exited);
  // One that could not even start has no exit.
  child.on("error", () => child.pid === undefined && exited(null));
  return {
    post: (message, ports) => streams.main.post(message, ports),
    on: (event: "message" | "output" | "exit", handler: (value: never) => void) =>
      void events.on(event, handler as (value: unknown) => void),
    kill: (signal) => child.kill(signal),
  };
}

/** Within the forked process: the port to the main process. It closes when that is gone. */
export function servicePort(): ShellPort {
  const [, , name] = process.argv;
  if (name !== undefined) process.title = name;
  const streams = new PortStreams(1, (packet) => process.connected && process.send?.(packet, undefined, {}, () => {}));
  process.on("message", (packet) => streams.take(packet));
  process.on("disconnect", () => streams.ended());
  return streams.main;
}
