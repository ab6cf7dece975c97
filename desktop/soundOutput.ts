// Who hears what is played: asks the system's sound server for its output, undoes a mute, and turns a low volume up.
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { SoundHindrance } from "../src/coreHost/hostMessages.ts";
import { hasProgram } from "./shell/system/programs.ts";

/** Asks the sound server. Fails where there is none, or none that answers. */
export type AskSoundServer = (...args: readonly string[]) => Promise<string>;

/** Shorter than any pass of an alarm's tone. */
const ANSWER_MS = 1000;
/** The server's own output that nobody hears: it stands in while there is no other. */
const DUMMY = "auto_null";
/** Below this the loudest siren is quieter than a talk. */
const LEAST_PERCENT = 40;

const run = promisify(execFile);

const ask: AskSoundServer = async (...args) => {
  if (!hasProgram("pactl")) throw new Error("there is no pactl");
  // Its words are read.
  const { stdout } = await run("pactl", [...args], { timeout: ANSWER_MS, env: { ...process.env, LC_ALL: "C" } });
  return stdout;
};

/** Why nobody may hear an alarm on this computer. Null also where nobody can be asked. */
export async function soundHindrance(server = ask): Promise<SoundHindrance | null> {
  try {
    const [facts, outputs] = await Promise.all([server("info"), server("list", "sinks")]);
    const name = /^Default Sink: (.*)$/m.exec(facts)?.[1];
    const output = outputs.split(/^Sink #/m).find((text) => /^\s+Name: (.*)$/m.exec(text)?.[1] === name);
    if (name === DUMMY || output === undefined || isUnplugged(output)) return "unheard";
    const percents = [...(/^\s+Volume: .*$/m.exec(output)?.[0] ?? "").matchAll(/(\d+)%/g)].map(([, figure]) =>
      Number(figure),
    );
    const percent = Math.max(...percents);
    if (/^\s+Mute: yes$/m.test(output) || percent === 0) return "muted";
    return percent < LEAST_PERCENT ? "quiet" : null;
  } catch {
    return null;
  }
}

/** The output stays, though its loudspeakers went off with the monitor that they are in. */
function isUnplugged(output: string): boolean {
  const port = /^\s+Active Port: (.*)$/m.exec(output)?.[1];
  return output.split("\n").some((line) => line.trim().startsWith(`${port}: `) && line.endsWith(", not available)"));
}

/** Lets an alarm be heard. Answers why nobody hears it all the same. */
export async function openSound(server = ask): Promise<string | null> {
  let hindrance = await soundHindrance(server);
  if (hindrance === "unheard") return "no loudspeaker is connected";
  try {
    if (hindrance === "muted") {
      await server("set-sink-mute", "@DEFAULT_SINK@", "0");
      hindrance = await soundHindrance(server);
    }
    if (hindrance === "muted" || hindrance === "quiet")
      await server("set-sink-volume", "@DEFAULT_SINK@", `${LEAST_PERCENT}%`);
    return null;
  } catch {
    return "the sound is off or too low";
  }
}
