// The page's one view of the crew, and its way to give the crew commands.
import { NO_CONTACTS } from "../../../src/contacts.ts";
import type { CrewCommand } from "../../../src/watch/crew/crewCommand.ts";
import type { CrewView } from "../../../src/watch/crew/crewView.ts";
import type { HistoryInbox } from "../../../src/watch/crew/history/historyRelay.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";

/** With what came for the histories of the crew's devices. */
export interface MergedCrewView extends CrewView {
  readonly history: HistoryInbox;
}

/**
 * One shared object, because the source compares histories by identity. A fresh literal for each
 * state without a history would look like news each time.
 */
const NO_HISTORY: HistoryInbox = { fixes: [], msgs: [] };

/**
 * What a page reads until the core reports. The empty self id marks it as not ready: pushAccount
 * sends nothing while it stands.
 */
export const emptyCrewView = (selfId = "", at = Date.now()): MergedCrewView => ({
  ...{ startId: "", at },
  self: {
    ...{ id: selfId, name: "", nameAsked: false, label: "", contacts: NO_CONTACTS, kind: "" },
    ...{ captain: false, account: null, trackShare: true },
    camera: { on: false, cameras: [], problem: null, waiting: false },
  },
  crew: null,
  ...{ reachable: false, internetOnline: null },
  internet: { internetPath: null, localWifiOffline: false, metered: null, relaying: false, relayNeeded: false },
  ...{ members: [], instruments: [], ais: [], notices: [], signals: [] },
  pairing: {
    ...{ attempt: 0, phase: "idle", code: null, with: null, withName: null, joined: null },
    ...{ end: null, refused: null, looksExpired: false, answered: false },
  },
  ...{ call: null, history: NO_HISTORY, session: null, sessionRefused: null, problem: null },
});

/**
 * Joins the crew view and the history from the core's watch states into one object, keeps the
 * latest, and hands it to the listeners.
 */
export class CrewViewSource {
  private readonly core: Pick<CoreHandle, "command">;
  private readonly listeners = new Listeners<MergedCrewView>();
  /**
   * The two objects last taken, kept apart from the merged copy so that the next state can be
   * compared with them. Null until the first state with a crew view.
   */
  private taken: readonly [crew: CrewView, history: HistoryInbox] | null = null;
  private now: MergedCrewView = emptyCrewView();

  constructor(core: Pick<CoreHandle, "command" | "onWatchState">) {
    this.core = core;
    core.onWatchState(({ crew, crewHistory = NO_HISTORY }) => {
      // A state without a crew view keeps the present one standing. One that brings the same two
      // objects again is not told; a change in either is enough.
      if (!crew || (crew === this.taken?.[0] && crewHistory === this.taken[1])) return;
      this.taken = [crew, crewHistory];
      // Set before the listeners are told, so that one who reads the view or isKnown while hearing
      // finds the new state.
      this.now = { ...crew, history: crewHistory };
      this.listeners.tell(this.now);
    });
  }

  get view(): MergedCrewView {
    return this.now;
  }

  /** The core has said whether there is a crew. */
  get isKnown(): boolean {
    return this.taken !== null;
  }

  /** Hears the present view at once, and then each new one. */
  subscribe(hear: (view: MergedCrewView) => void): Release {
    const release = this.listeners.add(hear);
    // This may be the empty view, if the core has not reported yet; isKnown tells the two apart.
    hear(this.now);
    return release;
  }

  send(command: CrewCommand): void {
    this.core.command(command);
  }
}
