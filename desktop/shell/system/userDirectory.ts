// The user's data directory, readable by its owner only.
import { chmodSync, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

function usualDirectory(name: string, env: NodeJS.ProcessEnv): string {
  if (process.platform === "win32") return join(env.APPDATA || join(homedir(), "AppData", "Roaming"), name);
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support", name);
  return join(env.XDG_CONFIG_HOME || join(homedir(), ".config"), name);
}

export function userDataDirectory(name: string, env: NodeJS.ProcessEnv = process.env): string {
  const dir = env.QUILLOMARN_USER_DATA || usualDirectory(name, env);
  mkdirSync(dir, { recursive: true, mode: 0o700 });
  try {
    // It may have been made by another hand.
    chmodSync(dir, 0o700);
  } catch (error) {
    // A worn memory card can still be read.
    if ((error as NodeJS.ErrnoException).code !== "EROFS") throw error;
  }
  return dir;
}
