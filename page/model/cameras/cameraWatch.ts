// Watches a camera that another device of the crew shares: one at a time.
import { crewDeviceNames } from "../../../src/deviceNames.ts";
import { t } from "../../../src/i18n/index.ts";
import type { CameraEnd, CameraSignal, CrewView } from "../../../src/watch/crew/crewView.ts";
import type { OfferedCamera } from "../../../src/watch/crew/document/crewDoc.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { type Connect, videoLink, wholeDescription } from "./videoLink.ts";

/** A device that is not there answers nothing. The camera's own has 20 s to start it. */
const PICTURE_MS = 30_000;
/** A connection tells only after ten seconds that the other device is gone. Its pictures stop at once. */
const LOOK_MS = 1000;
/**
 * With a look each second, a picture that stops is noticed after about three.
 */
const STILL_LOOKS = 3;

/**
 * "connecting" also stands for a picture that has stopped for now, not only for the first wait.
 */
export type CameraStatus = "none" | "connecting" | "playing" | CameraEnd;

export interface CameraSource {
  /** The device that shares them. */
  readonly peerId: string;
  /** The device's: one person may share several. */
  readonly name: string;
  readonly cameras: readonly OfferedCamera[];
  /** The page of that device is hidden. */
  readonly paused: boolean;
}

interface Watched {
  readonly id: string;
  readonly peerId: string;
  readonly camera: string;
  readonly connection: RTCPeerConnection;
}

/**
 * Each watch makes its own `Watched`, and whatever comes late compares it with the current one and
 * does nothing if another took its place. `is` sets the status and tells the listeners. `end`
 * closes the connection but keeps the choice, which only `unwatch` clears.
 */
export class CameraWatch {
  private readonly core: Pick<CoreHandle, "command" | "watchState">;
  private readonly connect: Connect;
  private readonly changes = new Listeners<void>();
  private watched: Watched | null = null;
  private now: CameraStatus = "none";
  private shown: MediaStream | null = null;
  private looking: ReturnType<typeof setInterval> | undefined;
  /**
   * The last signal taken, and the start of the core that counted it.
   */
  private seen: { readonly startId: string; readonly n: number } = { startId: "", n: 0 };

  constructor(core: Pick<CoreHandle, "command" | "watchState">, connect = videoLink) {
    this.core = core;
    this.connect = connect;
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  get cameraSources(): readonly CameraSource[] {
    const crew = this.core.watchState?.crew;
    if (!crew) return [];
    const names = crewDeviceNames(crew.members, null);
    // Members without cameras are left out. The names here replace those in the spread `camera`,
    // so `cameras` has to come after it.
    return crew.members.flatMap(({ id, camera }) =>
      camera && camera.cameras.length > 0
        ? [{ peerId: id, name: names.get(id) ?? "", ...camera, cameras: camera.cameras.map(namedHere) }]
        : [],
    );
  }

  get status(): CameraStatus {
    return this.now;
  }

  /** Null until a picture comes. */
  get stream(): MediaStream | null {
    return this.shown;
  }

  get watching(): Pick<Watched, "peerId" | "camera"> | null {
    return this.watched;
  }

  async watch(peerId: string, camera: string): Promise<void> {
    this.unwatch();
    const connection = this.connect({});
    // A new id for each try, so a late answer to an earlier try at the same camera is not taken
    // for this one.
    const watched = { id: crypto.randomUUID(), peerId, camera, connection };
    this.watched = watched;
    this.is("connecting");
    // Must come before the description is made, or the offer would ask for no video.
    connection.addTransceiver("video", { direction: "recvonly" });
    connection.ontrack = ({ track, streams }) => {
      if (this.watched !== watched) return;
      // A track may come without a stream, and then gets one of its own.
      this.shown = streams[0] ?? new MediaStream([track]);
      this.changes.tell();
    };
    connection.onconnectionstatechange = () => {
      if (this.watched !== watched) return;
      const { connectionState } = connection;
      if (connectionState === "connected") {
        // `timer` is declared further down, but this runs only on a later event, when it is set.
        clearTimeout(timer);
        this.is("playing");
        this.followPicture(watched);
      } else if (connectionState === "failed") this.end("failed");
      // The last picture stands still.
      else if (connectionState === "disconnected") this.is("connecting");
    };
    // Runs from before the offer is made, so gathering counts towards it. Once connected it is
    // cleared, and a later break does not start it again.
    const timer = setTimeout(() => {
      if (this.watched === watched && this.now === "connecting") this.end("failed");
    }, PICTURE_MS);
    // A description that fails is treated like an empty one.
    const offer = await wholeDescription(connection).catch(() => "");
    if (this.watched !== watched) return;
    if (offer === "") {
      this.end("failed");
      return;
    }
    this.core.command({ type: "crew.camera-watch", to: peerId, id: watched.id, camera, offer });
  }

  unwatch(): void {
    const { watched } = this;
    if (!watched) return;
    this.core.command({ type: "crew.camera-unwatch", to: watched.peerId, id: watched.id });
    // `end` needs `watched` to close its connection, so that is cleared afterwards.
    this.end("none");
    this.watched = null;
  }

  /** After each change of the crew's view. */
  sync({ startId, signals }: CrewView): void {
    // A core that started anew counts afresh. If 5 was seen from the one before, its signal 1
    // would otherwise pass for old.
    if (startId !== this.seen.startId) this.seen = { startId, n: 0 };
    const news = signals.filter(({ n }) => n > this.seen.n);
    // Counts on the signals being in rising order of `n`.
    const last = news.at(-1);
    if (!last) return;
    // Noted before they are taken: taking one may tell listeners, and a sync from there would find
    // the same signals again.
    this.seen = { startId, n: last.n };
    for (const signal of news) this.take(signal);
    // One command covers all up to `n`, also those that were for no current watch.
    this.core.command({ type: "crew.signals-seen", n: last.n });
  }

  private take({ from, signal }: CameraSignal): void {
    const { watched } = this;
    if (!watched || watched.peerId !== from || watched.id !== signal.id) return;
    if (signal.t === "cam-close") {
      this.end(signal.why);
      return;
    }
    // An answer that does not fit ends the watch, unless another has begun meanwhile.
    watched.connection.setRemoteDescription({ type: "answer", sdp: signal.answer }).catch(() => {
      if (this.watched === watched) this.end("failed");
    });
  }

  private followPicture(watched: Watched): void {
    const { connection } = watched;
    let frames = 0;
    let stillLooks = 0;
    const look = async () => {
      const now = framesIn(await connection.getStats());
      // The watch or the connection may have changed while the numbers were fetched.
      if (this.watched !== watched || connection.connectionState !== "connected") return;
      // The count is a running total, so only growth means new pictures. Totals of 150, 150, 150,
      // 150 give 0, 1, 2, 3, and the last makes it "connecting".
      stillLooks = now > frames ? 0 : stillLooks + 1;
      frames = now;
      const status = stillLooks < STILL_LOOKS ? "playing" : "connecting";
      // Listeners hear of changes only, not of each look.
      if (status !== this.now) this.is(status);
    };
    // Each return of the connection comes here again, and two intervals must not run side by side.
    clearInterval(this.looking);
    this.looking = setInterval(() => void look().catch(() => {}), LOOK_MS);
  }

  /** What was watched stays chosen, so that the user can try again. */
  private end(status: CameraStatus): void {
    clearInterval(this.looking);
    this.watched?.connection.close();
    // Cleared before `is` tells the listeners, so they no longer find the old picture.
    this.shown = null;
    this.is(status);
  }

  private is(status: CameraStatus): void {
    this.now = status;
    this.changes.tell();
  }
}

/**
 * Adds up what all incoming streams have received. Entries of other types, or without a frame
 * count, add nothing.
 */
const framesIn = (stats: RTCStatsReport): number =>
  [...stats.values()].reduce(
    (sum, { type, framesReceived = 0 }) => sum + (type === "inbound-rtp" ? framesReceived : 0),
    0,
  );

/** The device that shares it names it in its own language. */
function namedHere({ id, facing }: OfferedCamera, i: number): OfferedCamera {
  // Numbers start at one: the camera at place 0 is number 1.
  if (facing === undefined) return { id, label: t("crewCore.camera.numbered", { n: i + 1 }) };
  return { id, facing, label: t(`crewCore.camera.${facing}`) };
}
