// The monotonic clock that the main process and its service share.

/** Handed on in the environment: the wall time at which the system's monotonic clock read 0, as the first process saw it. */
const ORIGIN = "QUILLOMARN_CLOCK_ORIGIN";

const monoMs = () => Number(process.hrtime.bigint()) / 1e6;

function clockOrigin(): number {
  const given = Number(process.env[ORIGIN]);
  const origin = given > 0 ? given : Date.now() - monoMs();
  process.env[ORIGIN] = String(origin);
  return origin;
}

const origin = clockOrigin();

/**
 * Milliseconds that look like a wall time but never jump when the system's clock is set. Sounds are paced by them across
 * both processes, and a service started anew must not disagree with a main process from before the clock was set.
 */
export const webMono = (): number => origin + monoMs();
