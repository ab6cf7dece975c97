/*
 * Checks that a rehearsal gives way to a frame between two steps. The isFree callback counts the
 * steps, has a frame asked for during the third, and answers false once the schedule has begun it.
 * The run must then end without a fourth step.
 */
import { expect, test } from "vitest";
import type { ChartFrameRequest } from "../../src/chart/chartMessages.ts";
import { installDepthPorts } from "../../src/chart/depth/depthPorts.ts";
import { madeRegistry, surveyRow } from "../../test/made/madeChart.ts";
import { madeCamera, madeStyle } from "../../test/made/madeFrame.ts";
import { SampleWaters } from "../../test/made/sampleWaters.ts";
import type { ChartDataClient } from "../chartData/chartDataClient.ts";
import { openLand, portsOf } from "../land/depthBuildPorts.ts";
import { paintHere } from "../pool/frameBands.ts";
import { scheduleChartFrames } from "./frameSchedule.ts";
import { Rehearsal } from "./rehearsal.ts";

const waters = new SampleWaters();

test("a frame that is asked for between two steps begins before the next one", async () => {
  installDepthPorts(portsOf(openLand(waters.device().join())));
  const registry = madeRegistry([surveyRow([9, 213, 180])]);
  const client: Pick<ChartDataClient, "manifest" | "held"> = {
    manifest: async () => registry,
    held: async () => new Map(),
  };
  let isBusy = false;
  let steps = 0;
  const ask = scheduleChartFrames(() => {
    isBusy = true;
  });
  const request: ChartFrameRequest = {
    id: 1,
    want: "image",
    cam: madeCamera(),
    style: madeStyle(),
    ext: 0,
  };
  const rehearsal = new Rehearsal(() => {
    if (isBusy) return false;
    steps += 1;
    // The microtask runs once the third step has been taken but before the rehearsal yields its
    // turn. The schedule's own yield is thus queued first, and the frame begins before isFree is
    // asked again.
    if (steps === 3) queueMicrotask(() => ask(request));
    return true;
  }, paintHere);
  await rehearsal.begin(client as ChartDataClient);
  expect(steps).toBe(3);
});
