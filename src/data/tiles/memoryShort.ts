// What to let go of when memory runs short.

interface LetGo {
  readonly action: () => void;
  /** Also while the data it holds is at work. */
  readonly atWork: boolean;
}

const registry = new Set<LetGo>();

/** Gives a function that takes the action back. */
export function whenMemoryShort(action: () => void, atWork = false): () => void {
  const entry = { action, atWork };
  registry.add(entry);
  return () => {
    registry.delete(entry);
  };
}

/** Runs every action, or only those that may run while the data is at work. One that throws does not stop the others. */
export function letGo(atWorkOnly = false): void {
  const errors: unknown[] = [];
  for (const { action, atWork } of [...registry]) {
    if (atWorkOnly && !atWork) continue;
    try {
      action();
    } catch (error) {
      errors.push(error);
    }
  }
  if (errors.length > 0) throw errors[0];
}
