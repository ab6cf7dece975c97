// The hull's beam, taken from its length: nobody is asked for it.

/** Length overall over beam. */
const HULL_BEAM_RATIO = 3.2;

export function hullBeamM(loaM: number): number {
  return loaM / HULL_BEAM_RATIO;
}

export function halfHullBeamM(loaM: number): number {
  return hullBeamM(loaM) / 2;
}
