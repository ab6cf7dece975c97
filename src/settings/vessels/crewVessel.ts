// Keeps the vessel of the crew that this device belongs to in step with the crew, both ways.
import { cleanName } from "../../deviceNames.ts";
import { differences, editedValue, sameValues, type Vessel, withFields, withValues } from "./vessel.ts";
import { type CrewFacts, isLater, type VesselsState } from "./vesselsState.ts";

/** A crew whose boat is known. */
type CrewBoat = CrewFacts & Required<Pick<CrewFacts, "vessel">> & { readonly vesselId: string };

const hasBoat = (facts: CrewFacts | null): facts is CrewBoat =>
  facts !== null && facts.vesselId !== null && facts.vessel !== undefined;

const keyOf = ({ crewId, vesselId }: CrewFacts): string => `${crewId}|${vesselId}`;

/** Takes what the crew says of its boat now; null without a crew. The caller sends the edits that this answers. */
export function followCrew(state: VesselsState, facts: CrewFacts | null, mayChange: boolean): void {
  // What was typed for a vessel without a name holds while the alarms go by it, as any other's does.
  const mayChangeActive = mayChange || (state.isAssumed && !state.isEdited(state.activeId));
  const vessels = state.vessels;
  state.crew = facts;
  state.crewKnown = true;
  state.waits = null;
  const member = facts !== null && !facts.isCaptain ? facts : null;
  const key = member && keyOf(member);
  if (state.answer && state.answer.key !== key) state.answer = null;
  if (state.ask && state.ask.key !== key) state.ask = null;
  if (!member) state.followed = null;
  leaveOtherCrews(state, member?.crewId ?? null);
  if (!facts || !state.crewHolds(state.lockId ?? "")) state.lockId = null;

  let sendBack: Vessel | undefined;
  if (hasBoat(facts)) {
    const former = state.vessels.find(({ crew }) => crew?.crewId === facts.crewId);
    if (former && !state.get(facts.vesselId)) state.rename(former.id, facts.vesselId);
    if (member && !state.get(facts.vesselId)) joinVessel(state, facts, mayChangeActive);
    const vessel = state.get(facts.vesselId);
    if (vessel) sendBack = takeCrewValues(state, vessel, facts, mayChangeActive);
    if (vessel && member) follow(state, facts, mayChangeActive);
  }
  if (facts) state.noteOwner(facts.vesselId ?? "", facts.mayEdit || !facts.owned);
  tellSync(state, vessels);
  afterCrewView(state, facts, sendBack);
}

function leaveOtherCrews(state: VesselsState, crewId: string | null): void {
  for (const vessel of state.vessels) {
    const { crew } = vessel;
    if (crew && crew.crewId !== crewId) state.put(withFields(vessel, { crew: undefined }));
  }
}

/** Another vessel of the user's may be the crew's boat: the same name, and nobody has said that she is another. */
function sameBoatHere(state: VesselsState, { name }: CrewFacts): Vessel | undefined {
  const called = cleanName(name).toLowerCase();
  return state.vessels.find(
    (vessel) =>
      called !== "" &&
      vessel.name.toLowerCase() === called &&
      !vessel.crew &&
      !vessel.readOnly &&
      !vessel.archived &&
      vessel.id !== state.generatedId,
  );
}

function joinVessel(state: VesselsState, facts: CrewBoat, mayChangeActive: boolean): void {
  if (!mayChangeActive) {
    state.waits = "join";
    return;
  }
  const { vesselId: id, vessel: settings } = facts;
  const key = keyOf(facts);
  const name = cleanName(facts.name);
  const mine = sameBoatHere(state, facts);
  if (mine && !state.answer) {
    state.ask = { key, mine: mine.id, name, changes: differences(mine, { name, settings }) };
    return;
  }
  state.ask = null;
  if (mine && state.answer?.yes) {
    state.rename(mine.id, id);
  } else {
    state.put({ id, name, settings, nmea: state.active?.nmea ?? state.options.defaultNmea });
  }
}

/** Answers the vessel when her values here are the newer ones, which the crew is to get. */
function takeCrewValues(
  state: VesselsState,
  vessel: Vessel,
  facts: CrewBoat,
  mayChangeActive: boolean,
): Vessel | undefined {
  const { crewId, captain, isCaptain, mayEdit, vessel: settings } = facts;
  state.lockId = mayEdit ? null : vessel.id;
  const edit = `${keyOf(facts)}|${facts.edit}`;
  const values = { name: cleanName(facts.name), settings };
  const joins = !isCaptain && vessel.crew?.crewId !== crewId;
  const tagged = withFields(vessel, { crew: isCaptain ? undefined : { crewId, captain }, archived: undefined });
  const changes = differences(vessel, values);
  if (changes.length === 0 || (mayEdit && edit === state.editSeen)) {
    state.editSeen = edit;
    if (joins || vessel.archived || (isCaptain && vessel.crew) || vessel.crew?.captain !== tagged.crew?.captain)
      state.put(tagged);
    return undefined;
  }
  if (mayEdit && isLater(state.rows.get(vessel.id)?.at, facts.at)) {
    state.editSeen = edit;
    state.put(tagged);
    return tagged;
  }
  if (vessel.id === state.activeId && !mayChangeActive) {
    state.waits = "change";
    return undefined;
  }
  state.editSeen = edit;
  state.put({ ...tagged, ...values, ...(joins && { replaced: changes }) });
  return undefined;
}

function follow(state: VesselsState, facts: CrewBoat, mayChangeActive: boolean): void {
  const key = keyOf(facts);
  if (state.followed === key) return;
  if (state.activeId !== facts.vesselId && !mayChangeActive) {
    state.waits = "join";
    return;
  }
  state.followed = key;
  state.activeId = facts.vesselId;
}

/** What the account's other devices are to hear of. */
function tellSync(state: VesselsState, before: readonly Vessel[]): void {
  for (const old of before) {
    const now = state.get(old.id);
    if (!now && !old.crew) state.markChanged(old.id, true);
    else if (now && ((old.crew && !now.crew) || (old.archived && !now.archived))) state.markChanged(old.id);
  }
  if (state.generatedId !== null && state.crewHolds(state.generatedId)) state.generatedId = null;
}

function afterCrewView(state: VesselsState, facts: CrewFacts | null, sendBack: Vessel | undefined): void {
  if (!facts?.vesselId) return;
  const { vesselId: id } = facts;
  const vessel = state.get(id);
  if (!vessel) return;
  const { name, settings } = vessel;
  const row = state.rows.get(id);
  if (!facts.vessel) {
    // The crew knows nothing of its boat yet.
    if (state.offered === keyOf(facts) || !(facts.mayEdit || facts.isCaptain)) return;
    state.offered = keyOf(facts);
    state.options.crewEdit({ id, name, settings, ...(row?.at !== undefined && { at: row.at }) });
  } else if (sendBack) {
    state.options.crewEdit({ id, name, settings, ...(row?.at !== undefined && { at: row.at }) });
  }
}

/** The user edited the crew's vessel here. */
export function sendCrewEdit(state: VesselsState, before: Vessel, after: Vessel): void {
  const { crew, options } = state;
  if (!crew || crew.vesselId !== after.id || sameValues(before, after)) return;
  const { id } = after;
  if (!crew.vessel) {
    if (crew.mayEdit || crew.isCaptain) options.crewEdit({ id, name: after.name, settings: after.settings });
    return;
  }
  if (!crew.mayEdit) return;
  // Only what was edited here: the crew may hold newer values of the rest.
  const edited = differences(before, after).map(({ key }) => [key, editedValue(after, key)] as const);
  const theirs = { name: cleanName(crew.name), settings: crew.vessel };
  options.crewEdit({ id, ...withValues(theirs, Object.fromEntries(edited)) });
}
