/*
 * Checks the functions that turn account facts into links and words: contact actions, the warning
 * before a sign-out, and the label of the way to the account's page. Whole English sentences are
 * expected, so the texts are loaded once before the tests, and a changed text fails here as well
 * as changed logic.
 */
import { beforeAll, expect, test } from "vitest";
import { account } from "../i18n/en/account.ts";
import { chart } from "../i18n/en/chart.ts";
import { useEnglish } from "../i18n/index.ts";
import { NO_WATCH } from "../watch/alarms/armedWatch.ts";
import { accountRowWords } from "./accountRow.ts";
import { contactLinks } from "./contactLinks.ts";
import { signOutWarning, watchAfterSignOut } from "./signOutWarning.ts";

beforeAll(() => useEnglish([account, chart]));

const NUMBER = "+14105550123";

// A WhatsApp link takes the number without its plus, a Signal link with it. In the mail address
// the question mark becomes %3F, so that bcc stays part of the address; only the first @ is put
// back, the second stays %40.
test.each([
  ["phone", NUMBER, "", ["Call tel:+14105550123", "Text sms:+14105550123"]],
  ["whatsapp", NUMBER, "", ["WhatsApp https://wa.me/14105550123"]],
  ["signal", NUMBER, "", ["Signal https://signal.me/#p/+14105550123"]],
  ["email", "a@b.example?bcc=c@d.example", "", ["Email mailto:a@b.example%3Fbcc%3Dc%40d.example"]],
  ["vhf", "MABC1", "", ["VHF MABC1 MABC1"]],
  ["other", "Berth 4", "Marina", ["Marina Berth 4"]],
  ["other", "Berth 4", "", ["Berth 4 Berth 4"]],
] as const)("what can be done with %s %s", (kind, value, label, expected) => {
  const actions = contactLinks({ kind, value, label });
  expect(actions.map((action) => `${action.word} ${"href" in action ? action.href : action.copy}`)).toEqual(expected);
});

test.each([
  ["the watch of a device alone", { anchor: true }, false, "runs"],
  ["the crew's anchor, which this device lets go of", { anchor: true }, true, "none"],
  ["a depth alarm beside that", { anchor: true, sounder: true }, true, "otherRuns"],
  ["nothing", {}, true, "none"],
] as const)("what goes on watching after a sign-out: %s", (_, set, letsGo, expected) => {
  // Spreading over NO_WATCH leaves each case to name just the alarms that are set.
  expect(watchAfterSignOut({ ...NO_WATCH, ...set }, letsGo)).toBe(expected);
});

test("a sign-out warns of what it stops and loses, and of nothing else", () => {
  const nothing = { crewLines: [], watch: "none", unsentMessages: 0, unsentWrites: 0, isStillSeen: false } as const;
  expect(signOutWarning(nothing)).toBeNull();
  const words = signOutWarning({
    crewLines: ["", "The crew ends."],
    watch: "runs",
    unsentMessages: 1,
    unsentWrites: 2,
    isStillSeen: true,
  });
  // The empty crew line is filtered out, so the warning does not open with a blank line.
  expect(words?.split("\n")).toEqual([
    "The crew ends.",
    "A watch or alarm is active. Signing out keeps it running, but new chart data can’t load until you sign in again.",
    "1 message not sent yet will be lost.",
    "2 posts and photos not sent yet will be lost.",
    "What you took back without a connection stays visible to others until you sign in here again.",
  ]);
});

test.each([
  [{ displayName: " Ann " }, "Ann"],
  [{ displayName: "  " }, "ann@example.com"],
  [{ displayName: null, user: { email: null } }, "Account"],
  [{ user: null }, "Sign in"],
  [{ displayName: "Ann", isRefused: true }, "Sign in"],
])("the way to the account's page says who is signed in: %o", (facts, words) => {
  const user = { email: "ann@example.com" };
  // The facts are spread last, so a case overrides the defaults; `user: null` replaces the whole
  // user.
  expect(accountRowWords({ user, displayName: null, isRefused: false, ...facts })).toBe(words);
});
