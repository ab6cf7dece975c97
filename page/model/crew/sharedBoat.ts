// The boat that the user and another person are both aboard.
import type { CrewView } from "../../../src/watch/crew/crewView.ts";

/** Her name; null when there is none, or when nobody named her. */
export const sharedBoat = (crew: CrewView | undefined, person: string): string | null =>
  (crew?.members.some(({ account }) => account === person) && crew.crew?.vessel?.name) || null;
