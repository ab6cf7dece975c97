// The background service's process.

import { CrewLan } from "../../node/crewLan.ts";
import { lanLinks } from "../../node/lanLinks.ts";
import type { MainToService } from "../../src/coreHost/hostMessages.ts";
import { onSkippedRow } from "../../src/data/skippedRows.ts";
import { servicePort } from "../shell/serviceProcess.ts";
import { startAgain } from "./abandonedWatch.ts";
import { InstrumentService } from "./instrumentService.ts";
import { MainPulse } from "./mainPulse.ts";
import { ServiceRouter } from "./serviceRouter.ts";

process.on("uncaughtException", (error) => {
  console.error("service uncaught:", error.stack ?? error);
  // The main process starts a new service, which goes on from the store.
  process.exit(1);
});
process.on("unhandledRejection", (error) => console.error("service unhandled rejection:", error));
onSkippedRow((line) => console.warn(line));
// The log goes through the main process; a broken pipe must not stop the watch.
for (const out of [process.stdout, process.stderr]) out.on("error", () => {});
// A terminal's keys and its closing reach every process in it; the main process decides when this one ends.
for (const signal of ["SIGINT", "SIGQUIT", "SIGTSTP", "SIGHUP"]) process.on(signal, () => {});

const main = servicePort();
// The word that this device leaves the crew's network is sent within this turn.
const exit = () => void setImmediate(() => process.exit(0));
const router = new ServiceRouter({
  toMain: (message) => main.post(message),
  crewLan: (events, interfaces) => new CrewLan({ events, ...(interfaces && { interfaces }) }),
  instruments: (outlets) => new InstrumentService(outlets),
  isOnline: () => lanLinks().length > 0,
  exit,
  nextTurn: setImmediate,
  // The next service tells the gap in the watch, and connects to the instruments anew.
  slept: () => {
    console.warn("the computer slept while a watch was set: starting anew");
    process.exit(0);
  },
  startAgain: (application, left) => startAgain(application, left, exit),
});
const { ppid } = process;
const pulse = new MainPulse({
  isWatching: () => router.isWatching,
  end: () => {
    // Another process may have its number once it is gone.
    if (process.connected) process.kill(ppid, "SIGKILL");
  },
});
main.on("message", (message, ports) => {
  const said = message as MainToService;
  // The application's own main process goes on speaking from its first word on.
  if (said.type === "alive" || (said.type === "boot" && said.application !== undefined)) pulse.heard();
  if (said.type !== "alive") router.fromMain(said, ports);
});
main.on("close", () => router.abandoned());
main.start();
