/*
 * Names the kinds of social post in Danish, as plain strings without placeholders.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

/**
 * The two crew labels take opposite sides: crewWanted speaks for a boat seeking people,
 * crewAvailable for a person ready to sign on.
 */
export const daSocial: Translation<"da", typeof socialCore> = {
  "socialCore.kind.question": "Spørgsmål",
  "socialCore.kind.warning": "Advarsel",
  "socialCore.kind.event": "Begivenhed",
  "socialCore.kind.crewWanted": "Søger besætning",
  "socialCore.kind.crewAvailable": "Kan mønstre på",
  "socialCore.post": "Opslag",
};
