// Work that only one tab of the application does at a time.

export type Alone = <Answer>(run: () => Promise<Answer>) => Promise<Answer>;

/** Who comes later waits. Without locks there is only this tab to keep in order. */
export function aloneAs(name: string): Alone {
  let last: Promise<unknown> = Promise.resolve();
  return <Answer>(run: () => Promise<Answer>) => {
    if ("locks" in navigator) return navigator.locks.request(name, run) as Promise<Answer>;
    const answer = last.then(run);
    last = answer.catch(() => undefined);
    return answer;
  };
}
