// `npm start`: the application in the browser, with everything that it needs on this computer alone, until Ctrl+C.
import { spawnSync } from "node:child_process";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import { openExternal } from "../desktop/shell/system/programs.ts";
import { BOAT_COMMANDS } from "../standin/boat/sampleBoat.ts";
import { LocalApplication } from "./localApplication.ts";

function hasScreen(): boolean {
  if (process.env.CI || process.env.SSH_CONNECTION) return false;
  return process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

/** A job in the background of its terminal would be stopped as soon as it reads from there. */
function mayRead(): boolean {
  if (!process.stdin.isTTY || process.platform === "win32") return true;
  return (
    spawnSync("ps", ["-o", "stat=", "-p", String(process.pid)], { encoding: "utf8" }).stdout?.includes("+") ?? false
  );
}

for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => process.exit());

console.log("Building the page and its sample waters …");
const application = await LocalApplication.start({
  folder: process.env.QM_LOCAL_FOLDER || fileURLToPath(new URL("../.data/local", import.meta.url)),
  ports: { page: 8420, data: 8421, sentences: 10110, signalK: 3000 },
  mail: (words, link) => console.log(`\n${words}: ${link}`),
});
const { account, second, address, signedInAddress, boat, backend } = application;
console.log(`
Quillomarn runs at ${address}

  Sign in as   ${account.email}
  Password     ${account.password}
  A second person, for a private window: ${second.email}, with the same password
  or create an account with the invite key ${backend.accounts.inviteKey}

  A sample boat lies at anchor in West Bay. Her instruments:
  NMEA sentences over TCP at ${boat.addresses.tcp}, Signal K at http://${boat.addresses.signalK}/signalk
  Type what she shall do:

    ${BOAT_COMMANDS.join("\n    ")}

  The backend listens too:

    ${backend.usages.join("\n    ")}

Ctrl+C ends it all.`);
if (hasScreen()) openExternal(signedInAddress);
if (mayRead()) {
  const answer = (line: string) => backend.command(line) ?? boat.command(line);
  createInterface({ input: process.stdin }).on("line", (line) => console.log(answer(line)));
}
