// What the steps and sheets of the Crew task find, and what they may ask of it.
import type { CrewCommand } from "../../../../src/watch/crew/crewCommand.ts";
import type { Question } from "../../../elements/dialogs.ts";
import type { CrewActions } from "../../../model/crew/crewActions.ts";
import type { CrewFedAlarm } from "../../../model/crew/crewFedAlarm.ts";
import type { CrewGroup } from "../../../model/crew/crewGroups.ts";
import type { CrewRoster, RosterFix } from "../../../model/crew/crewRoster.ts";
import type { CrewViewSource, MergedCrewView } from "../../../model/crew/crewViewSource.ts";

/**
 * "empty": in no crew. "manifest": the crew. "invite": this device shows a code. "join-scan": it reads one. "join-wait":
 * the inviter is to answer. "ended": no connection came of it.
 */
export type CrewStep = "empty" | "manifest" | "invite" | "join-scan" | "join-wait" | "ended";

export interface AccountFace {
  /** Empty where nobody knows it. */
  readonly name: string;
  /** The photo's id. */
  readonly photo: string | null;
}

export interface CrewHost {
  readonly source: CrewViewSource;
  readonly actions: CrewActions;
  readonly ownFix: () => RosterFix | null;
  readonly face: (account: string) => AccountFace;
  /** The name of the account that is signed in here. */
  readonly accountName: () => string | null;
  readonly openPerson: (account: string, name: string) => void;
  /** The backend no longer knows this device as one aboard that boat. */
  readonly isSold: (vessel: string) => boolean;
  /** The backend knows that boat with another crew. It may yet hear that this one is hers. */
  readonly hasOtherCrew: (vessel: string) => boolean;
  /** Before this device leaves the crew: those devices of the account go along. */
  readonly leaveWith: (devices: readonly string[]) => void;
  /** Where a boat to go aboard is chosen. */
  readonly chooseBoat: () => void;
  readonly openContacts: () => void;
  /** Who sees the crew's boat, as a row; nothing where there is none to see. */
  readonly sharingRow: () => unknown;
  /** One of this device's alarms rests on another device. */
  readonly fedAlarm: () => CrewFedAlarm | null;
  /** This device watches an anchor. */
  readonly anchorAlarmOn: () => boolean;
  /** The watch runs beside the page, in a service. */
  readonly inService: boolean;
}

/** What stands at the top of the list until it is dismissed. Only its own key takes it away. */
export interface PanelNotice {
  readonly key: string;
  readonly words: string;
}

/** Tells how the pairing stands that the panel began; kept over the steps that belong to it. */
export interface PairingFacts {
  /** This device showed the code. */
  readonly isHost: boolean;
  /** The inviter's name, as the code has it. */
  readonly hostName: string;
}

export interface PanelActions {
  readonly host: CrewHost;
  readonly view: MergedCrewView;
  readonly roster: CrewRoster;
  /** The people of the crew: who has this device comes first. */
  readonly people: readonly CrewGroup[];
  readonly notice: PanelNotice | null;
  readonly pairing: PairingFacts;
  /** The device that was just paired with. */
  readonly pairedId: string | null;
  /** For a question: it is taken back when the present step ends, as when somebody else ends the crew. */
  readonly untilLeft: Pick<Question, "signal">;

  send(command: CrewCommand): void;
  /**
   * Leaves the present step: its questions are taken back and its late answers count for nothing. Without a `pairedId`
   * the list goes on telling of the device that it told of before.
   */
  go(step: CrewStep, pairedId?: string | null): void;
  goHome(): void;
  draw(): void;
  /** Shows a code, once the user has said who invites. */
  invite(): void;
  /** Begins a pairing, whose end leads to the next step. */
  pair(command: CrewCommand<"crew.invite" | "crew.join">, facts: PairingFacts): void;
  /** No words take away the notice of that key alone. */
  setNotice(words: string | null, key: string): void;
  /** Asked before this device leaves its crew; the answer is whether it has left. */
  disembark(): Promise<boolean>;
}

/** One step on the screen, made anew each time that it is entered. */
export interface StepView {
  readonly template: () => unknown;
  /** Stays in sight at the bottom. */
  readonly foot?: () => unknown;
  /** A new view of the crew came. */
  readonly changed?: () => void;
}

/** `left` ends with the step. */
export type StepMaker = (panel: PanelActions, left: AbortSignal) => StepView;
