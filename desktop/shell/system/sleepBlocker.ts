// Keeps the computer awake and running while a watch is set, and says what it could not keep from happening.
import { spawn } from "node:child_process";
import type { Writable } from "node:stream";
import type { Hindrance } from "../../../src/coreHost/hostMessages.ts";
import { hasProgram, type ProgramCommand, powershell } from "./programs.ts";

const WHO = "Quillomarn";
const WHY = "An anchor watch is set";
/** One that ends sooner was refused; a later one was ended by somebody else. */
const REFUSED_MS = 2000;

type SystemHindrance = Extract<Hindrance, "sleeps" | "lid" | "restarts">;

interface Blocker {
  readonly command: ProgramCommand;
  /** What may happen where it is refused. */
  readonly else: SystemHindrance;
}

export interface SleepBlockers {
  /** Each lasts until its input ends: also when the main process is killed. The next is for where one is refused. */
  readonly held: readonly (readonly Blocker[])[];
  /** What this kind of system lets nobody prevent. */
  readonly unpreventable: readonly SystemHindrance[];
}

const inhibitor = (what: string, otherwise: SystemHindrance, mode = "block"): Blocker => ({
  command: ["systemd-inhibit", `--what=${what}`, `--mode=${mode}`, `--who=${WHO}`, `--why=${WHY}`, "cat"],
  else: otherwise,
});

function systemBlockers(): SleepBlockers {
  switch (process.platform) {
    case "win32": {
      // The system stays required, the display may turn off.
      const call = '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);';
      const set = "[void]$power::SetThreadExecutionState([uint32]'0x80000001')";
      const type = `Add-Type -Name P -PassThru -MemberDefinition '${call}'`;
      const command = powershell(`$power = ${type}; ${set}; [void][Console]::Read()`);
      return { held: [[{ command, else: "sleeps" }]], unpreventable: ["lid", "restarts"] };
    }
    case "darwin":
      return {
        held: [[{ command: ["caffeinate", "-i", "cat"], else: "sleeps" }]],
        unpreventable: ["lid", "restarts"],
      };
    default:
      return {
        held: [
          // A closed lid sleeps in spite of the others.
          [inhibitor("sleep:idle:handle-lid-switch", "lid"), inhibitor("sleep:idle", "sleeps")],
          [inhibitor("shutdown", "restarts")],
          // The system's own updates and an empty battery pass over those, and give others some seconds.
          [inhibitor("shutdown:sleep", "restarts", "delay")],
        ],
        unpreventable: [],
      };
  }
}

const WORDS: Readonly<Record<SystemHindrance, string>> = {
  sleeps: "the computer may sleep",
  lid: "the computer may sleep with its lid closed",
  restarts: "the computer may restart",
};

/** `hindered`: told what may happen all the same, whenever that changes. */
export function blockSleep(
  hindered: (found: readonly Hindrance[]) => void,
  log: (line: string) => void,
  { held, unpreventable }: SleepBlockers = systemBlockers(),
): () => void {
  let isHeld = true;
  const inputs = new Map<readonly Blocker[], Writable>();
  const found = new Map<readonly Blocker[], SystemHindrance>();
  // In one order, whichever program was quicker to refuse.
  const tell = () => hindered([...new Set([...unpreventable, ...held.flatMap((all) => found.get(all) ?? [])])]);
  const hold = (all: readonly Blocker[], at = 0) => {
    const blocker = all[at];
    if (blocker === undefined) return;
    const [program, ...args] = blocker.command;
    const refused = (why: string) => {
      if (!isHeld) return;
      log(`${WORDS[blocker.else]}: ${why}`);
      found.set(all, blocker.else);
      tell();
      hold(all, at + 1);
    };
    if (process.platform === "linux" && !hasProgram(program)) return refused(`there is no ${program}`);
    // In a group of its own: a terminal that closes ends all of its group.
    const child = spawn(program, args, { stdio: ["pipe", "ignore", "ignore"], detached: true });
    child.on("error", ({ message }) => refused(message));
    const startedM = performance.now();
    child.on("exit", (code) => {
      if (performance.now() - startedM < REFUSED_MS) refused(`${program} ended with ${code}`);
      else if (isHeld) {
        found.delete(all);
        hold(all);
      }
    });
    child.stdin.on("error", () => {});
    child.unref();
    inputs.set(all, child.stdin);
  };
  for (const all of held) hold(all);
  if (unpreventable.length > 0) tell();
  return () => {
    isHeld = false;
    for (const input of inputs.values()) input.end();
  };
}
