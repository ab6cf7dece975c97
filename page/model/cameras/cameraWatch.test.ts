/*
 * Checks what the watching side says about its picture, and how it names the cameras that others
 * offer. A made connection stands in for the real one: tests set its state or its frame count and
 * then call its handler or move the fake clock. The naming tests need no connection and only read
 * `cameraSources` from a made crew.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLang } from "../../../src/i18n/index.ts";
import { nlCrew } from "../../../src/i18n/nl/crewCore.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import { CameraWatch } from "./cameraWatch.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function watched() {
  // Gathering is complete, so `watch` sends its offer without a wait. `getStats` reads `frames`
  // when it is called, so a test can raise the count between two looks.
  const link = {
    ...{ iceGatheringState: "complete", localDescription: { sdp: "v=0" }, addTransceiver: () => {} },
    ...{ setLocalDescription: async () => {}, close: vi.fn(), connectionState: "new", onconnectionstatechange() {} },
    ...{ frames: 0, getStats: async () => new Map([["v", { type: "inbound-rtp", framesReceived: link.frames }]]) },
  };
  const command = vi.fn();
  const cameras = new CameraWatch({ command, watchState: undefined }, () => link as unknown as RTCPeerConnection);
  return { link, command, cameras };
}

test("a camera whose device is gone is said to be out of reach", async () => {
  const { link, command, cameras } = watched();
  await cameras.watch("bbbbbbbbbbbb", "c1");
  expect([cameras.status, command.mock.calls]).toMatchObject(["connecting", [[{ type: "crew.camera-watch" }]]]);
  // Just past the 30 s that a picture may take to come.
  await vi.advanceTimersByTimeAsync(31_000);
  expect(cameras.status).toBe("failed");
  expect(link.close).toHaveBeenCalled();
});

test("a picture that stands still is not said to be live, and goes on when the way is there again", async () => {
  const { link, cameras } = watched();
  await cameras.watch("bbbbbbbbbbbb", "c1");
  // The clock stands still here, so the looks at the frames have no say: the states alone decide.
  const states = ["connected", "disconnected", "connected", "disconnected", "failed"].map((state) => {
    link.connectionState = state;
    link.onconnectionstatechange();
    return cameras.status;
  });
  expect(states).toEqual(["playing", "connecting", "playing", "connecting", "failed"]);
});

test("a picture whose device has ended is not said to be live for as long as the connection believes in it", async () => {
  const { link, cameras } = watched();
  await cameras.watch("bbbbbbbbbbbb", "c1");
  link.connectionState = "connected";
  link.onconnectionstatechange();
  const statusAfter = async (seconds: number, framesEach: number) => {
    for (let i = 0; i < seconds; i += 1) {
      // Raised before the second passes, so the look at its end sees the new total.
      link.frames += framesEach;
      await vi.advanceTimersByTimeAsync(1000);
    }
    return cameras.status;
  };
  // The total is 150 after ten seconds. Four looks without growth pass the limit of three, and a
  // rise to 165 is enough to be playing again.
  expect([await statusAfter(10, 15), await statusAfter(4, 0), await statusAfter(1, 15)]).toEqual([
    ...["playing", "connecting", "playing"],
  ]);
});

test("the cameras of a French phone have Dutch names aboard a Dutch one", () => {
  // Only this one has a `facing` to translate. The other is named by its place in the list.
  const back = { id: "c1", label: "Caméra arrière", facing: "back" };
  const camera = { cameras: [back, { id: "c2", label: "Caméra 2" }], paused: false };
  const crew = { members: [{ id: "bbbbbbbbbbbb", name: "Marie", camera }] };
  const cameras = new CameraWatch({ command: () => {}, watchState: { crew } as unknown as WatchState });
  setLang("nl", nlCrew);
  const labels = cameras.cameraSources[0]?.cameras.map(({ label }) => label);
  // Set back before the check, so that a failure does not leave Dutch to the tests after it.
  setLang("en");
  expect(labels).toEqual(["Achtercamera", "Camera 2"]);
});

test("two devices that one person shares are told apart", () => {
  const camera = { cameras: [{ id: "c1", label: "" }], paused: false };
  // The names are the same, so only `kind` can tell the two apart.
  const members = [
    { id: "bbbbbbbbbbbb", name: "Ann", kind: "iPhone", camera },
    { id: "cccccccccccc", name: "Ann", kind: "iPad", camera },
  ];
  const cameras = new CameraWatch({ command: () => {}, watchState: { crew: { members } } as unknown as WatchState });
  expect(cameras.cameraSources.map(({ name }) => name)).toEqual(["Ann’s phone", "Ann’s tablet"]);
});
