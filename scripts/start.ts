// `npm start`: the application in the browser, with everything that it needs on this computer alone, until Ctrl+C.
import { startSession } from "./localSession.ts";
import { openPage } from "./openPage.ts";

for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => process.exit());
const { signedInAddress } = await startSession();
openPage(signedInAddress);
