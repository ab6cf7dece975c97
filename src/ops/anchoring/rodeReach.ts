// How far a rode reaches over the ground.

/** The rode is taken as straight, from the anchor to the bow roller so high above it. */
export function chainReachM(rodeM: number, heightM: number): number {
  return Math.sqrt(Math.max(0, rodeM * rodeM - heightM * heightM));
}
