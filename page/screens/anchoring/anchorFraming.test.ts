/*
 * Runs `AnchorFraming` against hand-made flows that hold just the members its paths read, and
 * counts calls of `camera.fit`. The window size is put on `globalThis`, where the framing looks
 * for it. Framings wait for `settle`, so the tests poll for the call instead of expecting it at
 * once.
 */
import { expect, test, vi } from "vitest";
import { AnchorFraming } from "./anchorFraming.ts";
import type { FlowContext } from "./anchoringState.ts";

test("a boat that leaves her circle is brought into sight, though a panel that closes has asked for a framing before", async () => {
  Object.assign(globalThis, { innerWidth: 800, innerHeight: 600 });
  const fit = vi.fn(() => true);
  const at = { lat: 10, lon: 20 };
  const insets = { top: 0, right: 0, bottom: 0, left: 0 };
  const flow = {
    review: false,
    watch: { state: { anchor: at, circle: null, radius: 30, swingRadius: 30, judgedFix: at } },
    boatPlace: () => at,
    // The boat lies beyond the screen, and another panel is open by the time that all has come to rest.
    camera: { zoom: 15, centre: at, metresPerPx: () => 1, project: () => ({ x: 5000, y: 300 }), fit },
    layout: { settle: async () => {}, openChartPadding: () => insets, taskOpen: true },
    follow: { mode: "free", setMode: () => {}, placed: () => {} },
  } as unknown as FlowContext;
  const framing = new AnchorFraming(flow);
  // The order matters: this framing waits first and would end without a fit, as `taskOpen` is
  // true. `showWatched` must take its place. At x 5000 in a window 800 wide, the boat is out of
  // sight.
  framing.frameFolded();
  framing.showWatched();
  await vi.waitFor(() => expect(fit).toHaveBeenCalledOnce());
});

test("readouts that grow over the anchor bring circle and boat back into sight, though the bars stay as they were", async () => {
  Object.assign(globalThis, { innerWidth: 640, innerHeight: 360 });
  const fit = vi.fn(() => true);
  const at = { lat: 10, lon: 20 };
  let left = 0;
  const flow = {
    screenCircle: null,
    watch: { state: { anchor: at, circle: null, radius: 30, swingRadius: 30, judgedFix: at } },
    boatPlace: () => at,
    camera: { zoom: 15, centre: at, metresPerPx: () => 1, project: () => ({ x: 150, y: 180 }), fit },
    layout: {
      settle: async () => {},
      sheetOpen: false,
      openChartPadding: () => ({ top: 0, right: 0, bottom: 0, left }),
    },
    follow: { mode: "free", isTaken: false, setMode: () => {}, placed: () => {} },
  } as unknown as FlowContext;
  const framing = new AnchorFraming(flow);
  // The first call only records the room. The circle spans x 120 to 180, so a left inset of 212
  // then covers it while the window stays the same.
  framing.pageFitted();
  left = 212;
  framing.pageFitted();
  await vi.waitFor(() => expect(fit).toHaveBeenCalledOnce());
});
