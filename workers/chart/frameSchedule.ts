// Runs only the newest request of each kind: all that wait already are seen before one begins.
import type { ChartFrameRequest, ChartWant } from "../../src/chart/chartMessages.ts";
import { yieldTurn } from "../run/pause.ts";

/** Gives a function that takes each request as it comes. */
export function scheduleChartFrames(run: (request: ChartFrameRequest) => void): (request: ChartFrameRequest) => void {
  const waiting = new Map<ChartWant, ChartFrameRequest>();
  const begin = () => {
    const requests = [...waiting.values()].sort((a, b) => a.id - b.id);
    waiting.clear();
    const newest = Math.max(
      0,
      ...requests.filter(({ want }) => want === "image" || want === "data").map(({ id }) => id),
    );
    // The view has moved on from those surroundings.
    for (const request of requests) if (request.want !== "surround" || request.id >= newest) run(request);
  };
  return (request) => {
    if (request.debug) {
      run(request);
      return;
    }
    if (waiting.size === 0) void yieldTurn().then(begin);
    waiting.set(request.want, request);
  };
}
