// The core's map of where the boat lay: fed in every step, kept in the host's store, merged with the crew's.
import { personsDevice } from "../../deviceNames.ts";
import { t } from "../../i18n/index.ts";
import { asText, isRecord, listOf } from "../../json.ts";
import { finiteOrNull, isFiniteNumber } from "../../numbers.ts";
import type { BowFix } from "../anchor/judgedPositions.ts";
import type { SharedAnchor } from "../anchor/sharedAnchor.ts";
import type { CoreHost, IoContext, StepClock } from "../context.ts";
import type { DocCell } from "../crew/document/cell.ts";
import type { Hlc } from "../crew/document/hlc.ts";
import type { CoreCommand, CoreInput } from "../input.ts";
import { storedJson } from "../storedJson.ts";
import { type SwingGrid, type SwingMember, type SwingView, swingSources } from "./swingGrids.ts";
import { type SwingFix, SwingHeat } from "./swingHeat.ts";

const SWING_KV = "swing.heat";

/** What is read here of the crew's document. */
export interface SwingDocument {
  readonly anchor?: DocCell<SharedAnchor | null>;
  readonly members: Readonly<Record<string, SwingDocumentMember>>;
}

export interface SwingDocumentMember {
  readonly id: string;
  readonly joinedAt: Hlc;
  readonly name: DocCell<string>;
  readonly label?: DocCell<string>;
  readonly deviceKind?: DocCell<string>;
  readonly swing?: DocCell<readonly SwingGrid[]>;
}

/** What the map needs of the anchor watch. */
export interface SwingAnchor {
  readonly sharedAnchor: SharedAnchor | null;
  readonly boatBow: BowFix | null;
}

export class CoreSwing {
  private readonly heat: SwingHeat;
  /** Crew mates that a developer made up. */
  private readonly mates = new Map<string, { readonly name: string; readonly heat: SwingHeat }>();
  /** The last view, and what it was made of. */
  private view: SwingView | null = null;
  private madeOf: readonly unknown[] = [];

  constructor(host: Pick<CoreHost, "kvGet">) {
    this.heat = new SwingHeat(storedJson(host, SWING_KV));
  }

  /** What this device says to its crew. */
  get grids(): readonly SwingGrid[] {
    return this.heat.grids;
  }

  binSwing(c: IoContext & StepClock, input: CoreInput, { sharedAnchor, boatBow }: SwingAnchor): void {
    const { heat } = this;
    heat.setAnchor(sharedAnchor);
    const own = input.kind === "fix" && input.source === "gps" ? readFix(input, input.fixTime) : null;
    if (own) heat.fix("own", own);
    if (boatBow) heat.fix("boat", boatBow);
    const seeded = input.cmd?.type === "watch-core.debug-swing" ? input.cmd : null;
    const isOwnSeed = seeded !== null && this.seed(c, seeded, sharedAnchor);
    const said = heat.take(c.m, isOwnSeed);
    if (said) c.kvPut(SWING_KV, JSON.stringify(said));
  }

  /** Answers whether the made-up positions are this device's own. */
  private seed({ m }: StepClock, { fixes, src, by, name }: CoreCommand, anchor: SharedAnchor | null): boolean {
    const source = src === "boat" ? "boat" : "own";
    const id = asText(by);
    let { heat } = this;
    if (id) {
      const mate = this.mates.get(id) ?? { name: asText(name) ?? "", heat: new SwingHeat() };
      this.mates.set(id, mate);
      ({ heat } = mate);
      heat.setAnchor(anchor);
    }
    for (const entry of listOf(fixes)) {
      const fix = isRecord(entry) ? readFix(entry, entry.t) : null;
      if (fix) heat.fix(source, fix);
    }
    if (id) heat.take(m, true);
    return !id;
  }

  /** The same object while nothing changed. `anchor` counts where there is no crew. */
  swingView(doc: SwingDocument | null, selfId: string, anchor: SharedAnchor | null): SwingView | null {
    const set = (doc ? doc.anchor?.v : anchor)?.setAt ?? null;
    const mates: SwingMember[] = Array.from(this.mates, ([id, { name, heat }]) => ({ id, name, swing: heat.grids }));
    const madeOf = [doc, this.grids, set, ...mates.map(({ swing }) => swing)];
    if (madeOf.length === this.madeOf.length && madeOf.every((part, i) => part === this.madeOf[i])) return this.view;
    this.madeOf = madeOf;
    const members = doc ? membersOf(doc) : [{ id: selfId, name: t("core.source.self"), swing: this.grids }];
    this.view = swingSources(set, [...members, ...mates]);
    return this.view;
  }
}

/** In the order in which they joined. */
function membersOf({ members }: SwingDocument): SwingMember[] {
  return Object.values(members)
    .sort((a, b) => a.joinedAt.wall - b.joinedAt.wall || (a.id < b.id ? -1 : 1))
    .map(({ id, name, label, deviceKind, swing }) => ({
      id,
      name: personsDevice(name.v, label?.v, deviceKind?.v),
      swing: swing?.v ?? null,
    }));
}

function readFix({ lat, lon, acc }: Readonly<Record<string, unknown>>, time: unknown): SwingFix | null {
  if (!isFiniteNumber(time) || !isFiniteNumber(lat) || !isFiniteNumber(lon)) return null;
  return { t: time, lat, lon, acc: finiteOrNull(acc) };
}
