/*
 * Names the kinds of social post in German, plus the word for a post itself.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

/**
 * crewWanted is the boat's side of the search, crewAvailable that of a person who can sail along.
 */
export const deSocial: Translation<"de", typeof socialCore> = {
  "socialCore.kind.question": "Frage",
  "socialCore.kind.warning": "Warnhinweis",
  "socialCore.kind.event": "Veranstaltung",
  "socialCore.kind.crewWanted": "Crew gesucht",
  "socialCore.kind.crewAvailable": "Kann mitsegeln",
  "socialCore.post": "Beitrag",
};
