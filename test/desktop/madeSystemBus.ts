// A message bus as the system has one, on which it says that it shuts down or sleeps.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createClient } from "@homebridge/dbus-native";

const NAME = "org.freedesktop.login1";

export interface MadeSystemBus {
  readonly busAddress: string;
  /** `by`: anybody may say so, and only the system is believed. */
  say(signal: "PrepareForShutdown" | "PrepareForSleep", isNext: boolean, by?: "system" | "other"): void;
  close(): Promise<void>;
}

export async function madeSystemBus(folder: string): Promise<MadeSystemBus> {
  const busAddress = `unix:path=${folder}/system-bus`;
  const daemon = spawn("dbus-daemon", ["--session", "--nofork", "--print-address", `--address=${busAddress}`], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  await once(daemon.stdout, "data");
  const clients = { system: createClient({ busAddress }), other: createClient({ busAddress }) };
  await new Promise<void>((resolve) => clients.system.requestName(NAME, 0, resolve));
  return {
    busAddress,
    say: (signal, isNext, by = "system") =>
      clients[by].sendSignal("/org/freedesktop/login1", `${NAME}.Manager`, signal, "b", [isNext]),
    close: async () => {
      for (const bus of Object.values(clients)) bus.connection.stream.destroy();
      daemon.kill();
      await once(daemon, "exit");
    },
  };
}
