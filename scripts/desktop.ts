// `npm run desktop`: the same as `npm start` in a window of its own, beside that one or alone.
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { runningSession, startSession } from "./localSession.ts";
import { runProgram } from "./runProgram.mjs";

const at = (path: string) => fileURLToPath(new URL(`../${path}`, import.meta.url));

const running = runningSession();
const session = running ?? (await startSession());
Object.assign(process.env, session.buildSettings);
for (const mode of ["service", "bridge", "main"]) {
  await build({ configFile: at("vite.scripts.config.ts"), mode, logLevel: "error" });
}
// Its window asks to sign in: what with stands under all that the build says.
if (running) console.log(`${running.words}\nIt was started in another terminal, and ends there.`);
const status = await runProgram(process.execPath, [at("dist/desktop/main.js")], {
  // Apart from an application that is installed on this computer.
  QUILLOMARN_USER_DATA: join(session.folder, "desktop"),
  ...process.env,
  QUILLOMARN_DESKTOP_DIST: session.pageFolder,
  ...(session.signedInAddress && { QUILLOMARN_SIGN_IN: new URL(session.signedInAddress).hash }),
});
process.exit(status);
