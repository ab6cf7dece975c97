// One of the built scripts in a script engine of its own, which has nothing but the language. Only texts cross.
import { type Context, createContext, runInContext, Script } from "node:vm";
import { type JsonRecord, recordOf } from "../../src/json.ts";

const BARE = new Script("delete globalThis.Intl; delete globalThis.console; delete globalThis.WebAssembly;");

export class PhoneEngine {
  private readonly context: Context = createContext(Object.create(null));

  /** The script publishes `QuillomarnWatchCore`. */
  constructor(script: Script) {
    BARE.runInContext(this.context);
    script.runInContext(this.context);
  }

  /** `given`: global values that the code reads. Throws when it takes longer than that. */
  run(code: string, given: object = {}, timeoutMs?: number): unknown {
    Object.assign(this.context, given);
    return runInContext(code, this.context, timeoutMs === undefined ? {} : { timeout: timeoutMs });
  }
}

/** One of the policies, made by the function of that name. */
export function phonePolicy(script: Script, make: string): (request: JsonRecord) => JsonRecord {
  const engine = new PhoneEngine(script);
  engine.run(`globalThis.policy = QuillomarnWatchCore.${make}()`);
  return (request) => {
    const text = engine.run("JSON.stringify(policy(JSON.parse(request)))", { request: JSON.stringify(request) });
    return recordOf(typeof text === "string" ? JSON.parse(text) : null);
  };
}

/** The log policy over the phone's store. Its answers are of every kind. */
export function phoneLogPolicy(script: Script, store: object): (request: JsonRecord) => unknown {
  const engine = new PhoneEngine(script);
  engine.run("globalThis.policy = QuillomarnWatchCore.createLogPolicy(store)", { store });
  return (request) => {
    const code = "JSON.stringify(policy(JSON.parse(request)) ?? null)";
    return JSON.parse(String(engine.run(code, { request: JSON.stringify(request) })));
  };
}
