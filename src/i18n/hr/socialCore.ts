/*
 * Croatian names for the kinds of post a sailor can write, in a table keyed like the English one
 * it is typed against.
 */
import type { Translation } from "../catalogue.ts";
import type { socialCore } from "../en/socialCore.ts";

/**
 * The two crew kinds look alike but face opposite ways: `crewWanted` is a boat seeking crew,
 * `crewAvailable` a sailor seeking a berth, worded in the first person.
 */
export const hrSocial: Translation<"hr", typeof socialCore> = {
  "socialCore.kind.question": "Pitanje",
  "socialCore.kind.warning": "Upozorenje",
  "socialCore.kind.event": "Događaj",
  "socialCore.kind.crewWanted": "Traži se posada",
  "socialCore.kind.crewAvailable": "Tražim ukrcaj",
  "socialCore.post": "Objava",
};
