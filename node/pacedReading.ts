// Reads from a connection no faster than what it says is worked off: the other end then has to wait.

export interface PacedSource {
  pause(): void;
  resume(): void;
}

/** Whether more waits than whoever works it off should have before them. */
export type IsBehind = () => boolean;

const LOOK_MS = 20;

/** To be called after each piece that was read. */
export function pacedReading(source: PacedSource, isBehind: IsBehind): () => void {
  let isPaused = false;
  const look = () => {
    isPaused = isBehind();
    if (isPaused) setTimeout(look, LOOK_MS);
    else source.resume();
  };
  return () => {
    if (isPaused || !isBehind()) return;
    isPaused = true;
    source.pause();
    setTimeout(look, LOOK_MS);
  };
}
