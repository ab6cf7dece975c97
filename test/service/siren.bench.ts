// From a sentence on the wire to the siren: through the socket, the service's core and store, and the main process's
// player, up to the start of the audio program.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { createServer, type Socket } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, bench, describe } from "vitest";
import { AlarmPlayer } from "../../desktop/alarmPlayer.ts";
import type { TimedSound } from "../../src/coreHost/hostMessages.ts";
import { HERE, listen } from "../../standin/localServer.ts";
import { builtScript } from "../made/builtScript.ts";
import { gpsSentences, MadeBoat } from "../made/madeBoat.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { RunningService, until } from "./runningService.ts";

const ANCHOR = { lat: 50.1512, lon: -5.0584 };
const boat = new MadeBoat(ANCHOR, 10);
const folder = madeFolder();
const service = new RunningService(await builtScript("service"), madeFolder());
const plotter = createServer();
const port = await listen(plotter);
/**
 * Listens before the service is told to connect; otherwise the connection could come before
 * anybody waits for it.
 */
const connected = once(plotter, "connection") as Promise<[Socket]>;
await service.call("nmea.configure", { enabled: true, mode: "tcp", host: HERE, port });
const [wire] = await connected;

/**
 * Each sentence carries the present time and the place the boat has reached by then, so repeated
 * calls report her further along.
 */
const say = () => wire.write(`${gpsSentences.rmc(boat.at(Date.now()), Date.now())}\r\n`);

/** What the main process was last told to sound. */
function siren(): TimedSound | undefined {
  // Only the newest status counts. If that one has no siren, the answer is undefined even when an
  // earlier one had.
  const last = service.toMain.findLast((message) => message.type === "status");
  return last?.type === "status" && last.sound?.tone === "siren" ? last.sound : undefined;
}

// She leaves her circle in her own time: the judge wants more than one position.
say();
await until(() => service.state?.instruments !== undefined, "her position");
service.command("anchor.drop", { ...ANCHOR, radius: 30, source: { kind: "boat" } });
await until(() => service.state?.armed?.anchor === true, "the watch");
boat.sail(Date.now(), 5, 90);
// One sentence a second, for seconds 0 to 60, so it gives up after 61 sentences without a siren.
for (let seconds = 0; siren() === undefined; seconds += 1) {
  if (seconds > 60) throw new Error("no siren");
  say();
  await sleep(1000);
}

/**
 * A program that ends at once and plays nothing, so the figures hold the cost of starting a
 * process and no sound.
 */
const startProgram = () => spawn("true", { stdio: "ignore" });
/**
 * Hands out the process it starts, so that the benchmark can wait for it. The command given to the
 * player is never run, as its spawn is replaced too.
 */
const player = (started: (program: ChildProcess) => void) =>
  new AlarmPlayer({
    dir: folder,
    command: () => ["true"],
    say: () => undefined,
    fault: () => {},
    fallback: () => {},
    beep: () => {},
    open: async () => null,
    spawn: () => {
      const program = startProgram();
      started(program);
      return program;
    },
  });

afterAll(async () => {
  await service.quit();
  wire.destroy();
  plotter.close();
});

/**
 * With both times at 0 the number of iterations alone decides how long it runs.
 */
const runs = (iterations: number) => ({ iterations, warmupIterations: 10, time: 0, warmupTime: 0 });

describe("the audio program started", () => {
  bench(
    "by a sentence on the wire",
    async () => {
      // Read before the list is emptied. The boat keeps sailing away, so the answer to the new
      // sentence is known by a greater distance; a late status with the old one is passed over.
      const before = siren()?.outM ?? 0;
      service.toMain.length = 0;
      say();
      let sound = siren();
      while (sound === undefined || sound.outM <= before) {
        // Lets waiting messages in without a timer's delay. The helper `until` looks only every 5
        // ms, which would blur the measurement.
        await new Promise(setImmediate);
        sound = siren();
      }
      let program: ChildProcess | undefined;
      const sounding = player((started) => {
        program = started;
      });
      sounding.present(sound);
      // The player has to start its program within the call of present; nothing is awaited in
      // between.
      if (program === undefined) throw new Error("nothing was started");
      await once(program, "spawn");
      sounding.stop();
    },
    runs(1000),
  );
  // The bare cost of starting the process, to be set against the figure above.
  bench(
    "by itself",
    async () => {
      await once(startProgram(), "spawn");
    },
    runs(100),
  );
});
