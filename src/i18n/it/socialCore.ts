/*
 * Names a post and its kinds in Italian.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

/**
 * crewWanted speaks for a boat and crewAvailable for a sailor, so the two similar phrases must not
 * be swapped.
 */
export const itSocial: Translation<"it", typeof socialCore> = {
  "socialCore.kind.question": "Domanda",
  "socialCore.kind.warning": "Avviso",
  "socialCore.kind.event": "Evento",
  "socialCore.kind.crewWanted": "Cercasi equipaggio",
  "socialCore.kind.crewAvailable": "Cerco imbarco",
  "socialCore.post": "Post",
};
