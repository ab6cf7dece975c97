/*
 * Swedish labels for the kinds of social post, and the word for a post itself.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

/**
 * crewAvailable is a phrase, "can sail along", set against crewWanted, which says that crew is
 * sought.
 */
export const svSocial: Translation<"sv", typeof socialCore> = {
  "socialCore.kind.question": "Fråga",
  "socialCore.kind.warning": "Varning",
  "socialCore.kind.event": "Evenemang",
  "socialCore.kind.crewWanted": "Söker besättning",
  "socialCore.kind.crewAvailable": "Kan segla med",
  "socialCore.post": "Inlägg",
};
