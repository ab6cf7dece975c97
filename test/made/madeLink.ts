// A crew link of which a test builds only the folder that it is about: the others note what they are asked.
import type { CrewStepContext } from "../../src/watch/context.ts";
import { NO_DEMAND } from "../../src/watch/crew/instruments/crewDemand.ts";
import type { InstrumentRelay } from "../../src/watch/crew/instruments/instrumentRelay.ts";
import { type Link, type LinkPieces, newLinkState } from "../../src/watch/crew/link/linkState.ts";
import { SeededRandom } from "./seededRandom.ts";

export interface MadeLink {
  readonly link: Link;
  /** What the other folders were asked, without the step's context. */
  readonly calls: (readonly [op: string, ...args: unknown[]])[];
}

/** Pieces and calls that are not given are missing, or do nothing and answer nothing. */
export function madeLink(given: Partial<Link> = {}): MadeLink {
  const calls: [string, ...unknown[]][] = [];
  const pieces = { startId: "start" } as LinkPieces;
  const state: object = { ...newLinkState(pieces, {} as InstrumentRelay, NO_DEMAND), ...given };
  const link = new Proxy(state, {
    get: (known, name) => {
      if (Reflect.has(known, name) || typeof name === "symbol") return Reflect.get(known, name);
      return (...args: unknown[]) => {
        calls.push([name, ...args.filter((arg) => !isContext(arg))]);
      };
    },
  }) as Link;
  return { link, calls };
}

const isContext = (arg: unknown): boolean => typeof arg === "object" && arg !== null && "crewNews" in arg;

/** A step's context with a store in memory. What the step says is in its lists. */
export class MadeStep implements CrewStepContext {
  t = 1_750_000_000_000;
  m = 0;
  readonly store = new Map<string, string>();
  /** False: the store refuses every write. */
  storing = true;
  readonly requests: Parameters<CrewStepContext["request"]>[0][] = [];
  readonly logs: { readonly kind: string; readonly [field: string]: unknown }[] = [];
  readonly facts: Parameters<CrewStepContext["crewFact"]>[0][] = [];
  readonly news: Parameters<CrewStepContext["crewNews"]>[0][] = [];
  private readonly random: SeededRandom;

  /** Another `seed`, other random bytes. */
  constructor(seed = 1) {
    this.random = new SeededRandom(seed);
  }

  pass(ms: number): this {
    this.t += ms;
    this.m += ms;
    return this;
  }

  now = () => this.t;
  rand = (count: number) => this.random.bytes(count);
  kvGet = (key: string) => this.store.get(key);
  kvPut = (key: string, value?: string | null) => {
    if (!this.storing) return false;
    if (typeof value === "string") this.store.set(key, value);
    else this.store.delete(key);
    return true;
  };
  request: CrewStepContext["request"] = (request) => this.requests.push(request);
  log: CrewStepContext["log"] = (kind, fields) => this.logs.push({ ...fields, kind });
  crewFact: CrewStepContext["crewFact"] = (fact) => this.facts.push(fact);
  crewNews: CrewStepContext["crewNews"] = (news) => this.news.push(news);
}
