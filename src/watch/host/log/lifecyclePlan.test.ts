/*
 * Checks what is planned for a phone after each lifecycle event, from the text of its running
 * record: start the watch again, put up a notice, clear old notices, or nothing. Cases where the
 * watch or track goes on come first, then a table of those that end in a notice or in silence. The
 * last test covers the language and the clearing of notices.
 */
import { beforeEach, expect, test } from "vitest";
import { useCoreLang } from "../../../i18n/coreLangs.ts";
import { restartNotices } from "../../restartNotice.ts";
import { lifecyclePlan } from "./lifecyclePlan.ts";

const watch = { anchor: true, alarmOff: false, title: "", body: "Within 40 m", source: "self", sourceKey: "self" };
/**
 * A string goes in as it stands, so a case can pass damaged or empty text; anything else becomes
 * JSON first.
 */
const facts = (event: string, running: unknown, more: object = {}) => ({
  ...{ event, running: typeof running === "string" ? running : JSON.stringify(running) },
  ...more,
});

// The language is shared state, and lifecyclePlan sets it too, so one test must not hand its
// choice on to the next.
beforeEach(() => {
  useCoreLang("en");
});

test("a watch goes on by itself where the phone may use its location", () => {
  const arm = { anchor: true, title: "Anchor watch on", body: "Within 40 m", tracking: true };
  const running = { watch, tracking: true };
  expect(lifecyclePlan(facts("restart", running))).toMatchObject({ arm, notice: null });
  // After a boot the watch goes on only with locationAlways; a plain restart, as above, does not
  // ask for it.
  expect(lifecyclePlan(facts("boot", running, { locationAlways: true }))).toMatchObject({ arm, notice: null });
  const track = { anchor: false, grounding: false, sounder: false, tracking: true };
  const alone = facts("boot", { watch: null, tracking: true }, { locationAlways: true });
  expect(lifecyclePlan(alone)).toMatchObject({ arm: track, notice: null });
  // A track alone is resumed after a boot or an update, but not on "rearm".
  expect(lifecyclePlan(facts("rearm", { tracking: true }))).toEqual({ arm: null, notice: null, clear: false });
});

// Columns: event, running record, title or null for silence, chime, and a pattern for the text.
// Without a pattern, any text that is not empty will do.
test.each<[string, unknown, string | null, boolean?, RegExp?]>([
  ["boot", { watch }, "The anchor watch stopped", true, /^This device restarted/],
  ["update", { watch: { ...watch, alarmOff: true }, tracking: true }, "The anchor watch and Track stopped", false],
  [
    "refused",
    { watch: { ...watch, sounder: true } },
    "The anchor watch and the sounder alarm stopped",
    true,
    /^Quillomarn stopped checking .* resume the anchor watch\.$/,
  ],
  [
    "refused",
    { watch: { ...watch, anchor: false, sounder: true } },
    "The sounder alarm stopped",
    true,
    /^Not watching/,
  ],
  ["boot", "{ damaged", "Quillomarn stopped watching", true, /^This device restarted/],
  ["restart", "{ damaged", "Quillomarn stopped watching", true, /^Not watching: open Quillomarn$/],
  ["boot", "", null],
  ["restart", "", null],
  ["boot", { watch: null, instruments: true }, null],
  ["hold", { watch }, null],
])("after %s of %j it says %s", (event, running, title, chime, text = /./) => {
  // No case grants locationAlways, so a boot or an update with a record of a watch ends in a
  // notice and starts nothing.
  const { arm, notice } = lifecyclePlan(facts(event, running));
  expect(arm).toBeNull();
  if (title === null) expect(notice).toBeNull();
  else
    expect(notice).toMatchObject({
      title,
      text: expect.stringMatching(text),
      chime,
      channel: chime ? "lost" : "rearm",
    });
});

test("it speaks the language of the core's snapshot; a watch that goes on clears the notices", () => {
  const { notice } = lifecyclePlan(facts("update", { watch }, { snapshot: '{"lang":"de"}' }));
  expect(notice?.title).not.toContain("stopped");
  expect(lifecyclePlan({ event: "restored" }).clear).toBe(true);
  const notices = restartNotices();
  expect(Object.keys(notices)).toHaveLength(24);
  expect(notices.gst?.boot).toContain("the grounding alarm, the sounder alarm and Track are not running");
});
