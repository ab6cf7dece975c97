// How often this device speaks to each member, and what each wants of it.
import type { Link, LinkFolder, PaceOps } from "../linkState.ts";
import { type AdvertFields, advertise, newAdverts, readvertise, setDemand, takeAdvert } from "./adverts.ts";
import { alignGrid, beat, type GridFields, gridDue, gridIndex, gridStep, gridTickAfter, newGrid } from "./crewGrid.ts";
import { onGrid, takesFull, tellQuiet, wanting, wantsPos } from "./memberWants.ts";
import { newStandby, type StandbyFields, standbyStep } from "./standby.ts";

export type PaceFields = AdvertFields & GridFields & StandbyFields;

/**
 * Made anew at each call, so that no two links, and no two crews in turn, share a map.
 */
const newPace = (): PaceFields => ({ ...newAdverts(), ...newGrid(), ...newStandby() });

export function paceFolder(link: Link): LinkFolder<PaceOps> {
  // `own` is the link itself, now with the pace fields on it, not a copy. Other folders of the
  // link and these functions therefore see each other's changes.
  const own = Object.assign(link, newPace());
  return {
    ops: {
      setDemand: (_, demand) => setDemand(own, demand),
      wanting: (c) => wanting(own, c),
      takesFull: (wants) => takesFull(own, wants),
      wantsPos: (member, wants) => wantsPos(own, member, wants),
      onGrid: (member) => onGrid(own, member),
      gridIndex: (c) => gridIndex(own, c),
      gridTickAfter: (m) => gridTickAfter(own, m),
      alignGrid: (c) => alignGrid(own, c),
      gridStep: (c) => gridStep(own, c),
      beat: (c) => beat(own, c),
      tellQuiet: () => tellQuiet(own),
      standbyStep: (c, steady) => standbyStep(own, c, steady),
      advertise: (c, advert) => advertise(own, c, advert),
      takeAdvert: (c, item) => takeAdvert(own, c, item),
      readvertise: (_, member, quietMs) => readvertise(own, member, quietMs),
    },
    due: () => gridDue(own),
    crewDropped: () => {
      // All adverts, grid and stand-by state of the old crew goes, except the grid offset. It is
      // read before `Object.assign` overwrites the fields, and it must come after `newPace()` in
      // the list, or the fresh value would win.
      Object.assign(own, newPace(), { gridOffsetMs: own.gridOffsetMs });
    },
  };
}
