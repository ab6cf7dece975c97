/*
 * Polish labels for the kinds of social post, and the word for a post itself.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

/**
 * crewAvailable speaks for the sailor, "looking for a voyage", so it differs from crewWanted only
 * in its noun.
 */
export const plSocial: Translation<"pl", typeof socialCore> = {
  "socialCore.kind.question": "Pytanie",
  "socialCore.kind.warning": "Ostrzeżenie",
  "socialCore.kind.event": "Wydarzenie",
  "socialCore.kind.crewWanted": "Szukam załogi",
  "socialCore.kind.crewAvailable": "Szukam rejsu",
  "socialCore.post": "Wpis",
};
