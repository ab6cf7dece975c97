// The application on this computer for whoever tries it out: started once, told in the terminal, and found by a second start.
import { spawnSync } from "node:child_process";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import { BOAT_COMMANDS } from "../standin/boat/sampleBoat.ts";
import { LocalApplication, type LocalPorts } from "./localApplication.ts";

const FOLDER = process.env.QM_LOCAL_FOLDER || fileURLToPath(new URL("../.data/local", import.meta.url));
/** Says where the services are, as long as they run. */
const RUNNING = join(FOLDER, "running.json");
/** The ports of the last time: pages and desktops that watched the sample boat look for her there. */
const PORTS = join(FOLDER, "ports.json");
const USUAL_PORTS: LocalPorts = { page: 8420, data: 8421, sentences: 10110, signalK: 3000 };

/** What a desktop's window needs of the application, also of one that another terminal has started. */
export interface LocalSession {
  readonly pid: number;
  readonly folder: string;
  readonly pageFolder: string;
  readonly buildSettings: Readonly<Record<string, string>>;
  /** Its addresses and accounts, in words. */
  readonly words: string;
  /** Signs in, once: only whoever started it has it. */
  readonly signedInAddress?: string;
}

/** Undefined unless another terminal runs it. */
export function runningSession(): LocalSession | undefined {
  try {
    const session: LocalSession = JSON.parse(readFileSync(RUNNING, "utf8"));
    process.kill(session.pid, 0);
    return session;
  } catch {
    return undefined;
  }
}

function lastPorts(): LocalPorts {
  try {
    return JSON.parse(readFileSync(PORTS, "utf8"));
  } catch {
    return USUAL_PORTS;
  }
}

/** Starts everything, tells it, and takes commands until this process ends. */
export async function startSession(): Promise<Required<LocalSession>> {
  console.log("Building the page and its sample waters …");
  const application = await LocalApplication.start({
    folder: FOLDER,
    ports: lastPorts(),
    mail: (words, link) => console.log(`\n${words}: ${link}`),
  });
  const { boat, backend, buildSettings, pageFolder, ports, signedInAddress } = application;
  writeFileSync(PORTS, JSON.stringify(ports));
  const words = wordsOf(application);
  const session: LocalSession = { pid: process.pid, folder: FOLDER, pageFolder, buildSettings, words };
  writeFileSync(RUNNING, JSON.stringify(session), { mode: 0o600 });
  process.on("exit", () => rmSync(RUNNING, { force: true }));
  // What everybody needs comes last: a low terminal shows no more.
  console.log(`
  Type what the boat shall do:

    ${BOAT_COMMANDS.join("\n    ")}

  The backend listens too:

    ${backend.usages.join("\n    ")}
${words}
Ctrl+C ends it all.`);
  if (mayRead()) {
    const answer = (line: string) => backend.command(line) ?? boat.command(line);
    createInterface({ input: process.stdin }).on("line", (line) => console.log(answer(line)));
  }
  return { ...session, signedInAddress };
}

const wordsOf = ({ address, account, second, backend, boat }: LocalApplication) => `
Quillomarn runs at ${address}

  Sign in as   ${account.email}
  Password     ${account.password}
  A second person, for a private window: ${second.email}, with the same password
  or create an account with the invite key ${backend.accounts.inviteKey}

  A sample boat lies at anchor in West Bay. Her instruments:
  NMEA sentences over TCP at ${boat.addresses.tcp}, Signal K at http://${boat.addresses.signalK}/signalk
`;

/** A job in the background of its terminal would be stopped as soon as it reads from there. */
function mayRead(): boolean {
  if (!process.stdin.isTTY || process.platform === "win32") return true;
  return (
    spawnSync("ps", ["-o", "stat=", "-p", String(process.pid)], { encoding: "utf8" }).stdout?.includes("+") ?? false
  );
}
