/*
 * Builds the phone's script in memory and runs it in a bare context, so that code leaning on Node
 * or browser globals fails here and not on a phone.
 */
import { createContext, runInContext } from "node:vm";
import { build } from "vite";
import { expect, it } from "vitest";
import { GUARDS } from "./guardTimings.ts";

it("runs in a script engine that has nothing but the language", { timeout: 60_000 }, async () => {
  const options = {
    configFile: "vite.scripts.config.ts",
    mode: "lan",
    logLevel: "error",
    build: { write: false },
  } as const;
  const files = [await build(options)].flat().flatMap((result) => ("output" in result ? result.output : []));
  const engine = createContext(Object.create(null));
  // A new context still brings these two along, though they are not part of the core language.
  runInContext("delete globalThis.Intl; delete globalThis.console;", engine);
  for (const file of files) if (file.type === "chunk") runInContext(file.code, engine);
  // Turned to text inside the engine, so no object crosses between contexts.
  const answer = runInContext('JSON.stringify(QuillomarnWatchCore.createLanPolicy()({ op: "start", m: 1 }))', engine);
  expect(JSON.parse(answer)).toEqual({ actions: [{ op: "listen", readIdleMs: 45_000 }], wakeAt: null });
  expect(runInContext("QuillomarnWatchCore.GUARDS.deadMs", engine)).toBe(GUARDS.deadMs);
});
