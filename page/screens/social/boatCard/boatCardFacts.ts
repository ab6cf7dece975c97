// What a boat's card shows of her profile, and what it asks of the page.
import type { BoatOwner, BoatPerson } from "../../../../src/social/boatProfile.ts";

export interface BoatCardSocial {
  /** Of her profile. */
  readonly read: "reading" | "failed" | "ok";
  /** The user looks at an own boat as other sailors see her. */
  readonly preview: boolean;
  /** Ids; the first one is her picture. */
  readonly photos: readonly string[];
  readonly people: readonly BoatPerson[];
  readonly owner: BoatOwner | null;
  readonly about: string | null;
  /** She shows where she has been. */
  readonly journey: boolean;
  /** Whom the user may write to about her. */
  readonly message: { readonly people: readonly BoatPerson[] };
}

/** A boat, as the screen that asks for her calls her. */
export interface NamedBoat {
  readonly id: string;
  readonly name: string;
}

export interface BoatCardCallbacks {
  readonly onPerson: (person: BoatPerson) => void;
  readonly onClose: () => void;
  /** The owner is aboard a boat: hers or another. */
  readonly onOwnerAboard?: (owner: BoatOwner) => void;
  readonly onMessage?: (boat: NamedBoat, people: readonly BoatPerson[]) => void;
  readonly onJourney?: (boat: NamedBoat) => void;
  /** The readings of the past. */
  readonly onHistory?: (boat: NamedBoat) => void;
  /** Her profile could not be read: again. */
  readonly onRetry?: (boat: NamedBoat) => void;
  /** Shown on her page. `shown` hears which photos it shows, so that nobody shows them twice. */
  readonly extras?: (boat: NamedBoat, shown: (photos: readonly string[]) => void) => HTMLElement | null;
  readonly personMark?: (person: string) => "friend" | "following" | null;
  /** Of an own boat. */
  readonly onArchiveBoat?: (boat: NamedBoat) => void;
  readonly onMoveBoat?: (boat: NamedBoat) => void;
  /** Who sees an own boat, in words. */
  readonly ownSharingLine?: (boat: string) => string | null;
  readonly onSharing?: (boat: string) => void;
  /** Of a past trip of the user's. */
  readonly onHideTrip?: (isHidden: boolean) => void;
}
