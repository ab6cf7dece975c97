// Every test words its texts from all English tables, and hears no other test's channels.
import { threadId } from "node:worker_threads";
import { inject } from "vitest";
import type { Table } from "../src/i18n/catalogue.ts";
import { useEnglish } from "../src/i18n/index.ts";

declare module "vitest" {
  interface ProvidedContext {
    readonly english: readonly Table[];
  }
}

useEnglish(inject("english"));

const OWN = `${threadId} `;

/** A channel reaches all threads of a process, and test files that run at once are its threads. */
globalThis.BroadcastChannel = class extends BroadcastChannel {
  constructor(name: string) {
    super(OWN + name);
  }

  override get name(): string {
    return super.name.slice(OWN.length);
  }
};
