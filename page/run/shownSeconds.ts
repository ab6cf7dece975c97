// Time in which the page was really to be seen: one that is busy or hidden gives its user less of it.

/** Calls `run` once the page has shown itself for so many seconds. Answers how to call that off. */
export function afterShownSeconds(seconds: number, run: () => void): () => void {
  let left = seconds;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isOff = false;
  const tick = () => {
    if (isOff) return;
    if (left <= 0) {
      run();
      return;
    }
    left -= 1;
    timer = setTimeout(() => requestAnimationFrame(tick), 1000);
  };
  tick();
  return () => {
    isOff = true;
    clearTimeout(timer);
  };
}
