// The stages of the anchor watch: the input is judged, what it pressed goes on, and the watch is shown.

import { type AnchorSource, parseAnchorSource, sameSource } from "../anchor/anchorSource.ts";
import type { AnchorWatch } from "../anchor/anchorWatch.ts";
import type { CoreInput } from "../input.ts";
import type { CoreLogRow } from "../request.ts";
import type { CrewDocument } from "./crewContracts.ts";
import { always, clocked, type Stage } from "./stage.ts";

/**
 * Stages made with clocked use their context directly; those made with always also run without one
 * and must cope with null.
 */
export const anchorStages = {
  weatherSilence: clocked([], ({ weather }, step, _, c) => {
    // Both inputs start out equal here. The ingest stage later gives localInput its own value,
    // while the anchor watch and the alarms go on with coreInput.
    step.coreInput = weather.augmentSilence(c, step.input);
    step.localInput = step.coreInput;
  }),

  ingest: clocked([], ({ instruments, anchor }, step) => {
    step.localInput = instruments.ingest(step.coreInput, step.requests, anchor.spot);
  }),

  linkProblem: always([], ({ anchor, instruments }) => {
    // While the instruments are treated as absent, a broken link to them is no problem to report.
    anchor.instrumentProblem(instruments.pretendNone ? null : instruments.signalK.linkProblem);
  }),

  ashoreSource: clocked([], ({ anchor, position }, { coreInput, logs, crew }) => {
    noteAshoreSource(coreInput, anchor, position.aboard.view.ashore, crew.doc, logs);
  }),

  watch: clocked([], ({ anchor }, step, _, c) => {
    // Kept for the raise stage, which looks in it for a raise of the crew.
    step.pressed = anchor.step(c, step.coreInput);
  }),

  alarmInput: clocked([], ({ alarms, depth, anchor }, { coreInput }, _, c) => {
    depth.anchorRing(anchor.insideRing);
    alarms.step(c, coreInput);
    alarms.anchorAlarm(c, anchor.alarmOn);
  }),

  raise: clocked([], ({ alarms, weather }, { pressed }, _, c) => {
    if (!pressed.some(({ type }) => type === "crew.raise")) return;
    alarms.raisedHere();
    weather.endByRaise(c, null, "raise");
  }),

  dragFacts: always([], ({ anchor }, step, _, c) => {
    step.dragFacts = anchor.dragFacts(c?.t ?? null, step.sourceName);
  }),

  watchSpans: clocked([], ({ anchor }, { crew }, _, { t }) => {
    anchor.noteWatch(t, crew.selfId);
  }),

  dragView: always([], ({ anchor }, step, _, c) => {
    const view = anchor.outputView(c);
    // Without an evaluation there is no stall to speak of, so the distance is not marked stale.
    const { watch, stall } = step.evaluation?.presented.liveness ?? { watch: null, stall: "NONE" };
    // A watch for grounding is exempt: there a stall does not mark the distance stale.
    const isStale = view.anchor !== null && watch !== "grounding" && stall !== "NONE";
    // Marks a copy, so the anchor's own view object stays as it was.
    step.drag = isStale ? { ...view, distanceStale: true } : view;
  }),
} satisfies Record<string, Stage>;

const SETS_A_WATCH = new Set(["anchor.drop", "anchor.restore", "anchor.source", "anchor.alarm"]);

/**
 * Setting an anchor watch on a position source that is judged ashore is allowed, and logged. It is asked before the
 * watch takes the command, so it judges the verdict that the page may still be showing.
 */
export function noteAshoreSource(
  { kind, cmd }: CoreInput,
  anchor: AnchorWatch,
  ashoreHere: boolean,
  doc: CrewDocument | null,
  logs: CoreLogRow[],
): void {
  if (kind !== "command" || !cmd || !SETS_A_WATCH.has(cmd.type)) return;
  // Switching the alarm off sets no watch, so it is not logged, whatever the source.
  if (cmd.type === "anchor.alarm" && cmd.on !== true) return;
  const namesSource = cmd.type === "anchor.drop" || cmd.type === "anchor.source";
  // Only a drop or a change of source may name one. For the other commands, and when the given
  // source yields nothing, the one the watch has now counts.
  const source = (namesSource ? parseAnchorSource(cmd.source) : undefined) ?? anchor.source;
  // All three must hold. With the alarm off, for example, switching it on begins a watch even on
  // the same source, so that is judged and may be logged.
  if (anchor.circle !== null && anchor.alarmOn && sameSource(source, anchor.source)) return;
  if (!isAshore(source, ashoreHere, doc)) return;
  const named = source.kind === "device" ? source.id : source.kind;
  logs.push({ kind: "anchor-source-ashore", command: cmd.type, source: named });
}

function isAshore(source: AnchorSource, ashoreHere: boolean, doc: CrewDocument | null): boolean {
  if (source.kind === "self") return ashoreHere;
  // The id can come from a command, so it must be a member's own key: a name that every object
  // inherits would otherwise be found. An unknown device counts as not ashore.
  if (source.kind === "boat" || doc === null || !Object.hasOwn(doc.members, source.id)) return false;
  return doc.members[source.id]?.aboard?.v?.ashore === true;
}
