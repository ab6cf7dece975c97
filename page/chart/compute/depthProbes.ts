// The way to whoever judges depths and anchorages, and the probes of single points that are under way.
import type { LowConfidenceAnswer, ProbeAnswer, ProbeRequest } from "../../../src/compute/anchoring/depthProbe.ts";
import type { ComputeWorkerAnswer, ComputeWorkerMessage } from "../../../src/compute/computeMessages.ts";
import type { LatLon } from "../../../src/geo.ts";
import { isPositiveNumber } from "../../../src/numbers.ts";
import type { TideState } from "../../../src/tide/tideModel.ts";
import type { Release } from "../../../storage/listeners.ts";

/** Whoever answers: the compute worker, or something in its place. */
export interface ComputePort {
  post(message: ComputeWorkerMessage<MessagePort>, transfer?: Transferable[]): void;
  onMessage(hear: (answer: ComputeWorkerAnswer) => void): Release;
}

/** What a probe is for: a tapped spot, the readout of the boat, a proposed anchor, a drop, or a berth stern to. */
type ProbeKind = "tap" | "hud" | "anchor" | "drop" | "stern";

/** What is done now goes by the tide of the present, though the view may show a later one. */
const OF_PRESENT: ReadonlySet<ProbeKind> = new Set(["anchor", "drop", "stern"]);

type ProbeFields = Omit<ProbeRequest, "type" | "id">;

interface AskedProbe {
  readonly id: number;
  readonly boat: string | undefined;
  /** Null once it was answered. */
  hear: ((answer: ProbeAnswer) => void) | null;
  /** It was answered without the charts it needs. */
  isLacking: boolean;
  readonly again: () => void;
}

interface AskedSurface {
  readonly id: number;
  readonly hear: (answer: LowConfidenceAnswer) => void;
}

/** A newer probe takes the place of an earlier one for the same purpose, which is then never answered. */
export class DepthProbes {
  private readonly port: Pick<ComputePort, "post">;
  private readonly asked = new Map<ProbeKind, AskedProbe>();
  private readonly tideNow: () => TideState | null;
  private readonly surfaces = new Map<object, AskedSurface>();
  private id = 0;

  /** `tideNow`: of the view. */
  constructor(port: Pick<ComputePort, "post">, tideNow: () => TideState | null = () => null) {
    this.port = port;
    this.tideNow = tideNow;
  }

  /** Of this page, rising: one number names one probe, also those that are answered without the worker. */
  nextId(): number {
    this.id += 1;
    return this.id;
  }

  /** `again` asks anew, for its own place and time: depths that were missing can be had, or the answer was lost. */
  ask(kind: ProbeKind, fields: ProbeFields, hear: (answer: ProbeAnswer) => void, again: () => void): void {
    const id = this.nextId();
    this.asked.set(kind, { id, boat: fields.boat, hear, isLacking: false, again });
    const tide = OF_PRESENT.has(kind) && fields.boat === undefined ? this.tideNow() : null;
    this.port.post({ type: "probe", id, ...(tide && { tide }), ...fields });
  }

  /** Nobody wants its answer any more. */
  drop(kind: ProbeKind): void {
    this.asked.delete(kind);
  }

  take(answer: ProbeAnswer): void {
    const probe = [...this.asked.values()].find(({ id }) => id === answer.id);
    const { hear } = probe ?? {};
    if (!probe || !hear) return;
    probe.hear = null;
    probe.isLacking = !answer.known || answer.warning !== undefined;
    hear(answer);
  }

  /** What the view's depths say of a spot, and how certain they are. Each asker has one question open, the newest. */
  askSurface(asker: object, { lon, lat }: LatLon, hear: (answer: LowConfidenceAnswer) => void): void {
    const id = this.nextId();
    this.surfaces.set(asker, { id, hear });
    this.port.post({ type: "lowconf-at", id, lon, lat });
  }

  dropSurface(asker: object): void {
    this.surfaces.delete(asker);
  }

  takeSurface(answer: LowConfidenceAnswer): void {
    const asked = [...this.surfaces].find(([, { id }]) => id === answer.id);
    if (!asked) return;
    const [asker, { hear }] = asked;
    this.surfaces.delete(asker);
    hear(answer);
  }

  /** The window of a boat was built, or failed: what was asked about her may have an answer now. */
  windowChanged(boat: string): void {
    this.askAgain((probe) => probe.boat === boat);
  }

  /** Chart tiles that could not be read can be had again. */
  tilesReachable(): void {
    this.askAgain(({ isLacking }) => isLacking);
  }

  /** The worker was started anew: what it was asked is lost. */
  workerRestarted(): void {
    this.askAgain(({ hear, isLacking }) => hear !== null || isLacking);
  }

  private askAgain(isWanted: (probe: AskedProbe) => boolean): void {
    for (const probe of [...this.asked.values()]) if (isWanted(probe)) probe.again();
  }
}

/** The depth of the water now at a place, metres; null where none is known. `tide`: null for the view's own. */
export function chartDepthProbe(
  probes: DepthProbes,
  kind: "drop" | "stern",
  { lon, lat }: LatLon,
  tide: TideState | null,
  hear: (depthM: number | null) => void,
): void {
  const ask = () =>
    probes.ask(
      kind,
      { lon, lat, ...(tide && { tide }) },
      ({ inGrid, known, water, currentDepth }) =>
        hear(inGrid && known && water && isPositiveNumber(currentDepth) ? currentDepth : null),
      ask,
    );
  ask();
}
