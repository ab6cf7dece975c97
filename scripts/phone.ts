// `npm run phone`: a phone beside the sample boat. Its page opens in a browser; everything else of it stands in the terminal.
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import { NodeTimers } from "../node/nodeTimers.ts";
import { webMono } from "../node/webMono.ts";
import { BOAT_COMMANDS } from "../standin/boat/sampleBoat.ts";
import { Phone } from "../standin/phone/phone.ts";
import { phoneCalls } from "../standin/phone/phoneCalls.ts";
import { PHONE_COMMANDS } from "../standin/phone/phoneCommands.ts";
import { phonePrograms } from "../standin/phone/phoneEngine.ts";
import { PhonePage } from "../standin/phone/phonePage.ts";
import { LocalApplication } from "./localApplication.ts";
import { openPage } from "./openPage.ts";
import { buildPhoneScripts } from "./phoneScripts.ts";

const folder = fileURLToPath(new URL("../.data/phone", import.meta.url));

// Death by a signal would skip the listeners for "exit"; process.exit runs them. Set before the
// start, so that Ctrl+C during the build does the same.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => process.exit());
console.log("Building the page and what the phone loads …");
/**
 * Other ports than the usual ones of the local session, so that both can run at once. The boat's
 * two are left open here.
 */
const application = await LocalApplication.start({ folder, ports: { page: 8430, data: 8431 } });
const { boat, backend, account, pageFolder } = application;
const phone = new Phone({
  programs: phonePrograms(await buildPhoneScripts()),
  folder,
  clock: { now: Date.now, mono: webMono },
  timers: new NodeTimers(),
  upload: { url: `${backend.origin}/services/logs`, owner: backend.accounts.find(account.email)?.id ?? "" },
  // Functions, not values: the boat moves on, and the phone gets her present state whenever it
  // asks.
  sentences: () => boat.said(),
  place: () => boat.boat.at(Date.now()),
  say: (words) => console.log(words),
});
const say = (words: string) => console.log(words);
const { script } = await PhonePage.start(phone, phoneCalls(phone, folder, say));
const index = join(pageFolder, "index.html");
writeFileSync(
  index,
  readFileSync(index, "utf8").replace("<head>", () => `<head><script>${script}</script>`),
);

// Good once.
const address = application.signedInAddress;
console.log(`
The phone's page: ${address}
  Sign in as ${account.email}, password ${account.password}. Make the window as small as a phone.
  Close it, and the phone goes on watching.

  Type what happens to the phone:

    ${PHONE_COMMANDS.join("\n    ")}

  and what the boat does, whose instruments are at ${boat.addresses.tcp}:

    ${BOAT_COMMANDS.join("\n    ")}

Ctrl+C ends it all.`);
// The same link as printed, not a second one: reading signedInAddress again would write another
// mail. Without a screen nothing opens, and the printed one serves.
openPage(address);
// The phone is asked first, and the boat only where it answers null or undefined.
createInterface({ input: process.stdin }).on("line", (line) => console.log(phone.command(line) ?? boat.command(line)));
