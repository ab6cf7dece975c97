// Test files run one after the other in a few processes. Each finds what the first one found: modules that nobody has
// used yet, a host's own globals and environment, and nothing that still runs.
import { afterAll, inject, vi } from "vitest";
import type { Table } from "../src/i18n/catalogue.ts";
import { useEnglish } from "../src/i18n/index.ts";

declare module "vitest" {
  interface ProvidedContext {
    readonly english: readonly Table[];
  }
}

const globals = Object.getOwnPropertyDescriptors(globalThis);
const environment = { ...process.env };
const ends: (() => void)[] = [];

for (const name of ["setTimeout", "setInterval", "setImmediate"] as const) {
  const start = globalThis[name] as (...given: unknown[]) => Disposable;
  const started = (...given: unknown[]) => {
    const timer = start(...given);
    ends.push(() => timer[Symbol.dispose]());
    return timer;
  };
  Object.assign(globalThis, { [name]: Object.assign(started, start) });
}

globalThis.BroadcastChannel = class extends BroadcastChannel {
  constructor(name: string) {
    super(name);
    ends.push(() => this.close());
  }
};

// Every test words its texts from all English tables.
useEnglish(inject("english"));

afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
  for (const end of ends) end();
  for (const name of Object.keys(process.env)) {
    if (!(name in environment)) delete process.env[name];
  }
  Object.assign(process.env, environment);
  for (const name of Object.getOwnPropertyNames(globalThis)) {
    if (!(name in globals)) Reflect.deleteProperty(globalThis, name);
  }
  Object.defineProperties(globalThis, globals);
  vi.resetModules();
});
