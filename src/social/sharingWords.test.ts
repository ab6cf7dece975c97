/*
 * Raw backend rows go through parseSharingStatus and then either through sharingNowLines, for the
 * full sentence, or through shareLineOf and boatShareLine, for the short line. The English
 * catalogues have to be loaded before the cases run, since the expected words are looked up by
 * key. Ages are counted from one fixed moment that is passed in, so the results do not depend on
 * the clock.
 */
import { beforeAll, expect, it } from "vitest";
import { core } from "../i18n/en/core.ts";
import { format } from "../i18n/en/format.ts";
import { sharing } from "../i18n/en/sharing.ts";
import { social } from "../i18n/en/social.ts";
import { useEnglish } from "../i18n/index.ts";
import { parseSharingStatus, shareLineOf } from "./sharingStatus.ts";
import { boatShareLine, sharingNowLines } from "./sharingWords.ts";

beforeAll(() => useEnglish([core, format, sharing, social]));

const NOW = Date.parse("2026-05-03T12:00:00Z");
/**
 * Seen two days before NOW, hence "2 d ago"; the end is 28 days after that, the same span as
 * SHARING.staysMs.
 */
const SEEN = { seen_at: "2026-05-01T12:00:00Z", until: "2026-05-29T12:00:00Z" };
const flotilla = (name: string, boats: number) => ({ id: name.toLowerCase(), name, boats });

/**
 * The parser takes a missing editor for false, which would add to each short line that the owner
 * chooses. So it is true here unless the row overrides it.
 */
const statusOf = (row: object, audience: object = {}) => {
  const status = parseSharingStatus({ editor: true, ...row, audience });
  if (!status) throw new Error("no status");
  return status;
};

// "public" is no known share, so the parser falls back to "friends". A crew of "2" shows that
// counts may be texts, and a crew of 1 without a name is counted instead of named. Being hidden
// changes the words for "nearby" only, not for "friends", whom it does not concern.
it.each([
  [{ share: "crew" }, {}, "Only you see your boat."],
  [{ share: "crew" }, { crew: 1, crew_name: "Ben" }, "Only your boat’s crew sees it: you and Ben."],
  [{ share: "crew" }, { crew: "2" }, "Only your boat’s crew sees it: you and 2 others."],
  [{ share: "public", live: true }, {}, "You have no friends on Quillomarn yet, so only you see your boat."],
  [{ share: "friends" }, { crew: 1 }, "Only your boat’s crew sees it: you and 1 other."],
  [{ share: "nearby" }, {}, "Boats nearby see your boat only while it sends where it is."],
  [{ share: "nearby", live: true }, {}, "Live now for boats nearby."],
  [{ share: "nearby", live: true }, { friends: 2 }, "Live now for [2 friends] and for boats nearby."],
  [
    { share: "friends", live: true },
    { friends: 1, flotillas: [flotilla("Summer", 6)] },
    "Live now for [1 friend] and the 6 boats of [Summer].",
  ],
  [
    { share: "friends", live: true },
    { flotillas: [flotilla("Summer", 6), flotilla("Winter", 1)] },
    "Live now for the boats of your flotillas.",
  ],
  [{ share: "everyone", live: true }, { friends: 1 }, "Live now on other sailors’ charts."],
  [{ share: "everyone", ...SEEN }, {}, "Last seen 2 d ago. It stays on their charts until 29 May."],
  [{ share: "everyone" }, {}, "Your boat appears on their charts once a device of its crew is aboard."],
  [{ share: "nearby", hidden: true, live: true }, {}, /^Your boat is hidden from other sailors after reports\./],
  [{ share: "friends", hidden: true, live: true }, { friends: 1 }, "Live now for [1 friend]."],
])("says what sharing with %o means now for %o", (row, audience, said) => {
  // A name of one space trims to nothing, so the sentences use the words for an unnamed boat.
  const pieces = sharingNowLines(statusOf(row, audience), " ", NOW, (at) => `${new Date(at).getUTCDate()} May`);
  // Links are put in brackets, so a case fails when the right words lose their link.
  const text = pieces.map((piece) => (typeof piece === "string" ? piece : `[${piece.words}]`)).join("");
  if (typeof said === "string") expect(text).toBe(said);
  else expect(text).toMatch(said);
});

// Ready without a status gives the defaults: nearby, and chosen by the user. A readAt 600,000 ms
// before NOW adds the ten minutes.
it.each([
  [shareLineOf("reading", null), "Checking…"],
  [shareLineOf("failed", null), "Could not read Gannet’s setting."],
  [shareLineOf("ready", null), "Shown to boats nearby"],
  [shareLineOf("ready", statusOf({ share: "everyone", live: true })), "Shown to all sailors · live"],
  [
    shareLineOf("ready", statusOf({ share: "everyone", editor: false, ...SEEN })),
    "Shown to all sailors · last seen 2 d ago. Its owner chooses.",
  ],
  [
    shareLineOf("ready", statusOf({ share: "friends" }), NOW - 600_000),
    "Shown to friends · Last read 10 min ago. No connection.",
  ],
  [shareLineOf("ready", statusOf({ share: "nearby", hidden: true })), "Hidden from other sailors after reports"],
])("sums %o up in a line", (line, said) => {
  expect(boatShareLine(line, "Gannet", NOW)).toBe(said);
});
