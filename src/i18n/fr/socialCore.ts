/*
 * Gives the French labels for the kinds of social post and for a post in general.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

/**
 * "Cherche équipier" is for someone looking for crew and "Équipier dispo" for someone offering to
 * be crew, so swapping them reverses the meaning.
 */
export const frSocial: Translation<"fr", typeof socialCore> = {
  "socialCore.kind.question": "Question",
  "socialCore.kind.warning": "Avertissement",
  "socialCore.kind.event": "Événement",
  "socialCore.kind.crewWanted": "Cherche équipier",
  "socialCore.kind.crewAvailable": "Équipier dispo",
  "socialCore.post": "Publication",
};
