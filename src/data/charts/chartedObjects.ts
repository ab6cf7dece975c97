// Objects of official charts by the names that the chart standard has for them, for whoever knows charts.
import { isFiniteNumber } from "../../numbers.ts";
import type { Properties } from "../features/feature.ts";
import type { OfficialSpot } from "./officialSpot.ts";

export interface ChartedAttribute {
  readonly acronym: string;
  /** The acronym itself where the standard's name is not known. */
  readonly name: string;
  readonly value: string;
}

export interface ChartedObject {
  readonly acronym: string;
  readonly name: string;
  readonly attributes: readonly ChartedAttribute[];
}

const CLASSES: ReadonlyMap<string, string> = new Map([
  ["BCNCAR", "Beacon, cardinal"],
  ["BCNISD", "Beacon, isolated danger"],
  ["BCNLAT", "Beacon, lateral"],
  ["BCNSAW", "Beacon, safe water"],
  ["BCNSPP", "Beacon, special purpose"],
  ["BOYCAR", "Buoy, cardinal"],
  ["BOYISD", "Buoy, isolated danger"],
  ["BOYLAT", "Buoy, lateral"],
  ["BOYSAW", "Buoy, safe water"],
  ["BOYSPP", "Buoy, special purpose"],
  ["DEPARE", "Depth area"],
  ["DRGARE", "Dredged area"],
  ["LIGHTS", "Light"],
  ["LITFLT", "Light float"],
  ["LITVES", "Light vessel"],
  ["LNDARE", "Land area"],
  ["LNDMRK", "Landmark"],
  ["M_QUAL", "Quality of data"],
  ["MORFAC", "Mooring facility"],
  ["OBSTRN", "Obstruction"],
  ["UNSARE", "Unsurveyed area"],
  ["UWTROC", "Underwater rock"],
  ["WRECKS", "Wreck"],
]);

const ATTRIBUTES: ReadonlyMap<string, string> = new Map([
  ["BCNSHP", "Beacon shape"],
  ["BOYSHP", "Buoy shape"],
  ["CATZOC", "Category of zone of confidence"],
  ["COLOUR", "Colour"],
  ["COLPAT", "Colour pattern"],
  ["DRVAL1", "Depth range value 1"],
  ["DRVAL2", "Depth range value 2"],
  ["OBJNAM", "Object name"],
  ["SUREND", "Survey date, end"],
  ["SURSTA", "Survey date, start"],
  ["TOPSHP", "Topmark shape"],
]);

function objectOf(acronym: string, attributes: Properties): ChartedObject {
  return {
    acronym,
    name: CLASSES.get(acronym) ?? acronym,
    attributes: Object.entries(attributes).flatMap(([name, value]) => {
      const isTold = isFiniteNumber(value) || (typeof value === "string" && value !== "");
      return isTold ? [{ acronym: name, name: ATTRIBUTES.get(name) ?? name, value: String(value) }] : [];
    }),
  };
}

/** What the chart holds at a spot: its ground, and how well that was surveyed. */
export function depthPickObjects({ what, catzoc, surveyYears }: OfficialSpot): ChartedObject[] {
  const objects: ChartedObject[] = [];
  if (what.kind === "area") objects.push(objectOf("DEPARE", { DRVAL1: what.d1, DRVAL2: what.d2 }));
  if (what.kind === "dredged") objects.push(objectOf("DRGARE", { OBJNAM: what.name, DRVAL1: what.d1 }));
  if (what.kind === "land") objects.push(objectOf("LNDARE", {}));
  if (what.kind === "unsurveyed") objects.push(objectOf("UNSARE", {}));
  if (catzoc !== null || surveyYears) {
    objects.push(objectOf("M_QUAL", { CATZOC: catzoc, SURSTA: surveyYears?.from, SUREND: surveyYears?.to }));
  }
  return objects;
}

/** The object that a charted feature was made from, where the data still tell. */
export function featureObject({ obj, ...properties }: Properties): ChartedObject | null {
  if (typeof obj !== "string" || obj === "") return null;
  // The standard writes its attributes in capitals; the others are the chart data's own.
  return objectOf(obj, Object.fromEntries(Object.entries(properties).filter(([name]) => /^[A-Z]{6}$/.test(name))));
}
