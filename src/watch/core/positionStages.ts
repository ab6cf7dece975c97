// The stages that find out where the boat is: instruments, land, the position of all sources, the track's tag.
import { crewDeviceNames } from "../../deviceNames.ts";
import type { LatLon } from "../../geo.ts";
import { UNLOCK_HOLD_MS } from "../../position/quietFix.ts";
import { sourceLabel } from "../anchor/anchorSource.ts";
import type { CrewView } from "../crew/crewView.ts";
import { parseOwnFix } from "../positionSource.ts";
import { always, clocked, type Stage } from "./stage.ts";

/**
 * Stages speak to each other through fields on the step: select writes step.selection, which
 * barometer and position read, and position writes step.positions, which judged and trackFix read.
 * A stage moved ahead of its source would work with what the frame held before.
 */
export const positionStages = {
  track: clocked([], ({ track }, { input, crew }) => {
    track.step(input, crew.doc);
  }),

  crewForConsumers: always([], ({ instruments }, step) => {
    // The view is replaced on the step itself, so whatever reads step.crewView later gets the
    // consumers' version.
    if (step.crewView) step.crewView = instruments.consumerCrew(step.crewView);
  }),

  select: clocked([], ({ instruments, anchor }, step, _, c) => {
    const selection = instruments.step(step.coreInput, step.crewView, step.logs);
    step.selection = anchor.ofBoat(c, selection, instruments.receivers);
  }),

  barometerAnswer: always([], ({ barometer }, { input }) => {
    if (input.kind === "barometer") barometer.answered(input.none === true);
  }),

  barometer: clocked([], ({ barometer, track }, { selection, requests, crew }, _, c) => {
    const { pressure } = selection.snapshot;
    // A pressure from any source but BARO makes this false; barometer.step is still called then,
    // with false, so that it hears of the change.
    const isOwnToGive = pressure === undefined || pressure.source === "BARO";
    barometer.step(c, isOwnToGive && track.recording(crew.doc), requests);
  }),

  land: clocked(
    [],
    ({ release, land, position }, { coreInput, crewView }, _, c) => {
      release.step(c, coreInput);
      // A fix in this very input goes before the one that position holds, which serves for all
      // other inputs.
      const own = parseOwnFix(coreInput, c.t) ?? position.ownFix;
      land.step(c, coreInput, landFocus(own, crewView, position.aboard.view.boat));
    },
    { kind: "land-error" },
  ),

  position: always([], ({ position, depth, anchor, instruments, land }, step, core, c) => {
    const { source } = anchor;
    // Without a clock both fixesFlowing and instruments are false. With one, the screen must have
    // been on for UNLOCK_HOLD_MS or longer, measured on c.m and not on wall time.
    step.positions = position.step(
      step.coreInput,
      step.selection.snapshot,
      step.crewView,
      source.kind === "device" ? source.id : null,
      {
        fixesFlowing: core.screenOn && c !== null && c.m - core.screenOnAtM >= UNLOCK_HOLD_MS,
        window: depth.heldDepthWindow,
        instruments: c !== null && instruments.heard(c.t),
        anchor: anchor.circle,
        land,
      },
    );
  }),

  tag: always([], ({ track, position }, step, _, c) => {
    const { aboard } = position;
    step.aboardTag = track.observe(aboard, aboard.view.boat?.stopped === true);
    if (c !== null && step.aboardTag === true && step.coreInput.kind === "fix") {
      track.taggedAboard(step.coreInput.fixTime, step.crew.doc);
    }
  }),

  sourceName: always([], ({ anchor }, step) => {
    const members = step.crewView?.members ?? [];
    const nameOf = (id: string) => crewDeviceNames(members, step.crew.selfId).get(id) ?? "";
    step.sourceName = sourceLabel(anchor.source, nameOf);
  }),

  /** Where the boat was last known to lie is judged only by a device that left her there. */
  judged: always([], ({ position }, step) => {
    const { boatPosition } = step.positions;
    // With a last-known position and ashore not set, judged becomes null; a position of another
    // kind passes unchanged, ashore or not.
    const isWithheld = boatPosition?.kind === "last-known" && !position.aboard.view.ashore;
    step.judged = isWithheld ? null : boatPosition;
  }),

  swing: clocked(
    [],
    ({ swing, anchor }, { coreInput }, _, c) => {
      swing.binSwing(c, coreInput, anchor);
    },
    { kind: "swing-error" },
  ),

  trackFix: always([], (_, step, core) => {
    const { trackFix } = step.positions;
    // The same observation may be given another wall time in each step.
    const observedAt = trackFix && "observedAt" in trackFix ? trackFix.observedAt : undefined;
    // With observedAt 900, the times 1000 and 1300 both give a key with time 900, so the fix
    // counts as unchanged. Without observedAt the fix's own time stays in the key.
    const key = JSON.stringify(observedAt === undefined ? trackFix : { ...trackFix, time: observedAt });
    step.trackFixChanged = key !== core.trackFixKey;
    // Stored only after the comparison; the other way round no fix would ever count as changed.
    core.trackFixKey = key;
  }),
} satisfies Record<string, Stage>;

/** The points about which land is read, most important first. */
function landFocus(own: LatLon | null, crew: CrewView | null, boat: LatLon | null): LatLon[] {
  const crewFixes = crew?.members.map(({ fix }) => fix) ?? [];
  // Only nulls are dropped. The order is kept, and points that coincide stay in the list twice.
  return [own, ...crewFixes, boat].filter((point) => point !== null);
}
