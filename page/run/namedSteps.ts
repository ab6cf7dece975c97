// Steps that many parts of the page add to one list. One that throws is named in the console; the others still run.

export interface NamedStep<Given> {
  readonly name: string;
  run(given: Given): void;
}

/** `list` names the steps' list in the console. */
export function runSteps<Given>(list: string, steps: readonly NamedStep<Given>[], given: Given): void {
  for (const step of steps) {
    try {
      step.run(given);
    } catch (error) {
      console.error(`${list}, ${step.name}:`, error);
    }
  }
}
