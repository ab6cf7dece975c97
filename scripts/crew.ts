// `npm run crew`: devices that become one crew on this computer, and do what is typed, until Ctrl+C.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { BOAT_COMMANDS } from "../standin/boat/sampleBoat.ts";
import { TYPED_TO_DEVICE } from "./crewDevice.ts";
import { LocalCrew } from "./localCrew.ts";

const folder = mkdtempSync(join(tmpdir(), "quillomarn-crew-"));
// An exit handler cannot wait for anything, hence the synchronous removal. It also runs after the
// `process.exit` in `end`.
process.on("exit", () => rmSync(folder, { recursive: true, force: true }));
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.once(signal, () => void end());

/**
 * Marks every line of a text, not just the first: "anna" with two lines gives "anna  | " before
 * both.
 */
const prefixed = (name: string, text: string) => text.replace(/^/gm, `${name.padEnd(6)}| `);

const names = process.argv.slice(2);
console.log("Building the background service …");
const crew = await LocalCrew.start({
  folder,
  ...(names.length > 0 && { names }),
  tell: (name, text) => console.log(prefixed(name, text)),
});
/**
 * With a single device both names are the same, so that the hints below still read whole.
 */
const [first = "", second = first] = crew.devices.keys();
console.log(`
Devices: ${[...crew.devices.keys()].join(", ")}. The boat's instruments are connected to ${first} alone.
Begin with "${first} start Wild Duck", "${first} invite" and "${second} join CODE".

  Type a device's name and

    ${TYPED_TO_DEVICE.join("\n    ")}

  The ways between them:

    lan on|off        the boat's network
    ${crew.backend.usages.join("\n    ")}

  The boat:

    ${BOAT_COMMANDS.join("\n    ")}

Ctrl+C ends it all.`);

const lines = createInterface({ input: process.stdin });
// Each line is carried out and answered before the next is taken. When the input closes, the loop
// ends and the crew with it.
for await (const line of lines) {
  const answer = line.trim() === "" ? "" : await crew.type(line);
  if (answer !== "") console.log(answer);
}
await end();

/**
 * The crew is closed before the exit, because the exit removes the folder that it was given.
 */
async function end(): Promise<void> {
  await crew.close();
  process.exit();
}
