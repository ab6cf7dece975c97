// A crew view with nothing in it: a device in no crew, signed out.
import { NO_CONTACTS } from "../../src/contacts.ts";
import type { CrewMemberView, CrewView, OwnCrewView } from "../../src/watch/crew/crewView.ts";

/**
 * Also the captain's id in madeOwnCrew, which is what makes this device the captain there.
 */
const SELF_ID = "0a0a0a0a0a0a";

/**
 * `more` replaces whole fields and is not merged into them: a test that wants another name must
 * give a complete `self`. Passing madeOwnCrew() as `crew` leaves `self.captain` false, so a test
 * that needs both to agree sets both.
 */
export const madeCrewView = (more: Partial<CrewView> = {}): CrewView => ({
  at: 0,
  startId: "start",
  self: {
    ...{ id: SELF_ID, name: "", nameAsked: false, label: "", contacts: NO_CONTACTS, kind: "" },
    ...{ trackShare: true, captain: false, account: null },
    camera: { on: false, cameras: [], problem: null, waiting: false },
  },
  crew: null,
  ...{ members: [], instruments: [], ais: [], notices: [], signals: [] },
  pairing: {
    ...{ attempt: 0, phase: "idle", code: null, with: null, withName: null, joined: null },
    ...{ end: null, refused: null, looksExpired: false, answered: false },
  },
  ...{ call: null, session: null, sessionRefused: null, problem: null },
  ...{ reachable: false, internetOnline: null },
  internet: { internetPath: null, localWifiOffline: false, metered: null, relaying: false, relayNeeded: false },
  ...more,
});

/** A crew of which this device is the captain. */
export const madeOwnCrew = (more: Partial<OwnCrewView> = {}): OwnCrewView => ({
  ...{ crewId: "c1", epoch: 0, boatProof: "", captainId: SELF_ID, captainSettings: null, vessel: null },
  ...{ anyPathUp: false, anchor: null, watchFromCrew: false },
  ...{ disbandStops: [], mayDisband: true, disembarks: [], otherFormats: [] },
  ...more,
});

/**
 * Nothing is known of the member yet: no fix, no path and no quiet time, which are null and not 0,
 * since 0 would mean heard just now. It is no captain and may be removed, unless `more` says
 * otherwise.
 */
export const madeMember = (id: string, more: Partial<CrewMemberView> = {}): CrewMemberView => ({
  ...{ id, name: "", label: "", kind: "", contacts: NO_CONTACTS, captain: false, account: null, removable: true },
  ...{ fix: null, alarm: null, trackShare: true, camera: null },
  ...{ path: null, quietMs: null, live: false, skewMs: null },
  ...more,
});
