// Keeps the computer awake while a watch is set.
import { spawn } from "node:child_process";
import type { Writable } from "node:stream";
import { hasProgram, type ProgramCommand, powershell } from "./programs.ts";

const WHO = "Quillomarn";
const WHY = "An anchor watch is set";
/** One that ends sooner was refused; a later one was ended by somebody else. */
const REFUSED_MS = 2000;

/** Each lasts until its input ends: also when the main process is killed. The next is for where one is refused. */
function blockerCommands(): readonly ProgramCommand[] {
  switch (process.platform) {
    case "win32": {
      // The system stays required, the display may turn off.
      const call = '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);';
      const set = "[void]$power::SetThreadExecutionState([uint32]'0x80000001')";
      return [
        powershell(`$power = Add-Type -Name P -PassThru -MemberDefinition '${call}'; ${set}; [void][Console]::Read()`),
      ];
    }
    case "darwin":
      return [["caffeinate", "-i", "cat"]];
    default:
      // A closed lid sleeps in spite of the others.
      return ["sleep:idle:handle-lid-switch", "sleep:idle"].map(
        (what) => ["systemd-inhibit", `--what=${what}`, "--mode=block", `--who=${WHO}`, `--why=${WHY}`, "cat"] as const,
      );
  }
}

export function blockSleep(log: (line: string) => void, commands = blockerCommands()): () => void {
  let isHeld = true;
  let input: Writable | undefined;
  const hold = ([[program, ...args] = [""], ...others]: readonly ProgramCommand[]) => {
    const refused = (why: string) => {
      if (!isHeld) return;
      const isLast = others.length === 0;
      log(`the computer may sleep${isLast ? "" : " with its lid closed"}: ${why}`);
      if (!isLast) hold(others);
    };
    if (process.platform === "linux" && !hasProgram(program)) return refused(`there is no ${program}`);
    // In a group of its own: a terminal that closes ends all of its group.
    const blocker = spawn(program, args, { stdio: ["pipe", "ignore", "ignore"], detached: true });
    blocker.on("error", ({ message }) => refused(message));
    const startedM = performance.now();
    blocker.on("exit", (code) => {
      if (performance.now() - startedM < REFUSED_MS) refused(`${program} ended with ${code}`);
      else if (isHeld) hold(commands);
    });
    blocker.stdin.on("error", () => {});
    blocker.unref();
    input = blocker.stdin;
  };
  hold(commands);
  return () => {
    isHeld = false;
    input?.end();
  };
}
