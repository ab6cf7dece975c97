// Opens a page in the browser of whoever started the program, if there is a screen to see it on.
import { openExternal } from "../desktop/shell/system/programs.ts";

function hasScreen(): boolean {
  if (process.env.CI || process.env.SSH_CONNECTION) return false;
  return process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

export function openPage(address: string): void {
  if (hasScreen()) openExternal(address);
}
