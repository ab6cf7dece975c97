// A service whose main process is gone while a watch is set: it starts the application again, and is heard until
// somebody watches.
import { spawn } from "node:child_process";
import { join } from "node:path";
import type { LeftWatch, StartedApplication } from "../../src/coreHost/hostMessages.ts";
import { LOST_CHIME_EVERY_MS } from "../../src/coreHost/lostWatch.ts";
import { DEADMAN } from "../../src/watch/present/deadman.ts";
import { AlarmPlayer } from "../alarmPlayer.ts";
import { TAKES_OVER } from "../predecessor.ts";
import { reachesInstance } from "../shell/system/instanceLock.ts";
import { openSound } from "../soundOutput.ts";
import { systemPlayer } from "../systemSound.ts";

/** How long the new service has until it watches. */
const START_MS = 10_000;

/** This service has closed its store by now, and judges nothing any more. `relieved`: another one watches. */
export function startAgain(
  { command: [program, ...args], dataDir }: StartedApplication,
  left: LeftWatch,
  relieved: () => void,
): void {
  const player = new AlarmPlayer({
    dir: join(dataDir, "alarm-tones"),
    command: systemPlayer,
    say: () => undefined,
    fault: () => {},
    fallback: () => {},
    beep: () => {},
    open: openSound,
  });
  const application = spawn(program, args, {
    env: { ...process.env, [TAKES_OVER]: "1" },
    serialization: "advanced",
    stdio: ["ignore", "ignore", "ignore", "ipc"],
    detached: true,
  });
  let isRunning = true;
  const ended = () => {
    isRunning = false;
  };
  application.on("message", relieved);
  application.on("exit", ended).on("error", ended);
  application.send(left, () => {});

  const chime = async () => {
    // Somebody has started it by hand meanwhile.
    if (!isRunning && (await reachesInstance(dataDir))) return relieved();
    player.present({ ...DEADMAN.sound, outM: 0 });
    setTimeout(chime, LOST_CHIME_EVERY_MS);
  };
  setTimeout(chime, START_MS);
}
