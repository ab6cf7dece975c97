/*
 * Gives the Finnish labels for the kinds of social post and for a post in general.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

/**
 * The two crew labels point in opposite directions: "Haetaan miehistöä" seeks crew, while "Lähden
 * miehistöksi" offers to join one.
 */
export const fiSocial: Translation<"fi", typeof socialCore> = {
  "socialCore.kind.question": "Kysymys",
  "socialCore.kind.warning": "Varoitus",
  "socialCore.kind.event": "Tapahtuma",
  "socialCore.kind.crewWanted": "Haetaan miehistöä",
  "socialCore.kind.crewAvailable": "Lähden miehistöksi",
  "socialCore.post": "Julkaisu",
};
