// What is said of who sees a boat: the line of what her sharing means now, and the short one that sums it up.
import { durationText } from "../i18n/dateWords.ts";
import { andList, type MessageKey, t } from "../i18n/index.ts";
import { isSeenBy, type Share } from "./sharingRules.ts";
import type { ShareLine, SharingStatus } from "./sharingStatus.ts";

/** A boat's name within a sentence, and where one begins. */
export interface BoatWords {
  readonly boat: string;
  readonly first: string;
}

export function boatWords(name: string | null | undefined): BoatWords {
  const boat = name?.trim() ?? "";
  if (boat !== "") return { boat, first: boat };
  return { boat: t("sharing.boat.unnamed"), first: t("sharing.boat.headingUnnamed") };
}

/** Words that lead somewhere. */
export interface NowLink {
  readonly words: string;
  /** The flotilla's id; null: the friends. */
  readonly flotilla: string | null;
}

export type NowPiece = string | NowLink;

/** No text of a catalogue has it: it stands for a link while the sentence is put together. */
const MARK = "\u0000";
const markOf = (link: number): string => `${MARK}${link}${MARK}`;

const agoText = (sinceMs: number, nowMs: number): string =>
  t("format.ago", { time: durationText(Math.max(0, nowMs - sinceMs) / 1000) });

/** What a boat's sharing means now, in pieces of one sentence. `dateOf` words a day. */
export function sharingNowLines(
  status: SharingStatus,
  name: string,
  nowMs: number,
  dateOf: (timeMs: number) => string,
): readonly NowPiece[] {
  const { share, audience, hidden, live, seenAt, until } = status;
  const { boat, first } = boatWords(name);
  const isOpen = isSeenBy("nearby", share);
  if (hidden && isOpen) return [t("sharing.now.hidden", { boat: first })];

  const { crew, crewName, friends, flotillas } = audience;
  const isSeen = friends > 0 || flotillas.length > 0;
  if (share === "friends" && !isSeen && crew === 0) return [t("sharing.now.noFriends", { boat })];
  if (share === "crew" || (share === "friends" && !isSeen)) return [crewLine(boat, crew, crewName)];
  if (share === "nearby" && !isSeen && !live) return [t("sharing.now.nearbyNotSending", { boat })];
  if (!live) {
    if (seenAt === null || until === null) return [t("sharing.now.never", { boat: first })];
    return [t("sharing.now.lastSeen", { age: agoText(seenAt, nowMs), date: dateOf(until) })];
  }
  if (share === "everyone") return [t("sharing.now.liveEveryone")];
  if (!isSeen) return [t("sharing.now.liveNearbyOnly")];
  return liveFor(share === "nearby" ? "sharing.now.liveNearby" : "sharing.now.liveFor", audience);
}

function crewLine(boat: string, others: number, name: string | null): string {
  if (others === 0) return t("sharing.now.onlyYou", { boat });
  if (others === 1 && name) return t("sharing.now.crewOne", { boat, name });
  return t("sharing.now.crewMany", { boat, n: others });
}

function liveFor(
  key: "sharing.now.liveFor" | "sharing.now.liveNearby",
  { friends, flotillas }: SharingStatus["audience"],
): readonly NowPiece[] {
  const links: NowLink[] = [];
  const marked = (link: NowLink) => markOf(links.push(link) - 1);
  const who: string[] = [];
  if (friends > 0) who.push(marked({ words: t("sharing.now.friends", { n: friends }), flotilla: null }));
  const [one] = flotillas;
  if (flotillas.length > 1) who.push(t("sharing.now.flotillas"));
  else if (one) {
    const flotilla = marked({ words: one.name, flotilla: one.id });
    who.push(t("sharing.now.flotilla", { n: one.boats, flotilla }));
  }
  // Between two marks stands the number of a link.
  return t(key, { who: andList(who) })
    .split(MARK)
    .map((piece, i) => (i % 2 === 0 ? piece : (links[Number(piece)] ?? "")))
    .filter((piece) => piece !== "");
}

const SHOWN_TO = {
  crew: "social.page.boat.crew",
  friends: "social.page.boat.friends",
  nearby: "social.page.boat.nearby",
  everyone: "social.page.boat.all",
} as const satisfies Readonly<Record<Share, MessageKey>>;

/** One line for rows that lead to the choice. */
export function boatShareLine(line: ShareLine, name: string, nowMs: number): string {
  if (line.k !== "shown") {
    if (line.k === "otherCrew") return t("sharing.boat.otherCrew", { boat: boatWords(name).first });
    return line.k === "checking" ? t("social.page.boat.checking") : t("social.page.boat.failed", boatWords(name));
  }
  const words = shownTo(line, nowMs);
  const shown = line.owner ? t("social.page.boat.ownerChooses", { line: words }) : words;
  if (line.readAt === null) return shown;
  return `${shown} · ${t("sharing.page.lastRead", { age: agoText(line.readAt, nowMs) })}`;
}

function shownTo({ to, hidden, live, seenAt }: Extract<ShareLine, { k: "shown" }>, nowMs: number): string {
  if (hidden && isSeenBy("nearby", to)) return t("social.page.boat.hidden");
  if (to === "everyone" && live) return t("social.page.boat.allLive");
  if (to === "everyone" && seenAt !== null) return t("social.page.boat.allSeen", { age: agoText(seenAt, nowMs) });
  return t(SHOWN_TO[to]);
}
