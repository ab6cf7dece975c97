// One of the built scripts in a script engine of its own, which has nothing but the language. Only texts cross.
import { setFlagsFromString } from "node:v8";
import { type Context, createContext, Script } from "node:vm";
import { type JsonRecord, recordOf } from "../../src/json.ts";
import type { NativeLoop } from "../../src/phone/nativeLoop.ts";
import type { NativeLoopIo } from "../../src/phone/nativeLoopIo.ts";
import { GUARDS } from "../../src/watch/host/guardTimings.ts";

/** The built scripts. */
export interface PhoneScripts {
  readonly core: Script;
  readonly internet: Script;
  readonly loss: Script;
  readonly log: Script;
}

type Policy = (request: JsonRecord) => JsonRecord;

/** What a phone loads and asks. Each call opens it anew. */
export interface PhonePrograms {
  /** The watch core, in an engine that may end in any call. */
  readonly loop: (io: NativeLoopIo, carry: string | null, death: string | null) => NativeLoop;
  readonly internet: () => Policy;
  readonly loss: () => Policy;
  /** Its answers are of every kind. */
  readonly log: (store: object) => (request: JsonRecord) => unknown;
}

/** A turn that runs longer is cut off. */
const TURN_MAX_MS = GUARDS.stepBudgetMs + 1000;

const BARE = new Script("delete globalThis.Intl; delete globalThis.console; delete globalThis.WebAssembly;");

export class PhoneEngine {
  private readonly context: Context = createContext(Object.create(null));
  /** The few pieces of code that it is asked to run again and again. */
  private readonly known = new Map<string, Script>();

  /** The script publishes `QuillomarnWatchCore`. */
  constructor(script: Script) {
    BARE.runInContext(this.context);
    // The script is one function of two megabytes. From its second run on it would be compiled, which takes longer.
    setFlagsFromString("--no-sparkplug");
    script.runInContext(this.context);
    setFlagsFromString("--sparkplug");
  }

  /** `given`: global values that the code reads. Throws when it takes longer than that. */
  run(code: string, given: object = {}, timeoutMs?: number): unknown {
    Object.assign(this.context, given);
    const known = this.known.get(code) ?? new Script(code);
    this.known.set(code, known);
    return known.runInContext(this.context, timeoutMs === undefined ? {} : { timeout: timeoutMs });
  }
}

/** Steps that fail when they are asked to, for trying out what follows. */
const SICK_CORE = `(config, snapshot, host) => {
  const core = QuillomarnWatchCore.create(config, snapshot, host);
  const step = (input) => {
    if (input.cmd?.type === "phone.hang") for (;;);
    if (input.cmd?.type === "phone.throw") throw new Error("made to fail");
    return core.step(input);
  };
  return { step, snapshot: () => core.snapshot() };
}`;

/**
 * The scripts as a phone runs them: each in an engine of its own. `turnMaxMs`: undefined for turns that are never cut
 * off; here each cut costs a thread.
 */
export function phonePrograms(
  { core, internet, loss, log }: PhoneScripts,
  { turnMaxMs }: { readonly turnMaxMs?: number | undefined } = { turnMaxMs: TURN_MAX_MS },
): PhonePrograms {
  return {
    loop: (io, carry, death) => {
      const engine = new PhoneEngine(core);
      const open = `globalThis.loop = QuillomarnWatchCore.nativeLoop(io, carry, death, ${SICK_CORE})`;
      engine.run(open, { io, carry, death }, turnMaxMs);
      return {
        drain: (raws, flags) => engine.run("loop.drain(raws, flags)", { raws, flags }, turnMaxMs) as 0 | 1 | 2,
        carry: () => String(engine.run("loop.carry()", {}, turnMaxMs)),
        failed: () => String(engine.run("loop.failed()", {}, turnMaxMs)),
      };
    },
    internet: () => policyOf(internet, "createInternetPolicy"),
    loss: () => policyOf(loss, "createWatchLoss"),
    log: (store) => askOf(log, "createLogPolicy", store),
  };
}

const policyOf = (script: Script, make: string): Policy => {
  const ask = askOf(script, make);
  return (request) => recordOf(ask(request));
};

function askOf(script: Script, make: string, store?: object): (request: JsonRecord) => unknown {
  const engine = new PhoneEngine(script);
  engine.run(`globalThis.policy = QuillomarnWatchCore.${make}(store)`, { store });
  const code = "JSON.stringify(policy(JSON.parse(request)) ?? null)";
  return (request) => JSON.parse(String(engine.run(code, { request: JSON.stringify(request) })));
}
