// One stage of a core step: a function, and the parts it cannot do without.
import type { CrewStepContext } from "../context.ts";
import type { CoreState } from "./coreState.ts";
import type { CrewParts } from "./crewContracts.ts";
import type { CoreParts } from "./parts.ts";
import type { StepFrame } from "./stepFrame.ts";

export type PartName = keyof CoreParts;

/** All parts, of which the named ones are there. */
export type PartsWith<Need extends PartName> = CoreParts & { readonly [Name in Need]: NonNullable<CoreParts[Name]> };

export interface Stage {
  /** The stage is passed over where one of these is not there. */
  readonly needs: readonly PartName[];
  /** It runs only in a step whose input has both times. */
  readonly clocked: boolean;
  /** The kind of the log row that a throw becomes. Without a guard a throw ends the step. */
  readonly guard?: Guard;
  run(parts: CoreParts, step: StepFrame, core: CoreState, c: CrewStepContext | null): void;
}

export interface Guard {
  readonly kind: string;
  /** The row's message tells where the stage threw. */
  readonly withStack?: true;
}

/** A stage that owns time. `c` is the step's clock, with the store, requests and log rows of the step. */
export const clocked = <Need extends PartName>(
  needs: readonly Need[],
  run: (parts: PartsWith<Need>, step: StepFrame, core: CoreState, c: CrewStepContext) => void,
  guard?: Guard,
): Stage => stage(needs, true, { run }, guard);

/** A stage that runs in every step, also in one without a clock. */
export const always = <Need extends PartName>(
  needs: readonly Need[],
  run: (parts: PartsWith<Need>, step: StepFrame, core: CoreState, c: CrewStepContext | null) => void,
  guard?: Guard,
): Stage => stage(needs, false, { run }, guard);

/** The crew's parts, of which the named ones are there. */
type CrewWith<Need extends keyof CrewParts> = CrewParts & { readonly [Name in Need]: NonNullable<CrewParts[Name]> };

/** A clocked stage of the crew's own parts. It is passed over while the crew link has not started. */
export const crewed = <Need extends keyof CrewParts>(
  needs: readonly Need[],
  run: (crew: CrewWith<Need>, step: StepFrame, parts: CoreParts, core: CoreState, c: CrewStepContext) => void,
  guard?: Guard,
): Stage =>
  clocked(
    [],
    (parts, step, core, c) => {
      const { crew } = core;
      if (crew !== null && hasParts(crew, needs)) run(crew, step, parts, core, c);
    },
    guard,
  );

const hasParts = <Need extends keyof CrewParts>(crew: CrewParts, needs: readonly Need[]): crew is CrewWith<Need> =>
  needs.every((name) => crew[name] !== null);

/** `needs` and `clocked` say what `run` may count on: the runner keeps to them. */
const stage = (
  needs: readonly PartName[],
  isClocked: boolean,
  { run }: Pick<Stage, "run">,
  guard: Guard | undefined,
): Stage => ({ needs, clocked: isClocked, run, ...(guard && { guard }) });
