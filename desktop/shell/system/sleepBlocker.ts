// Keeps the computer awake while a watch is set.
import { spawn } from "node:child_process";
import { hasProgram, type ProgramCommand, powershell } from "./programs.ts";

const WHO = "Quillomarn";
const WHY = "An anchor watch is set";

/** Each lasts until its input ends: also when the main process is killed. */
function blockerCommand(): ProgramCommand | undefined {
  switch (process.platform) {
    case "win32": {
      // The system stays required, the display may turn off.
      const call = '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);';
      const set = "[void]$power::SetThreadExecutionState([uint32]'0x80000001')";
      return powershell(
        `$power = Add-Type -Name P -PassThru -MemberDefinition '${call}'; ${set}; [void][Console]::Read()`,
      );
    }
    case "darwin":
      return ["caffeinate", "-i", "cat"];
    default:
      return ["systemd-inhibit", "--what=sleep:idle", "--mode=block", `--who=${WHO}`, `--why=${WHY}`, "cat"];
  }
}

export function blockSleep(log: (line: string) => void): () => void {
  const [program = "", ...args] = blockerCommand() ?? [];
  const refused = (why: string) => log(`the computer may sleep: ${why}`);
  if (process.platform === "linux" && !hasProgram(program)) {
    refused(`there is no ${program}`);
    return () => {};
  }
  let isHeld = true;
  const blocker = spawn(program, args, { stdio: ["pipe", "ignore", "ignore"] });
  blocker.on("error", ({ message }) => refused(message));
  blocker.on("exit", (code) => isHeld && refused(`${program} ended with ${code}`));
  blocker.stdin.on("error", () => {});
  blocker.unref();
  return () => {
    isHeld = false;
    blocker.stdin.end();
  };
}
