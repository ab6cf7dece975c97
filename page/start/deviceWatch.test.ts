/*
 * Runs the desktop path of deviceWatchRuns against a stubbed window: the request for a port is
 * answered through the captured message listener, and the state posted on the other port decides
 * the result.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { ServiceToPage } from "../../src/coreHost/hostMessages.ts";
import { QUIET_OUTPUT } from "../../test/made/quietCore.ts";

afterEach(() => {
  vi.unstubAllGlobals();
  vi.resetModules();
});

test.each([true, false])("the desktop's service is asked whether it watches: %s", async (anchor) => {
  const { port1, port2 } = new MessageChannel();
  let hear = (_event: object) => {};
  const page = {
    quillomarnDesktop: {
      platform: "linux",
      requestServicePort: () => hear({ source: page, data: "quillomarn-service-port", ports: [port1] }),
    },
  };
  vi.stubGlobal("window", page);
  vi.stubGlobal("addEventListener", (name: string, heard: typeof hear) => {
    if (name === "message") hear = heard;
  });
  // Imported only once both stubs are in place, and anew for each case because afterEach resets
  // the modules: the module keeps its last answer in a variable.
  const { deviceWatchRuns } = await import("./deviceWatch.ts");
  const runs = deviceWatchRuns();
  const armed = { anchor, grounding: false, sounder: false };
  const out = { ...QUIET_OUTPUT, state: { ...QUIET_OUTPUT.state, armed } };
  port2.postMessage({ k: "core", msg: { type: "out", out } } as unknown as ServiceToPage);
  expect(await runs).toBe(anchor);
  port2.close();
});
