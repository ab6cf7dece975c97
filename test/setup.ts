// Every test words its texts from all English tables.
import { inject } from "vitest";
import type { Table } from "../src/i18n/catalogue.ts";
import { useEnglish } from "../src/i18n/index.ts";

declare module "vitest" {
  interface ProvidedContext {
    readonly english: readonly Table[];
  }
}

useEnglish(inject("english"));
