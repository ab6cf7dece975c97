/*
 * Drives the camera sharer from the core's side and reads back what it reports. Before each test
 * the browser's globals are replaced and one performer is made, whose constructor hands over the
 * hearer that `ask` calls. What it tells the core lands in `told` in order, its connections in
 * `links`, and its hold on the screen in `awake`. The performer's first state is told while it is
 * made, so tests that look at later inputs skip that one.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { CoreInput } from "../../../src/watch/input.ts";
import type { CoreRequest } from "../../../src/watch/request.ts";
import type { CoreOutput } from "../../../src/watch/watchState.ts";
import { CameraSharePerformer } from "./cameraSharePerformer.ts";

const page = Object.assign(new EventTarget(), { visibilityState: "visible" });
const BACK = { kind: "videoinput", deviceId: "c1", label: "Back" };

/**
 * Gathering is complete from the start, so the answer comes without waiting for candidates. With
 * no transceivers to find, the performer takes its other way and calls addTrack.
 */
class MadeVideoLink {
  iceGatheringState = "complete";
  connectionState = "new";
  localDescription: object | null = null;
  onconnectionstatechange: (() => void) | null = null;
  async setRemoteDescription(): Promise<void> {}
  async setLocalDescription(): Promise<void> {
    this.localDescription = { type: "answer", sdp: "v=0" };
  }
  getTransceivers = () => [];
  addTrack(): void {}
  close(): void {}
}

let told: CoreInput[];
let links: MadeVideoLink[];
let awake: boolean;
/**
 * The tests keep hold of the very track that the performer gets, so they can call the `onended`
 * that it sets there.
 */
let track: { readonly stop: () => void; onended?: () => void };
let ask: (...requests: CoreRequest[]) => Promise<void>;
const stop = vi.fn();
const getUserMedia = vi.fn();
const enumerateDevices = vi.fn();

beforeEach(() => {
  told = [];
  links = [];
  awake = false;
  page.visibilityState = "visible";
  vi.clearAllMocks();
  track = { stop };
  getUserMedia.mockResolvedValue({ getVideoTracks: () => [track], getTracks: () => [track] });
  // The microphone has the same id as the camera, so only the filter on `kind` keeps it out of the
  // list.
  enumerateDevices.mockResolvedValue([BACK, { ...BACK, kind: "audioinput" }]);
  vi.stubGlobal("document", page);
  vi.stubGlobal("navigator", { mediaDevices: { getUserMedia, enumerateDevices } });
  new CameraSharePerformer({
    core: {
      input: (input) => told.push(input),
      onHost(hear) {
        // A timer fires only after the promise callbacks that are already queued and those that
        // they queue, so the mocked steps are through when this returns.
        ask = async (...requests) => {
          hear({ requests } as unknown as CoreOutput);
          await new Promise((resolve) => setTimeout(resolve));
        };
        return () => {};
      },
    },
    wakeLock: {
      set(_, on) {
        awake = on;
      },
    },
    connect: () => {
      const link = new MadeVideoLink();
      links.push(link);
      return link as unknown as RTCPeerConnection;
    },
  });
});

const share = (on: boolean) => ask({ kind: "camera-share", on });
const stream = (op: "open" | "close", id: string) => ask({ kind: "camera-stream", op, id, camera: "c1", offer: "v=0" });

test("the core learns of the cameras, and whether the page is in sight", async () => {
  await share(true);
  page.visibilityState = "hidden";
  page.dispatchEvent(new Event("visibilitychange"));
  const cameras = [{ id: "c1", label: "Back" }];
  expect(told.map(({ on, cameras, process }) => [on, cameras, process])).toEqual([
    [false, [], "off"],
    [true, cameras, "up"],
    [true, cameras, "off"],
  ]);
});

test("switched off while the cameras are looked for, none is shared", async () => {
  // Both requests are in one output, so the second is performed before the first has its list.
  // Only one state follows the one from the constructor.
  await ask({ kind: "camera-share", on: true }, { kind: "camera-share", on: false });
  expect(told.slice(1)).toMatchObject([{ on: false, cameras: [] }]);
});

test("all who watch a camera share one picture, and it is off when the last one leaves", async () => {
  await share(true);
  await stream("open", "s1");
  await stream("open", "s2");
  // The two inputs skipped are the state from the constructor and the one from sharing.
  expect(told.slice(2)).toMatchObject([
    { event: "answer", id: "s1", answer: "v=0" },
    { event: "answer", id: "s2" },
  ]);
  await stream("close", "s1");
  // Two watchers, but the camera was asked for once, and it still runs for s2.
  expect([getUserMedia.mock.calls.length, stop.mock.calls.length, awake]).toEqual([1, 0, true]);
  await stream("close", "s2");
  expect([stop.mock.calls.length, awake]).toEqual([1, false]);
});

test("who watches a camera that is unplugged is told, and the next one gets a new picture", async () => {
  await share(true);
  await stream("open", "s1");
  await stream("open", "s2");
  // One end of the shared track has to reach both streams.
  track.onended?.();
  expect(told.slice(-2)).toMatchObject([
    { event: "closed", id: "s1", error: "camera unavailable" },
    { event: "closed", id: "s2", error: "camera unavailable" },
  ]);
  await stream("open", "s3");
  expect(getUserMedia).toHaveBeenCalledTimes(2);
});

test("a camera that cannot be had, and a connection that breaks, are told", async () => {
  await share(true);
  // Only this one request fails. The next gets the track again, which shows that the failure was
  // not kept for s2.
  getUserMedia.mockRejectedValueOnce(new Error("in use"));
  await stream("open", "s1");
  expect(told.at(-1)).toMatchObject({ event: "closed", id: "s1", error: "camera unavailable" });
  await stream("open", "s2");
  const link = links.at(-1);
  if (link) link.connectionState = "failed";
  link?.onconnectionstatechange?.();
  await new Promise((resolve) => setTimeout(resolve));
  // A broken connection is told without an error, unlike a camera that cannot be had.
  expect(told.at(-1)).toEqual({ kind: "camera", event: "closed", id: "s2" });
  expect(awake).toBe(false);
});
