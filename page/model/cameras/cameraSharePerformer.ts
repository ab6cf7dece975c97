// Shares this device's cameras as the watch core asks for it: lists them, and sends one to each who watches.
import { asText } from "../../../src/json.ts";
import type { CoreRequest } from "../../../src/watch/request.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { WakeLockKeeper } from "../../platform/wakeLockKeeper.ts";
import { type Connect, videoLink, wholeDescription } from "./videoLink.ts";

/**
 * Told both when the camera cannot be started and when its track ends later.
 */
const UNAVAILABLE = "camera unavailable";

interface Camera {
  readonly id: string;
  readonly label: string;
}

interface Stream {
  readonly camera: string;
  readonly connection: RTCPeerConnection;
}

export interface CameraShareParts {
  readonly core: Pick<CoreHandle, "input" | "onHost">;
  readonly wakeLock: Pick<WakeLockKeeper, "set">;
  readonly connect?: Connect;
}

/**
 * Requests are started in order and not awaited, so several may be under way at once. Whatever
 * waits checks afterwards whether it still counts: `share` by its number, `open` by its
 * connection. `streams` says who watches, and `release` brings the running cameras and the wake
 * lock in line with it.
 */
export class CameraSharePerformer {
  private readonly parts: CameraShareParts;
  private isOn = false;
  /** Of the last request to share: what an earlier one finds out counts no more. */
  private asked = 0;
  /** Null until they are known. */
  private cameras: readonly Camera[] | null = [];
  private readonly streams = new Map<string, Stream>();
  /** By camera: all who watch it share one picture. */
  private readonly capturing = new Map<string, Promise<MediaStream | null>>();

  constructor(parts: CameraShareParts) {
    this.parts = parts;
    parts.core.onHost(({ requests }) => {
      for (const request of requests) this.perform(request);
    });
    document.addEventListener("visibilitychange", () => {
      // While the list is being looked for, nothing is told here: `share` tells the state once it
      // has it.
      if (this.isOn && this.cameras) this.tellState();
    });
    this.tellState();
  }

  private perform({ kind, op, on, id, camera, offer }: CoreRequest): void {
    if (kind === "camera-share") void this.share(on === true);
    if (kind !== "camera-stream" || typeof id !== "string") return;
    if (op === "open") void this.open(id, asText(camera) ?? "", asText(offer) ?? "");
    else if (op === "close") this.close(id);
  }

  private tellState(): void {
    const { isOn, cameras } = this;
    const isSeen = document.visibilityState !== "hidden";
    this.parts.core.input({
      kind: "camera",
      event: "state",
      on: isOn,
      cameras,
      process: isOn && isSeen ? "up" : "off",
    });
  }

  /**
   * Each call takes a number, and one that finds a higher number after its wait tells nothing. On
   * and then off at once: the first has 1, the second makes it 2 and tells an empty list directly,
   * and the list found for 1 is dropped.
   */
  private async share(on: boolean): Promise<void> {
    this.asked += 1;
    const { asked } = this;
    this.isOn = on;
    this.cameras = null;
    if (!on) for (const id of [...this.streams.keys()]) this.close(id);
    const cameras = on ? await listCameras() : [];
    if (asked !== this.asked) return;
    this.cameras = cameras;
    this.tellState();
  }

  private async open(id: string, camera: string, offer: string): Promise<void> {
    // An id that is opened again replaces its former connection.
    this.close(id);
    const connection = (this.parts.connect ?? videoLink)({});
    // Compares the connection and not just the id, since the same id may have been opened anew
    // during a wait.
    const isHeld = () => this.streams.get(id)?.connection === connection;
    // Must come before `capture`: that calls `release`, which would drop a camera that no stream
    // in the map names.
    this.streams.set(id, { camera, connection });
    connection.onconnectionstatechange = () => {
      const { connectionState } = connection;
      if (isHeld() && (connectionState === "failed" || connectionState === "closed")) this.ended(id);
    };
    try {
      await connection.setRemoteDescription({ type: "offer", sdp: offer });
      const stream = await this.capture(camera);
      const [track] = stream?.getVideoTracks() ?? [];
      // Asked before the track is looked at, so that a stream closed during the wait is not
      // reported as a failure.
      if (!isHeld()) return;
      if (!stream || !track) throw new Error(UNAVAILABLE);
      const asked = connection.getTransceivers().find(({ receiver }) => receiver.track.kind === "video");
      if (asked) {
        // A transceiver that came with an offer only receives by default. Without this the answer
        // would promise no picture.
        asked.direction = "sendonly";
        await asked.sender.replaceTrack(track);
      } else connection.addTrack(track, stream);
      const answer = await wholeDescription(connection);
      if (isHeld()) this.parts.core.input({ kind: "camera", event: "answer", id, answer });
    } catch (error) {
      if (isHeld()) this.ended(id, error instanceof Error ? error.message : String(error));
    }
  }

  /** By itself: the core does not know yet. */
  private ended(id: string, error?: string): void {
    // Closed first, so the camera is already let go when the core hears of it.
    this.close(id);
    this.parts.core.input({ kind: "camera", event: "closed", id, ...(error !== undefined && { error }) });
  }

  /** Unplugged, or no longer allowed: its last picture would stand with those who watch as if it were live. */
  private lost(camera: string): void {
    for (const [id, stream] of [...this.streams]) if (stream.camera === camera) this.ended(id, UNAVAILABLE);
  }

  private close(id: string): void {
    const stream = this.streams.get(id);
    // Taken out before the connection closes and before `release` counts who still watches. An id
    // that is not there does no harm.
    this.streams.delete(id);
    stream?.connection.close();
    this.release();
  }

  /**
   * Keeps the promise and not the stream, so a second watcher who comes while the camera starts
   * waits for the same one. It gives null on failure and does not reject.
   */
  private capture(camera: string): Promise<MediaStream | null> {
    const known = this.capturing.get(camera);
    if (known) return known;
    // The camera must be this one, or the request fails; the size is only a wish.
    const video = { deviceId: { exact: camera }, width: { ideal: 1280 }, height: { ideal: 720 } };
    const capture = navigator.mediaDevices.getUserMedia({ video, audio: false }).then(
      (stream) => {
        // A track that is stopped by `release` fires no `ended`, so this hears only of ends from
        // outside.
        for (const track of stream.getVideoTracks()) track.onended = () => this.lost(camera);
        return stream;
      },
      () => {
        // The next one who watches asks again.
        if (this.capturing.get(camera) === capture) this.capturing.delete(camera);
        // The failed camera has left the map, so the wake lock may have to go too.
        this.release();
        return null;
      },
    );
    this.capturing.set(camera, capture);
    // Sets the wake lock while the camera is still starting.
    this.release();
    return capture;
  }

  /** A camera that nobody watches is off. */
  private release(): void {
    const used = new Set([...this.streams.values()].map(({ camera }) => camera));
    for (const [camera, capture] of this.capturing) {
      if (used.has(camera)) continue;
      this.capturing.delete(camera);
      // A camera let go before it has started is stopped as soon as it has.
      void capture.then((stream) => {
        for (const track of stream?.getTracks() ?? []) track.stop();
      });
    }
    this.parts.wakeLock.set("crew-camera", this.capturing.size > 0);
  }
}

/** Browsers name cameras only to a page that may use them: it asks once, and lets the camera go again. */
async function listCameras(): Promise<readonly Camera[]> {
  const { mediaDevices } = navigator;
  const list = async () => (await mediaDevices.enumerateDevices()).filter(({ kind }) => kind === "videoinput");
  try {
    let found = await list();
    // An empty id means that the page may not use cameras yet.
    if (found.some(({ deviceId }) => deviceId === "")) {
      const stream = await mediaDevices.getUserMedia({ video: true });
      for (const track of stream.getTracks()) track.stop();
      found = await list();
    }
    return found.map(({ deviceId: id, label }) => ({ id, label })).filter(({ id }) => id !== "");
  } catch {
    // A refusal counts as having no cameras: sharing is then on with an empty list.
    return [];
  }
}
