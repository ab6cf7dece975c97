/*
 * Names a post and its kinds in Dutch.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

/**
 * "Let op" is a call for attention, not a noun, so it works as a label but not inside a sentence.
 */
export const nlSocial: Translation<"nl", typeof socialCore> = {
  "socialCore.kind.question": "Vraag",
  "socialCore.kind.warning": "Let op",
  "socialCore.kind.event": "Evenement",
  "socialCore.kind.crewWanted": "Bemanning gezocht",
  "socialCore.kind.crewAvailable": "Kan meevaren",
  "socialCore.post": "Post",
};
