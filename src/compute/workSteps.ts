// Long work in steps: run in one piece, or with pauses in which a worker answers others.

/** Yields wherever the work may pause. */
export type Steps<Result> = Generator<void, Result>;

/** Lets others have their turn where one is due. It throws once the work was called off. */
export type Pause = () => Promise<void>;

export function finish<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

export async function finishWithPauses<Result>(steps: Generator<unknown, Result>, pause: Pause): Promise<Result> {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
    await pause();
  }
}

/** Where the time of a worker's stages is told, in milliseconds. */
export interface StageClock {
  now(): number;
  add(stage: string, ms: number): void;
}
