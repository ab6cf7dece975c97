// Offers this device's cameras to the crew, and signals their streams. The pictures go from device to device.
import { t } from "../../../i18n/index.ts";
import { asText, isRecord, listOf, recordOf } from "../../../json.ts";
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput, HostPower } from "../../input.ts";
import type { CameraEnd, CameraShareView, CameraSignal } from "../crewView.ts";
import type { CameraCell, OfferedCamera } from "../document/crewDoc.ts";
import type { Vault } from "../identity/vault.ts";
import { privateCandidatesOnly } from "./privateCandidates.ts";

/** Streams that this device sends at once. */
const STREAMS_MAX = 4;
const CAMERAS_KEPT = 8;
/** How long the host has to answer an offer. */
const ANSWER_MS = 20_000;
/** A process that dies twice within this waits for the app. */
const DEATH_RETRY_MS = 60_000;
const SDP_MAX = 12_000;
const ERROR_MAX = 120;
const ID = /^[\w.-]{1,64}$/;

const isId = (value: unknown): value is string => typeof value === "string" && ID.test(value);
const isSdp = (value: unknown): value is string => typeof value === "string" && value.length <= SDP_MAX;

const ENDS: readonly CameraEnd[] = ["not-shared", "paused", "busy", "failed", "gone"];

type CamBody =
  | { readonly t: "watch"; readonly id: string; readonly cam: string; readonly sdp: string }
  | { readonly t: "answer"; readonly id: string; readonly sdp: string }
  /** Without a reason: the viewer has seen enough. */
  | { readonly t: "close"; readonly id: string; readonly why?: CameraEnd };

/** To one member. */
export type SendCam = (c: CrewStepContext, to: string, body: CamBody) => void;

interface HostFacts {
  /** The host holds the share. */
  readonly on: boolean;
  readonly cameras: readonly OfferedCamera[];
  /** Of its streaming process. */
  readonly process: "up" | "starting" | "off";
}

/** What the host can share now. */
interface Judged {
  readonly on: boolean;
  readonly cameras: readonly OfferedCamera[];
  readonly problem: CameraShareView["problem"];
}

interface Stream {
  readonly to: string;
  readonly camera: string;
  /** Monotonic ms; null once the host has answered. */
  readonly answerBy: number | null;
}

export class CameraShare {
  private readonly vault: Vault;
  private readonly send: SendCam;
  /** Null before the host has said anything. */
  private facts: HostFacts | null = null;
  private judged: Judged | null = null;
  /** The host's power record; null where it has none. */
  private front: boolean | null = null;
  private foreground: boolean | null = null;
  /** The app or the service came forward: a share that waits for that may start. */
  private cameForward = false;
  /** What the host was last asked to hold; null when that is to be asked again. */
  private asked: boolean | null = null;
  /** It was switched on where there is no camera, and so is off again. */
  private refused = false;
  /** Sent by this device, by their ids. */
  private readonly streams = new Map<string, Stream>();
  private diedAt: number | null = null;
  /** The stream asked of each member. */
  private readonly watching = new Map<string, string>();

  constructor(vault: Vault, send: SendCam) {
    this.vault = vault;
    this.send = send;
  }

  // ---- the owner's choice

  setShare(c: CrewStepContext, on: boolean): void {
    this.refused = false;
    this.vault.update(c, { cameraShare: on });
  }

  private get wanted(): boolean {
    return this.vault.self.cameraShare;
  }

  get view(): CameraShareView {
    const { wanted: on, judged } = this;
    const held = on && judged?.on ? judged : null;
    return {
      on,
      cameras: held?.cameras ?? [],
      problem: this.refused ? "no-camera" : (held?.problem ?? null),
      waiting: on && this.asked === true && held === null,
    };
  }

  /** For this device's entry; null: it offers nothing. Undefined: the host has not said yet, and what stands stays. */
  get cell(): CameraCell | null | undefined {
    if (!this.wanted) return null;
    if (!this.judged?.on) return undefined;
    const { cameras, problem } = this.judged;
    return cameras.length === 0 ? null : { cameras, paused: problem === "open-app" };
  }

  /** It waits for the app to be opened. */
  get needsApp(): boolean {
    return this.judged?.on === true && this.judged.problem === "open-app";
  }

  // ---- the host

  /** `others`: the other members; null in no crew. */
  sync(c: CrewStepContext, others: readonly string[] | null): void {
    for (const [id, { to, camera, answerBy }] of this.streams) {
      if (!others?.includes(to)) this.endStream(c, id);
      else if (!this.canStream(camera)) this.endStream(c, id, this.closedWhy);
      else if (answerBy !== null && c.m >= answerBy) {
        c.log("crew-camera", { action: "stream-closed", id, error: "the camera did not answer" });
        this.endStream(c, id, "failed");
      }
    }
    for (const member of this.watching.keys()) if (!others?.includes(member)) this.watching.delete(member);
    const wanted = this.wanted && others !== null;
    if (wanted !== this.asked) this.ask(c, wanted);
    else if (this.cameForward && this.facts?.on && this.facts.process === "off") this.ask(c, true);
    this.cameForward = false;
  }

  private ask(c: CrewStepContext, on: boolean): void {
    this.asked = on;
    c.request({ kind: "camera-share", on });
  }

  power({ front, foreground }: HostPower): void {
    const isRisen = (now: unknown, before: boolean | null) => now === true && before !== true;
    if (isRisen(front, this.front) || isRisen(foreground, this.foreground)) this.cameForward = true;
    this.front = typeof front === "boolean" ? front : null;
    this.foreground = typeof foreground === "boolean" ? foreground : null;
  }

  due(): number | null {
    const answers = [...this.streams.values()].flatMap(({ answerBy }) => answerBy ?? []);
    return answers.length === 0 ? null : Math.min(...answers);
  }

  /** A "camera" input. */
  hostInput(c: CrewStepContext, input: CoreInput): void {
    const { event, id } = input;
    if (event === "state") this.takeFacts(c, input);
    const stream = typeof id === "string" ? this.streams.get(id) : undefined;
    if (!stream || typeof id !== "string") return;
    if (event === "answer") {
      this.streams.set(id, { ...stream, answerBy: null });
      const { answer } = input;
      if (isSdp(answer)) this.send(c, stream.to, { t: "answer", id, sdp: privateCandidatesOnly(answer) });
    } else if (event === "closed") {
      const error = asText(input.error)?.slice(0, ERROR_MAX) ?? null;
      c.log("crew-camera", { action: "stream-closed", id, error });
      this.streams.delete(id);
      this.send(c, stream.to, { t: "close", id, why: "failed" });
    }
  }

  private takeFacts(c: CrewStepContext, { on, cameras, process, ended }: CoreInput): void {
    const facts: HostFacts = {
      on: on === true,
      cameras: listOf(cameras).flatMap(readCamera).slice(0, CAMERAS_KEPT),
      process: process === "up" || process === "starting" ? process : "off",
    };
    this.facts = facts;
    if (ended === "refused") {
      this.judge(c, facts.on && (facts.cameras.length > 0 ? "open-app" : "no-camera"), "refused");
    } else if (ended === "died") {
      this.judge(c, facts.on && "open-app", "died");
    } else if (!facts.on || facts.cameras.length === 0) {
      this.judge(c, facts.on && "no-camera");
    } else if (facts.process === "up") {
      this.judge(c, null);
    } else if (facts.process === "off" && this.foreground !== false) {
      // Only an app in front may start the process; what the host says next decides.
      if (this.front === true) c.request({ kind: "camera-share", on: true, start: true });
      else this.judge(c, "open-app");
    }
  }

  /** `problem`: false when the host does not hold the share. `ended`: how its process did. */
  private judge(c: CrewStepContext, problem: Judged["problem"] | false, ended?: "refused" | "died"): void {
    const on = problem !== false;
    const cameras = (on && problem !== "no-camera" && this.facts?.cameras) || [];
    this.judged = { on, cameras, problem: problem || null };
    c.log("crew-camera", { action: "host", on, cameras: cameras.length, problem: this.judged.problem });
    if (ended) for (const id of this.streams.keys()) this.endStream(c, id, "failed");
    if (ended === "died") this.retryDead(c);
    if (on !== this.asked) {
      this.asked = null;
    } else if (problem === "no-camera" && this.wanted) {
      this.vault.update(c, { cameraShare: false });
      this.refused = true;
    }
  }

  private retryDead(c: CrewStepContext): void {
    const isFirst = this.diedAt === null || c.m - this.diedAt > DEATH_RETRY_MS;
    this.diedAt = c.m;
    if (isFirst && this.asked === true && this.wanted) this.ask(c, true);
  }

  // ---- streams of this device

  private canStream(camera: string): boolean {
    const { judged } = this;
    return this.wanted && judged?.on === true && !judged.problem && judged.cameras.some(({ id }) => id === camera);
  }

  private get closedWhy(): CameraEnd {
    return this.wanted && this.needsApp ? "paused" : "not-shared";
  }

  /** `why`: told to the viewer. */
  private endStream(c: CrewStepContext, id: string, why?: CameraEnd): void {
    const stream = this.streams.get(id);
    if (!stream) return;
    this.streams.delete(id);
    c.request({ kind: "camera-stream", op: "close", id });
    if (why) this.send(c, stream.to, { t: "close", id, why });
  }

  private openStream(c: CrewStepContext, to: string, id: string, camera: string, offer: string): void {
    if (this.streams.has(id)) return;
    // A viewer watches one stream at a time from one device.
    for (const [other, stream] of this.streams) if (stream.to === to) this.endStream(c, other);
    if (!this.canStream(camera)) {
      this.send(c, to, { t: "close", id, why: this.closedWhy });
    } else if (this.streams.size >= STREAMS_MAX) {
      this.send(c, to, { t: "close", id, why: "busy" });
    } else {
      this.streams.set(id, { to, camera, answerBy: c.m + ANSWER_MS });
      c.log("crew-camera", { action: "stream", id, to, camera, streams: this.streams.size });
      c.request({ kind: "camera-stream", op: "open", id, to, camera, offer: privateCandidatesOnly(offer) });
    }
  }

  // ---- what comes from members

  /** A "cam" item. Answers what the page is to know of it. */
  frame(c: CrewStepContext, from: string, body: unknown): CameraSignal["signal"] | null {
    const { t: kind, id, cam, sdp, why } = recordOf(body);
    if (!isId(id)) return null;
    if (kind === "watch") {
      if (isSdp(sdp)) this.openStream(c, from, id, asText(cam) ?? "", sdp);
      return null;
    }
    const isWatched = this.watching.get(from) === id;
    if (kind === "answer") return isWatched && isSdp(sdp) ? { t: "cam-answer", id, answer: sdp } : null;
    if (kind !== "close") return null;
    if (this.streams.get(id)?.to === from) this.endStream(c, id);
    if (!isWatched) return null;
    this.watching.delete(from);
    return { t: "cam-close", id, why: ENDS.find((known) => known === why) ?? "gone" };
  }

  // ---- what this device watches

  watch(c: CrewStepContext, to: string, streamId: string, camera: string, offer: string): void {
    if (!isId(streamId) || !isSdp(offer)) return;
    this.watching.set(to, streamId);
    this.send(c, to, { t: "watch", id: streamId, cam: camera, sdp: offer });
  }

  unwatch(c: CrewStepContext, to: string, streamId: string): void {
    if (this.watching.get(to) === streamId) this.watching.delete(to);
    if (isId(streamId)) this.send(c, to, { t: "close", id: streamId });
  }
}

const FACING: readonly (readonly ["back" | "front", RegExp])[] = [
  ["back", /back|rear|environment/i],
  ["front", /front|user|selfie/i],
];

/** A camera of the host's list, by its place there. What hosts call them is for no crew: they are named by what they face. */
function readCamera(entry: unknown, i: number): readonly OfferedCamera[] {
  if (!isRecord(entry) || !isId(entry.id)) return [];
  const label = asText(entry.label) ?? "";
  const told = FACING.find(([side]) => side === entry.facing) ?? FACING.find(([, words]) => words.test(label));
  if (!told) return [{ id: entry.id, label: t("crewCore.camera.numbered", { n: i + 1 }) }];
  const [facing] = told;
  return [{ id: entry.id, label: t(`crewCore.camera.${facing}`), facing }];
}
