// The steps that run on each display frame, in the order in which the page joined them.

/** What a step knows of the frame that it runs in. */
export interface FramePass {
  /** The frame's time, monotonic milliseconds. */
  readonly timeMs: number;
  /** Readings or watch state came, or something shown changes by its age. */
  readonly input: boolean;
}

/** One part of the page that moves with the frames. One that throws is named in the console; the others still run. */
export interface FrameStep {
  readonly name: string;
  /** Answers whether anything was drawn: then the next frames follow at once. */
  run(pass: FramePass): boolean;
}

/** Runs every step. Answers whether any drew. */
export function frameTick(steps: readonly FrameStep[], pass: FramePass): boolean {
  let drew = false;
  for (const step of steps) {
    try {
      if (step.run(pass)) drew = true;
    } catch (error) {
      console.error(`frame step ${step.name}:`, error);
    }
  }
  return drew;
}
