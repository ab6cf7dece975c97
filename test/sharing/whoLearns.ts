// Who may learn what of whom, written a second time: the backend's answers are compared with it.
import { isSeenBy, POST_LIFE, SHARING, type Share } from "../../src/social/sharingRules.ts";

/** Where a boat is, or who tells of boats. */
export interface Whereabouts {
  readonly lon: number;
  readonly at: number;
  /** From then on it is believed. */
  readonly believedAt: number;
}

/** Nobody comes from one bay to another in less than an hour. */
export function movedTo(lon: number, now: number, before: Whereabouts | null): Whereabouts {
  if (before === null || lon === before.lon || now - before.at >= 3_600_000)
    return { lon, at: now, believedAt: before?.believedAt ?? 0 };
  return { lon, at: now, believedAt: now + SHARING.doubtedMs };
}

/** Without an end while it lasts. */
export interface Stay {
  readonly from: number;
  readonly until: number;
}

const isWithin = (stays: readonly Stay[] | undefined, at: number): boolean =>
  stays?.some(({ from, until }) => at >= from && at < until) === true;

export interface Boat {
  owner: string | null;
  /** Since when people have a seat aboard. */
  readonly crew: Map<string, number>;
  /** When each one was of her crew, as that says itself; her owner is always. */
  readonly stays: Map<string, readonly Stay[]>;
  /** Those of who sold her stay theirs. */
  readonly sold: Map<string, readonly Stay[]>;
  soldAt: number;
  share: Share;
  /** Since when friends, and since when all others, are shown where she is. */
  friendsAt: number;
  sharedAt: number;
  /** Since when she is in the flotilla. */
  flotillaAt: number | null;
  /** Where she lies. */
  lon: number;
  /** As she told last. */
  where: Whereabouts | null;
  last: Fact | null;
}

export interface Person {
  isShown: boolean;
  /** The last fact of these kinds; the ones before it are gone. */
  name: Fact | null;
  /** By the boats of which they told. */
  where: Whereabouts | null;
}

/** Something that can be learned. Its number stands in every answer that tells it. */
export interface Fact {
  readonly n: number;
  readonly kind: Kind;
  readonly at: number;
  /** Who wrote it, or whose it is. */
  readonly by: string;
  readonly boat?: string;
  readonly lon?: number;
  /** Of a place to which the boat cannot have come. */
  readonly isDoubted?: boolean;
  /** The other one of two. */
  readonly to?: string;
}

export type Kind =
  ("place" | "voyage" | "line" | "setting" | "direct" | "flotilla") | ("note" | "post" | "entry" | "spot" | "name");
/** "told": some call tells it; "may": one may. */
export type Learns = "told" | "may" | "never";

/** Without an account. */
export const NOBODY = "nobody";

export class World {
  now: number;
  readonly people = new Map<string, Person>();
  readonly boats = new Map<string, Boat>();
  /** Only for those who sold them something is left of these. */
  readonly gone = new Map<string, Boat>();
  /** Pairs in both orders, and since when. */
  readonly friends = new Map<string, number>();
  readonly blocks = new Set<string>();
  /** With whom the owner of a list shares it. */
  readonly lists = new Map<string, Set<string>>();
  /** Live links, by the boat that each shows, with who made it and since when. `isWhole`: it shows her way before that. */
  links: { readonly boat: string; readonly by: string; readonly at: number; readonly isWhole: boolean }[] = [];
  facts: Fact[] = [];

  constructor(now: number) {
    this.now = now;
  }

  isBlocked = (a: string, b: string): boolean => this.blocks.has(`${a} ${b}`) || this.blocks.has(`${b} ${a}`);
  hasSold = (who: string, { boat = "", at }: Fact): boolean =>
    isWithin((this.boats.get(boat) ?? this.gone.get(boat))?.sold.get(who), at);
  isOf = (who: string, { owner, crew }: Boat): boolean => owner === who || crew.has(who);
  looksAfter = (who: string, { owner, crew }: Boat): boolean => owner === who || (owner === null && crew.has(who));
  boatsOf = (who: string): readonly Boat[] => [...this.boats.values()].filter((boat) => this.isOf(who, boat));
  isInFlotilla = (who: string): boolean => this.boatsOf(who).some(({ flotillaAt }) => flotillaAt !== null);

  /** Friends, crew and flotilla. */
  areMates(who: string, other: string): boolean {
    const aboard = [...this.boats.values()].filter(({ crew }) => crew.has(other));
    return (
      this.friends.has(`${who} ${other}`) ||
      aboard.some((boat) => this.isOf(who, boat) || (boat.flotillaAt !== null && this.isInFlotilla(who)))
    );
  }

  /** Since when somebody is shown where a boat is as a friend of hers; never: infinity. */
  friendSince(who: string, boat: Boat): number {
    const { crew, flotillaAt, friendsAt } = boat;
    const friends = [...crew].map(([person, since]) =>
      Math.max(since, this.friends.get(`${who} ${person}`) ?? Infinity),
    );
    const fleets = this.boatsOf(who).map((mine) =>
      mine === boat ? Infinity : Math.max(flotillaAt ?? Infinity, mine.flotillaAt ?? Infinity),
    );
    return Math.max(friendsAt, Math.min(Infinity, ...friends, ...fleets));
  }

  isFoe = (who: string, { owner, crew }: Boat): boolean =>
    [...crew.keys(), ...(owner === null ? [] : [owner])].some((person) => this.isBlocked(who, person));

  isBelieved = (where: Whereabouts | null | undefined): boolean => where != null && where.believedAt <= this.now;

  /** Both tell where they are, and show it to boats nearby. Who tells of two boats apart is aboard one of them at most. */
  areNear(who: string, boat: Boat): boolean {
    const isLive = ({ last, where, share }: Boat) =>
      last !== null && last.at >= this.now - SHARING.liveMs && this.isBelieved(where) && isSeenBy("nearby", share);
    const isNear = (mine: Boat) => {
      const teller = this.people.get(mine.last?.by ?? "")?.where;
      const lon = mine.where?.lon;
      return isLive(mine) && lon === boat.where?.lon && lon === teller?.lon && this.isBelieved(teller);
    };
    return isLive(boat) && this.boatsOf(who).some(isNear);
  }

  /** Now, whatever was before. */
  sees = (who: string, boat: Boat): boolean =>
    this.isOf(who, boat) ||
    (!this.isFoe(who, boat) &&
      (boat.share === "everyone" ||
        this.areNear(who, boat) ||
        (isSeenBy("friends", boat.share) && Number.isFinite(this.friendSince(who, boat)))));

  seesPage = (who: string, person: string): boolean =>
    who === person ||
    (!this.isBlocked(who, person) && (this.people.get(person)?.isShown === true || this.areMates(who, person)));
}

const told = (isTold: boolean): Learns => (isTold ? "told" : "never");

const RULES: Readonly<Record<Kind, (world: World, who: string, fact: Fact, boat: Boat | undefined) => Learns>> = {
  /** Of her crew whoever was of it then; others since they are shown where she is. Boats nearby see her now alone. */
  place(world, who, fact, boat) {
    if (!boat) return !fact.isDoubted && world.hasSold(who, fact) ? "may" : "never";
    const isLast = boat.last === fact && fact.at > world.now - SHARING.staysMs;
    const isBelieved = !fact.isDoubted || (isLast && world.isBelieved(boat.where));
    if (!isBelieved && !world.isOf(who, boat)) return "never";
    const learns = isLast ? "told" : "may";
    // Whoever made the link shows what they see: where she is, and her way from then on or from before, but none of a seller's.
    const hasLink = ({ by, at, isWhole }: World["links"][number]) =>
      world.isOf(by, boat) &&
      fact.at >= boat.soldAt &&
      (isLast || fact.at >= at || (isWhole && isWithin(boat.stays.get(by), fact.at)));
    if (who === NOBODY)
      return world.links.some((link) => world.boats.get(link.boat) === boat && hasLink(link)) ? "may" : "never";
    // Whoever is aboard learns no less than others do.
    if (world.isOf(who, boat)) {
      if (isLast && fact.at >= boat.soldAt) return "told";
      if (isWithin(boat.stays.get(who), fact.at)) return "may";
      if (!isBelieved) return "never";
    }
    // What her instruments read stays with who sold her.
    if (world.hasSold(who, fact)) return "may";
    if (world.isFoe(who, boat)) return "never";
    if (isSeenBy("friends", boat.share) && fact.at >= world.friendSince(who, boat)) return learns;
    if (fact.at < boat.sharedAt) return "never";
    if (boat.share === "everyone") return learns;
    return isLast && world.areNear(who, boat) ? "told" : "never";
  },
  /** Once she has sailed on, whoever sees both the page and the boat. What was sailed before a sale no later owner shows. */
  voyage(world, who, { by, lon, at }, boat) {
    if (who === by) return "told";
    if (!boat || boat.where?.lon === lon || !world.isBelieved(boat.where) || at < boat.soldAt) return "never";
    if (who === NOBODY) return told(world.people.get(by)?.isShown === true && boat.share === "everyone");
    return told(world.seesPage(who, by) && world.sees(who, boat));
  },
  line(world, who, fact, boat) {
    const { stays } = boat ?? world.gone.get(fact.boat ?? "") ?? {};
    // Whose crew lost the boat may go on writing to each other.
    if (!isWithin(stays?.get(fact.by), fact.at)) return "never";
    const wasThere = boat !== undefined && world.isOf(who, boat) && isWithin(boat.stays.get(who), fact.at);
    return told(wasThere || world.hasSold(who, fact));
  },
  setting: (world, who, _, boat) => (boat && world.isOf(who, boat) ? "may" : "never"),
  direct: (world, who, { by, to }) => told(who === by || (who === to && !world.isBlocked(who, by))),
  flotilla: (world, who, { by }) => told(world.isInFlotilla(who) && (who === by || !world.isBlocked(who, by))),
  note: (world, who, { by }) => told(who === by || world.lists.get(by)?.has(who) === true),
  post(world, who, { by, at }) {
    if (who === by) return "may";
    return told(who !== NOBODY && !world.isBlocked(who, by) && at > world.now - POST_LIFE.quietMs);
  },
  entry: (world, who, { by }) =>
    told(who === NOBODY ? world.people.get(by)?.isShown === true : world.seesPage(who, by)),
  spot: (world, who, { by, at }) =>
    told(who === by || (who !== NOBODY && world.seesPage(who, by) && at <= world.now - SHARING.spotAfterMs)),
  /** Who blocked somebody reads whom; within one crew people know each other. */
  name(world, who, fact) {
    const { by } = fact;
    if (world.people.get(by)?.name !== fact) return "never";
    if (who === NOBODY) return world.people.get(by)?.isShown ? "told" : "never";
    if (!world.isBlocked(who, by)) return "told";
    const areCrew = world.boatsOf(who).some((boat) => world.isOf(by, boat));
    return areCrew || world.blocks.has(`${who} ${by}`) ? "may" : "never";
  },
};

export const learns = (world: World, who: string, fact: Fact): Learns =>
  RULES[fact.kind](world, who, fact, fact.boat === undefined ? undefined : world.boats.get(fact.boat));
