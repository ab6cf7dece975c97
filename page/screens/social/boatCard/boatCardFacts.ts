// What a boat's card says of her: one record for own boats, friends', those of all sailors and those that are elsewhere.
import { wrap360 } from "../../../../src/geo.ts";
import { durationText } from "../../../../src/i18n/dateWords.ts";
import { t } from "../../../../src/i18n/index.ts";
import type { BoatOwner, BoatPerson, BoatProfile } from "../../../../src/social/boatProfile.ts";
import type { BoatSample } from "../../../../src/social/boatSample.ts";
import { boatLiveness, type LiveBoat, type PublicBoat } from "../../../../src/social/liveBoat.ts";
import type { SharingStatus } from "../../../../src/social/sharingStatus.ts";
import { fmtSpeed, KNOT_MPS } from "../../../../src/units.ts";

/** A boat, as the screen that asks for her calls her. */
export interface NamedBoat {
  readonly id: string;
  readonly name: string;
}

export interface BoatCardSocial {
  /** Of her profile. */
  readonly read: "reading" | "failed" | "ok";
  /** The user looks at an own boat as other sailors see her. */
  readonly preview: boolean;
  /** Ids; the first one is her picture. */
  readonly photos: readonly string[];
  readonly people: readonly BoatPerson[];
  readonly owner: BoatOwner | null;
  readonly about: string | null;
  /** She shows where she has been. */
  readonly journey: boolean;
  /** Whom the user may write to about her. */
  readonly message: readonly BoatPerson[];
}

export type CardLine = readonly [label: string, words: string];

export interface BoatCardFacts extends NamedBoat {
  /** Whose she is, and when she was seen. */
  readonly status: string;
  readonly lines: readonly CardLine[];
  /** On her page alone. */
  readonly pageLines: readonly CardLine[];
  readonly aboardLabel: string;
  /** Of her people those who have nothing but a name. */
  readonly crew: readonly string[];
  /** Null: an own boat, which needs no introduction. */
  readonly social: BoatCardSocial | null;
  readonly sample: BoatSample | null;
}

/** Slower than this she only swings. */
const UNDER_WAY_MPS = KNOT_MPS / 2;

const plain = (name: string): string => name.trim().toLocaleLowerCase();

type Motion = Pick<PublicBoat, "speed" | "heading">;

const isUnderWay = ({ speed }: Motion): boolean => speed !== null && speed >= UNDER_WAY_MPS;

/** Of a boat that tells it now: an old speed would be taken for hers. */
function motionLine(boat: Motion): readonly CardLine[] {
  const { speed, heading } = boat;
  if (speed === null) return [];
  const course = heading !== null && isUnderWay(boat) ? ` · ${courseText(heading)}` : "";
  return [[t("chrome.hud.sog"), `${fmtSpeed(speed)}${course}`]];
}

export const courseText = (degrees: number): string =>
  `${String(Math.round(wrap360(degrees)) % 360).padStart(3, "0")}°`;

/** Where the place of an own boat comes from. */
function sourceLines({ name, fixedTier, placed }: LiveBoat): readonly CardLine[] {
  if (placed) return placed.by ? [[t("boatPage.card.placedBy"), placed.by]] : [];
  if (fixedTier === null) return [];
  const from = fixedTier === 2 ? t("boatPage.card.fromBoatGps", { boat: name }) : t("boatPage.card.fromPhone");
  return [[t("boatPage.card.from"), from]];
}

/** A boat of the account's own, a friend's or a flotilla's. */
export function sharedBoatFacts(
  boat: LiveBoat,
  profile: BoatCardSocial,
  sample: BoatSample | null,
  now: number,
): BoatCardFacts {
  const { id, name, mine, crew, friendIds, flotillaIds } = boat;
  const social = mine ? null : profile;
  const isFriends = friendIds.length > 0 || flotillaIds.length === 0;
  const whose = t(mine ? "boatPage.yours" : isFriends ? "boatPage.friend" : "boatPage.flotilla");
  const liveness = boatLiveness(boat, now);
  const shown = new Set(social?.people.map((person) => plain(person.name ?? "")));
  const names = crew.filter((one) => !shown.has(plain(one)));
  return {
    ...{ id, name, social, sample, pageLines: [], aboardLabel: t("boatPage.crew") },
    status: `${whose} · ${liveness.text}`,
    lines: [
      ...(social || names.length === 0 ? [] : [[t("boatPage.crew"), names.join(", ")] as const]),
      ...(liveness.live ? motionLine(boat) : []),
      ...(mine ? sourceLines(boat) : []),
    ],
    crew: social ? names : [],
  };
}

interface Seen {
  readonly live: boolean;
  readonly fixedAt: number;
  readonly isNearby?: boolean;
}

function seenLine({ live, fixedAt, isNearby = false }: Seen, now: number): string {
  const age = t("format.ago", { time: durationText(Math.max(0, now - fixedAt) / 1000) });
  const seen = live ? t("social.boat.live") : t("social.boat.lastSeen", { age });
  return `${t(isNearby ? "boatPage.nearby" : "boatPage.public")} · ${seen}`;
}

/** One that shows herself to other sailors. `since`: the date from which her way shows. */
export function publicBoatFacts(
  boat: PublicBoat,
  social: BoatCardSocial,
  since: string | null,
  now: number,
): BoatCardFacts {
  const { id, name } = boat;
  const track: CardLine[] =
    since === null ? [] : [[t("boatPage.card.track"), t("boatPage.card.trackSince", { date: since })]];
  return {
    ...{ id, name, social, sample: null, crew: [], aboardLabel: t("boatPage.aboard"), pageLines: track },
    status: seenLine(boat, now),
    lines: [...(boat.live && isUnderWay(boat) ? motionLine(boat) : []), ...track],
  };
}

export interface AwayBoat extends NamedBoat {
  /** She was not on the chart when she was asked for: her profile alone tells of her. */
  readonly isAway: boolean;
  /** An own one, as others see her. */
  readonly preview: boolean;
}

export interface AwayKnown {
  readonly profile: BoatProfile | null;
  readonly read: BoatCardSocial["read"];
  readonly boat: PublicBoat | null;
  /** Known of own boats. */
  readonly status: SharingStatus | null;
}

/** One that is not on the chart: opened from a list, or looked at with others' eyes. */
export function awayBoatFacts(
  { id, name, preview }: Omit<AwayBoat, "isAway">,
  { profile, read, boat, status }: AwayKnown,
  own: string | null,
  now: number,
): BoatCardFacts {
  const byStatus = (status?.by ?? []).map((person) => ({ ...person, photo: null }));
  const people = preview ? (boat?.aboard ?? byStatus) : (profile?.people ?? []);
  const withOwner = addOwner(people, profile?.owner ?? null);
  // In the preview the user stands where others find a button.
  const user = withOwner.filter((person) => person.id === own && byStatus.some((one) => one.id === own));
  return {
    ...{
      id,
      name: profile?.name ?? (name || t("social.boat.unnamed")),
      lines: [],
      pageLines: [],
      crew: [],
      sample: null,
    },
    aboardLabel: t("boatPage.aboard"),
    status: awayLine({ profile, read, boat, status }, preview, now),
    social: {
      ...{ read, preview, people, photos: photosOf(profile, boat), owner: profile?.owner ?? null },
      about: profile?.about ?? null,
      journey: !preview && (profile?.journey ?? false),
      message: [...user, ...messageable(withOwner, own)],
    },
  };
}

function awayLine({ profile, read, boat, status }: AwayKnown, preview: boolean, now: number): string {
  if (boat) return seenLine(boat, now);
  const isNearby = status?.share === "nearby";
  if (status && (status.live || status.seenAt !== null)) {
    return seenLine({ live: status.live, fixedAt: status.seenAt ?? now, isNearby }, now);
  }
  if (preview || read !== "ok" || profile) return t(isNearby ? "boatPage.nearby" : "boatPage.public");
  return t("boatPage.card.notShown");
}

const photosOf = (profile: BoatProfile | null, boat: PublicBoat | null): readonly string[] =>
  profile?.photos ?? (boat?.cover ? [boat.cover] : []);

const addOwner = (people: readonly BoatPerson[], owner: BoatOwner | null): readonly BoatPerson[] =>
  owner && !people.some(({ id }) => id === owner.id) ? [...people, owner] : people;

/** Nobody writes to himself. */
const messageable = (people: readonly BoatPerson[], own: string | null): readonly BoatPerson[] =>
  people.filter(({ id }) => id !== own);

export interface BoatCardKnown {
  readonly profile: BoatProfile | null;
  readonly read: BoatCardSocial["read"];
  /** The names of the account's friends, by id. */
  readonly friends: ReadonlyMap<string, string>;
  readonly own: string | null;
}

/** What is known of the people and the looks of a boat that is on the chart. */
export function boatCardSocial(
  boat: PublicBoat | LiveBoat,
  { profile, read, friends, own }: BoatCardKnown,
): BoatCardSocial {
  const isPublic = "aboard" in boat;
  const person = (id: string): readonly BoatPerson[] => {
    const known = profile?.people.find((one) => one.id === id);
    const name = friends.get(id);
    return known ? [known] : name === undefined ? [] : [{ id, name, photo: null }];
  };
  const people = isPublic ? boat.aboard : boat.friendIds.flatMap(person);
  const owner = profile?.owner ?? null;
  return {
    ...{ read, people, owner, preview: false, photos: photosOf(profile, isPublic ? boat : null) },
    about: profile?.about ?? null,
    journey: profile?.journey ?? false,
    message: messageable(addOwner(people, owner), own),
  };
}
