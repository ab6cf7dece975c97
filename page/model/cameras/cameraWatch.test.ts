import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CameraWatch } from "./cameraWatch.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a camera whose device is gone is said to be out of reach", async () => {
  const link = {
    ...{ iceGatheringState: "complete", localDescription: { sdp: "v=0" }, addTransceiver: () => {} },
    ...{ setLocalDescription: async () => {}, close: vi.fn() },
  };
  const command = vi.fn();
  const cameras = new CameraWatch({ command, watchState: undefined }, () => link as unknown as RTCPeerConnection);
  await cameras.watch("bbbbbbbbbbbb", "c1");
  expect([cameras.status, command.mock.calls]).toMatchObject(["connecting", [[{ type: "crew.camera-watch" }]]]);
  await vi.advanceTimersByTimeAsync(31_000);
  expect(cameras.status).toBe("failed");
  expect(link.close).toHaveBeenCalled();
});
