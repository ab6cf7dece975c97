/*
 * Portuguese labels for the kinds of social post, and the word for a post itself.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

/**
 * The crew labels avoid the first person: crew is sought, or a crew member is available.
 */
export const ptSocial: Translation<"pt", typeof socialCore> = {
  "socialCore.kind.question": "Pergunta",
  "socialCore.kind.warning": "Advertência",
  "socialCore.kind.event": "Evento",
  "socialCore.kind.crewWanted": "Procura-se tripulação",
  "socialCore.kind.crewAvailable": "Tripulante disponível",
  "socialCore.post": "Publicação",
};
