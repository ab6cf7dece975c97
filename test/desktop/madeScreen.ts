// A display that no one sees, for windows that a test opens.
import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";

export interface MadeScreen {
  close(): Promise<void>;
}

/** From then on windows of this process open on it. */
export async function madeScreen(): Promise<MadeScreen> {
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1400x900x24", "-nolisten", "tcp", "-noreset"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  const [number] = await once(server.stdio[3] as Readable, "data");
  process.env.DISPLAY = `:${String(number).trim()}`;
  delete process.env.WAYLAND_DISPLAY;
  return {
    close: async () => {
      const ended = once(server, "exit");
      server.kill();
      await ended;
    },
  };
}
