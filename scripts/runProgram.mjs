// Runs a program to its end. A signal that reaches this process alone would leave the program running: it is handed on,
// and nothing follows the program that it ended.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { constants, setPriority } from "node:os";

const ENDING = ["SIGINT", "SIGTERM", "SIGHUP"];

/**
 * Answers the program's exit status.
 * @param {string} program
 * @param {readonly string[]} args
 * @param {NodeJS.ProcessEnv} [env]
 * @param {{ readonly givesWay?: boolean }} [how] one that gives way leaves the processor to others that want it
 * @returns {Promise<number>}
 */
export async function runProgram(program, args, env = process.env, { givesWay = false } = {}) {
  const child = spawn(program, args, { stdio: "inherit", env });
  if (givesWay && child.pid) setPriority(child.pid, constants.priority.PRIORITY_BELOW_NORMAL);
  let ended = false;
  const handOn = (signal) => {
    ended = true;
    child.kill(signal);
  };
  for (const name of ENDING) process.on(name, handOn);
  const [status, signal] = await once(child, "exit");
  for (const name of ENDING) process.off(name, handOn);
  if (ended && signal) process.kill(process.pid, signal);
  if (ended) process.exit(status ?? 1);
  return status ?? 1;
}
