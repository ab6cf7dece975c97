// How much air labels keep, and how far they may stand from what they name. In pixels.

/** Around each label, on every side. */
export const LABEL_AIR_PX = 3;
/** From a label's edge to what it names. */
export const MOST_MOVED_PX = 28;
/** Where places or posts stand on what it names: past their signs. */
export const MOST_YIELDED_PX = 56;
/** Where nothing is free so near: the farthest that is looked at. */
export const WIDEST_PX = 96;

/** How far up and down from its point a label of this height may come to stand. */
export const riseOf = (height: number): number =>
  Math.min(WIDEST_PX, Math.max(MOST_MOVED_PX + height / 2, 1.5 * height));

/** What a label may take that is turned to any side. */
export const roundAbout = <Box extends { readonly hw: number; readonly hh: number }>(box: Box): Box => {
  const half = Math.max(box.hw, box.hh);
  return { ...box, hw: half, hh: half };
};
