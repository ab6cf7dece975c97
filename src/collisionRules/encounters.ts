// Two boats whose ways cross, as the rules of the road are taught: what is drawn and asked, and who gives way.

/** The later ones can manoeuvre less. */
export const CRAFT_KINDS = ["power", "sail", "fishing", "draught", "restricted", "notCommand", "anchored"] as const;
export type CraftKind = (typeof CRAFT_KINDS)[number];

export interface Craft {
  readonly kind: CraftKind;
  /** Degrees. */
  readonly course: number;
  /** How far she is from where the ways cross, against the others. Both are there at once. */
  readonly away: number;
}

export type Giver = "a" | "b" | "both";

export interface Encounter {
  readonly id: string;
  readonly a: Craft;
  readonly b: Craft;
  /** Degrees from which it blows, where it matters. */
  readonly windFrom?: number;
  /** The second boat can sail nowhere but in a narrow channel along her course. */
  readonly isInChannel?: true;
  readonly gives: Giver;
  /** Its number in the international rules; without one good seamanship says it. */
  readonly rule?: number;
  /** How far whoever gives way turns, degrees to starboard. */
  readonly turn: number;
  /** She passes close astern of the other one. */
  readonly isAstern?: true;
}

export const ENCOUNTERS = [
  {
    id: "headOn",
    a: { kind: "power", course: 0, away: 0.8 },
    b: { kind: "power", course: 180, away: 0.8 },
    ...{ gives: "both", rule: 14, turn: 35 },
  },
  {
    id: "crossing",
    a: { kind: "power", course: 0, away: 0.8 },
    b: { kind: "power", course: 270, away: 0.8 },
    ...{ gives: "a", rule: 15, turn: 60, isAstern: true },
  },
  {
    id: "crossingPort",
    a: { kind: "power", course: 330, away: 0.8 },
    b: { kind: "power", course: 60, away: 0.8 },
    ...{ gives: "b", rule: 15, turn: 60, isAstern: true },
  },
  {
    id: "overtaking",
    a: { kind: "power", course: 20, away: 1.1 },
    b: { kind: "power", course: 20, away: 0.2 },
    ...{ gives: "a", rule: 13, turn: 45 },
  },
  {
    id: "overtakingSail",
    a: { kind: "power", course: 290, away: 0.2 },
    b: { kind: "sail", course: 290, away: 1.1 },
    windFrom: 180,
    ...{ gives: "b", rule: 13, turn: 45 },
  },
  {
    id: "sailPower",
    a: { kind: "sail", course: 0, away: 0.8 },
    b: { kind: "power", course: 270, away: 0.8 },
    windFrom: 315,
    ...{ gives: "b", rule: 18, turn: -60, isAstern: true },
  },
  {
    id: "otherTack",
    a: { kind: "sail", course: 315, away: 0.8 },
    b: { kind: "sail", course: 45, away: 0.8 },
    windFrom: 0,
    ...{ gives: "b", rule: 12, turn: 70, isAstern: true },
  },
  {
    id: "sameTack",
    a: { kind: "sail", course: 315, away: 0.8 },
    b: { kind: "sail", course: 240, away: 0.8 },
    windFrom: 0,
    ...{ gives: "b", rule: 12, turn: -55, isAstern: true },
  },
  {
    id: "unseenTack",
    a: { kind: "sail", course: 60, away: 0.8 },
    b: { kind: "sail", course: 180, away: 0.8 },
    windFrom: 0,
    ...{ gives: "a", rule: 12, turn: -105 },
  },
  {
    id: "fishing",
    a: { kind: "sail", course: 90, away: 0.8 },
    b: { kind: "fishing", course: 0, away: 0.4 },
    windFrom: 0,
    ...{ gives: "a", rule: 18, turn: 85 },
  },
  {
    id: "channel",
    a: { kind: "sail", course: 0, away: 1.2 },
    b: { kind: "power", course: 90, away: 0.9 },
    ...{ windFrom: 225, isInChannel: true },
    ...{ gives: "a", rule: 9, turn: -75 },
  },
  {
    id: "draught",
    a: { kind: "sail", course: 180, away: 0.7 },
    b: { kind: "draught", course: 250, away: 0.9 },
    windFrom: 110,
    ...{ gives: "a", rule: 18, turn: 150 },
  },
  {
    id: "restricted",
    a: { kind: "restricted", course: 120, away: 0.4 },
    b: { kind: "power", course: 30, away: 0.9 },
    ...{ gives: "b", rule: 18, turn: -90 },
  },
  {
    id: "notCommand",
    a: { kind: "notCommand", course: 340, away: 0.3 },
    b: { kind: "sail", course: 240, away: 0.8 },
    windFrom: 330,
    ...{ gives: "b", rule: 18, turn: -75 },
  },
  {
    id: "anchored",
    a: { kind: "anchored", course: 300, away: 0 },
    b: { kind: "sail", course: 30, away: 0.8 },
    windFrom: 300,
    ...{ gives: "b", turn: 75 },
  },
] as const satisfies readonly Encounter[];

const turned = (deg: number, by: number): number => (deg + by) % 360;

/** The same encounter seen from elsewhere: nobody learns a picture by heart. */
export function turnedEncounter<E extends Encounter>(encounter: E, deg: number): E {
  const { a, b, windFrom } = encounter;
  return {
    ...encounter,
    a: { ...a, course: turned(a.course, deg) },
    b: { ...b, course: turned(b.course, deg) },
    ...(windFrom !== undefined && { windFrom: turned(windFrom, deg) }),
  };
}
