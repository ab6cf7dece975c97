// Tells whether the web engine's sandbox can run on this computer.
import { readFileSync, statSync } from "node:fs";
import { dirname, join } from "node:path";

/** Each of these values keeps a program from making the user namespace that the sandbox needs. */
const BLOCKED_BY = {
  "/proc/sys/kernel/apparmor_restrict_unprivileged_userns": "1",
  "/proc/sys/kernel/unprivileged_userns_clone": "0",
  "/proc/sys/user/max_user_namespaces": "0",
};
const SET_USER_ID = 0o4000;

export type ReadText = (file: string) => string;

const readText: ReadText = (file) => readFileSync(file, "utf8");

export function userNamespacesBlocked(read: ReadText = readText): boolean {
  return Object.entries(BLOCKED_BY).some(([file, blocks]) => {
    try {
      return read(file).trim() === blocks;
    } catch {
      return false;
    }
  });
}

/** `executable`: the web engine's, with its own sandbox program beside it. */
export function sandboxUnusable(executable: string): boolean {
  if (process.platform !== "linux") return false;
  const helper = statSync(join(dirname(executable), "chrome-sandbox"), { throwIfNoEntry: false });
  if (helper?.uid === 0 && (helper.mode & SET_USER_ID) !== 0) return false;
  return userNamespacesBlocked();
}
