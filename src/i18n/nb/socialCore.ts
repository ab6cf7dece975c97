/*
 * Names a post and its kinds in Norwegian.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

/**
 * langOf also maps the tags "no" and "nn" to "nb", so this Bokmål wording has to serve them too.
 */
export const nbSocial: Translation<"nb", typeof socialCore> = {
  "socialCore.kind.question": "Spørsmål",
  "socialCore.kind.warning": "Advarsel",
  "socialCore.kind.event": "Arrangement",
  "socialCore.kind.crewWanted": "Søker mannskap",
  "socialCore.kind.crewAvailable": "Kan seile med",
  "socialCore.post": "Innlegg",
};
