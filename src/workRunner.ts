// Long work on a thread that also has to answer people.

export interface WorkRunner {
  /** Waits until the thread may be kept busy for a moment. */
  yield(): Promise<void>;
  /** Waits likewise, then runs the task. What it took is counted under its kind; `size` says how much there was to do. */
  work<Result>(kind: string, size: number, task: () => Result | Promise<Result>): Promise<Result>;
}

/** For a thread that nobody waits for. */
export const AT_ONCE: WorkRunner = {
  yield: async () => {},
  work: async (_kind, _size, task) => task(),
};
