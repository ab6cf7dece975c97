/*
 * Turkish labels for the kinds of post, typed by `Translation` against the English `socialCore`
 * texts.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

/**
 * The two crew kinds are opposites: `crewWanted` seeks crew, `crewAvailable` is a person offering
 * to be crew.
 */
export const trSocial: Translation<"tr", typeof socialCore> = {
  "socialCore.kind.question": "Soru",
  "socialCore.kind.warning": "Uyarı",
  "socialCore.kind.event": "Etkinlik",
  "socialCore.kind.crewWanted": "Mürettebat aranıyor",
  "socialCore.kind.crewAvailable": "Mürettebat olabilirim",
  "socialCore.post": "Gönderi",
};
