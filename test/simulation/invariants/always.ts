// What holds of every step of every core, whatever happens around it.
import type { MakeInvariant } from "../world.ts";

/** The path to the first value that JSON text would lose or change. */
export function notJson(value: unknown, path = ""): string | undefined {
  const fault = faultIn(value);
  return fault && path + fault;
}

/** Every step's output is searched, and none has a fault: the path to one is made on the way back. */
function faultIn(value: unknown): string | undefined {
  if (value === null || typeof value === "string" || typeof value === "boolean") return undefined;
  if (typeof value === "number") return Number.isFinite(value) ? undefined : ` is ${value}`;
  if (typeof value !== "object") return ` is ${typeof value}`;
  if (Array.isArray(value)) {
    for (let i = 0; i < value.length; i += 1) {
      const fault = faultIn(value[i]);
      if (fault !== undefined) return `[${i}]${fault}`;
    }
    return undefined;
  }
  const prototype = Object.getPrototypeOf(value);
  if (prototype !== Object.prototype && prototype !== null) return ` is a ${value.constructor.name}`;
  for (const name of Object.keys(value)) {
    const fault = faultIn((value as Record<string, unknown>)[name]);
    if (fault !== undefined) return `.${name}${fault}`;
  }
  return undefined;
}

const demandJson = (value: unknown, name: string) => {
  const fault = notJson(value, name);
  if (fault !== undefined) throw new Error(fault);
};

/** Outputs and snapshots cross processes and disks as JSON text. */
export const jsonSafe: MakeInvariant = () => ({
  name: "outputs and snapshots are JSON",
  afterStep: ({ out }) => demandJson(out, "output"),
  snapshot: (snapshot) => demandJson(snapshot, "snapshot"),
});

/** The most wakes in ten seconds of made-up time that a sane core asks for. */
const WAKES_MAX = 200;

export const saneWakes: MakeInvariant = ({ clock }) => {
  let since = 0;
  let wakes = 0;
  return {
    name: "the core asks for sane wakes",
    afterStep: ({ input, out: { wakeAt } }) => {
      if (wakeAt !== null && !Number.isInteger(wakeAt)) throw new Error(`a wake at ${wakeAt}`);
      if (clock.m - since > 10_000) {
        since = clock.m;
        wakes = 0;
      }
      if (input.kind === "wake") wakes += 1;
      if (wakes > WAKES_MAX) throw new Error(`${wakes} wakes in ${clock.m - since} ms`);
    },
  };
};

const LIMITS = { snapshot: 512_000, state: 2_000_000, output: 1_000_000 };

/** What the core keeps and says stays small, however long it runs. */
export const neverGrows: MakeInvariant = () => {
  let steps = 0;
  const demandSmall = (value: unknown, what: keyof typeof LIMITS) => {
    const { length } = JSON.stringify(value);
    if (length > LIMITS[what]) throw new Error(`the ${what} has ${length} characters`);
  };
  return {
    name: "the core never grows",
    afterStep: ({ out, state }) => {
      steps += 1;
      if (steps % 100 !== 0) return;
      demandSmall(out, "output");
      demandSmall(state, "state");
    },
    snapshot: (snapshot) => demandSmall(snapshot, "snapshot"),
  };
};

/** A part that throws is passed over in its step: the row it leaves is a fault all the same. */
export const noErrors: MakeInvariant = () => ({
  name: "no part of the core throws",
  afterStep: ({ out }) => {
    const row = out.log.find(({ kind }) => kind.endsWith("-error") || kind === "ignored-input");
    if (row !== undefined) throw new Error(JSON.stringify(row));
  },
});
