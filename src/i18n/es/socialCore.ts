/*
 * Spanish labels for the kinds of map post, with a general word as fallback.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

/**
 * crewAvailable says Tripulante, one person offering to sail; crewWanted says tripulación, the
 * crew being sought.
 */
export const esSocial: Translation<"es", typeof socialCore> = {
  "socialCore.kind.question": "Pregunta",
  "socialCore.kind.warning": "Advertencia",
  "socialCore.kind.event": "Evento",
  "socialCore.kind.crewWanted": "Se busca tripulación",
  "socialCore.kind.crewAvailable": "Tripulante disponible",
  "socialCore.post": "Publicación",
};
