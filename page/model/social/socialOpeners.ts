// How anything on the page shows what sailors wrote, and their boats: who has a card for a kind writes its opener in.
import type { Worded } from "../../../src/i18n/index.ts";

/** Where the card's way back leads. */
export interface WayBack {
  readonly back: () => void;
  /** What it leads to, by name. */
  readonly backFrom: Worded;
}

type OpenById = (id: string, way?: WayBack) => void;

/** The parts of the page "Sharing": who sees the boat, who sees the user, and the links that anybody may open. */
export type SharingSection = "boat" | "you" | "links";

export interface SocialOpeners {
  /** `name`: as the screen that asks for them calls them. Without a way their page leads back to where one was. */
  person?: (id: string, way?: WayBack, name?: string) => void;
  /** A voyage of the past. */
  trip?: OpenById;
  /** Begins an entry of the own log. */
  writeLog?: () => void;
  post?: OpenById;
  /** A log entry. */
  entry?: OpenById;
  /** `name`: as the screen that asks for her calls her. `preview`: an own one, as others see her. */
  boat?: (id: string, way?: WayBack, shown?: { readonly name?: string; readonly preview?: boolean }) => void;
  flotilla?: OpenById;
  /** `boat`: the one in use unless it is given. */
  sharing?: (section?: SharingSection, boat?: string) => void;
}
