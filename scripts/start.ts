// `npm start`: the application in the browser, with everything that it needs on this computer alone, until Ctrl+C.
import { fileURLToPath } from "node:url";
import { openExternal } from "../desktop/shell/system/programs.ts";
import { LocalApplication } from "./localApplication.ts";

function hasScreen(): boolean {
  if (process.env.CI || process.env.SSH_CONNECTION) return false;
  return process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => process.exit());

console.log("Building the page and its sample waters …");
const application = await LocalApplication.start({
  folder: process.env.QM_LOCAL_FOLDER || fileURLToPath(new URL("../.data/local", import.meta.url)),
  ports: { page: 8420, data: 8421, sentences: 10110, signalK: 3000 },
  mail: (words, link) => console.log(`\n${words}: ${link}`),
});
const { account, address, signedInAddress, boat, backend } = application;
console.log(`
Quillomarn runs at ${address}

  Sign in as   ${account.email}
  Password     ${account.password}
  or create an account with the invite key ${backend.accounts.inviteKey}

  A sample boat lies at anchor in West Bay. Her instruments:
  NMEA sentences over TCP at ${boat.addresses.tcp}, Signal K at http://${boat.addresses.signalK}/signalk

Ctrl+C ends it all.`);
if (hasScreen()) openExternal(signedInAddress);
