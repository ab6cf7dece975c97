// The main process's script: the application on the shell over Chromium.
import { spawn } from "node:child_process";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { start } from "./main.ts";
import { openMainLog } from "./mainLog.ts";
import { APP_NAME } from "./mainWindow.ts";
import { findPredecessor } from "./predecessor.ts";
import { openChromiumShell } from "./shell/chromiumShell.ts";
import { signedUpdates } from "./shell/signedUpdates.ts";
import { userDataDirectory } from "./shell/system/userDirectory.ts";

/** Set when the application is built. */
declare const __QM_DESKTOP__: {
  readonly version: string;
  readonly packaged: boolean;
  readonly updateFeed: string;
  readonly updateKey: string;
};

// A closed terminal must not stop the watch.
for (const out of [process.stdout, process.stderr]) out.on("error", () => {});

const { version, packaged, updateFeed, updateKey } = __QM_DESKTOP__;
/**
 * The folder of this script, where the bridge and the service script lie too, so the working
 * directory doesn't matter for them.
 */
const here = fileURLToPath(new URL(".", import.meta.url));
const userDataDir = userDataDirectory(APP_NAME);
const log = openMainLog(join(userDataDir, "logs"));
// Having a handler also keeps Node from ending the process on an uncaught error, which would end
// the watch with it.
process.on("uncaughtException", (error) => log.log(`uncaught: ${error?.stack ?? error}`));
process.on("unhandledRejection", (error) => log.log(`unhandled rejection: ${(error as Error | null)?.stack ?? error}`));

/**
 * Updates need both a feed and a key. If either is empty this is null, and `start` then leaves
 * updates out.
 */
const updates =
  updateFeed && updateKey
    ? signedUpdates({
        feed: updateFeed,
        key: updateKey,
        version,
        dir: join(userDataDir, "updates"),
        // The package is an installer that waits for this process to end.
        install: (file, restart) =>
          spawn(file, [`--after=${process.pid}`, ...(restart ? ["--restart"] : [])], {
            detached: true,
            stdio: "ignore",
          }).unref(),
      })
    : null;

const shell = openChromiumShell({
  name: APP_NAME,
  version,
  packaged,
  userDataDir,
  bridgeScript: join(here, "pageBridge.js"),
  log: log.log,
  updates,
});
/**
 * `resolve` makes the folder absolute and drops a trailing slash. The check that a file lies
 * within the bundle compares path prefixes and relies on both.
 */
const paths = {
  bundle: resolve(process.env.QUILLOMARN_DESKTOP_DIST ?? join(here, "../page")),
  serviceScript: join(here, "service.js"),
};
// The predecessor is looked for first, because `start` takes up its watch before anything else. A
// rejection of `start` isn't caught here and ends up in the log through the handler above.
start(shell, log, paths, await findPredecessor());
