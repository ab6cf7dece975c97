// `npm start`: the application in the browser, with everything that it needs on this computer alone, until Ctrl+C.
import { openExternal } from "../desktop/shell/system/programs.ts";
import { startSession } from "./localSession.ts";

function hasScreen(): boolean {
  if (process.env.CI || process.env.SSH_CONNECTION) return false;
  return process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => process.exit());
const { signedInAddress } = await startSession();
if (hasScreen()) openExternal(signedInAddress);
