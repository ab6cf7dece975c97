// The background service's process.
import { networkInterfaces } from "node:os";
import type { MainToService } from "../../src/native/web/hostMessages.ts";
import { servicePort } from "../shell/serviceProcess.ts";
import { ServiceRouter } from "./serviceRouter.ts";

process.on("uncaughtException", (error) => {
  console.error("service uncaught:", error.stack ?? error);
  // The main process starts a new service, which goes on from the store.
  process.exit(1);
});
process.on("unhandledRejection", (error) => console.error("service unhandled rejection:", error));
// The log goes through the main process; a broken pipe must not stop the watch.
for (const out of [process.stdout, process.stderr]) out.on("error", () => {});
// Ctrl+C reaches every process of a terminal; the main process decides when this one ends.
process.on("SIGINT", () => {});

const main = servicePort();
const router = new ServiceRouter({
  toMain: (message) => main.post(message),
  crewLan: () => {
    throw new Error("This build has no crew line");
  },
  isOnline: () =>
    Object.values(networkInterfaces()).some((addresses) =>
      addresses?.some(({ family, internal }) => family === "IPv4" && !internal),
    ),
  exit: () => process.exit(0),
});
main.on("message", (message, ports) => router.fromMain(message as MainToService, ports));
// Without a main process nobody would sound an alarm, and a new one starts its own service over the same files.
main.on("close", () => router.fromMain({ type: "quit" }));
main.start();
