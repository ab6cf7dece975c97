/*
 * Checks what is said of an ended call, and the format of the running clock. Each row of the table
 * pairs the facts of one end with the title, the line, the words for calling again and whether the
 * screen closes by itself. All four are read from the same value, so a row also shows that they
 * fit together. The expected texts are English and hold only while t() gives that language.
 */
import { expect, test } from "vitest";
import type { CallSnapshot } from "../../model/calls/callSnapshot.ts";
import { againWords, callLine, callTitle, clockText, endsQuietly, type ShownCall } from "./callWords.ts";

const PHONE = { kind: "phone", value: "+4912345678", label: "" } as const;

/**
 * The base is an outgoing call to Ben alone that nobody answered. `facts` is spread last and so
 * wins: isIncoming with "hangup" turns it into a missed call.
 */
function ended(endedReason: string | null, facts: Partial<ShownCall> = {}): ShownCall {
  const call: CallSnapshot = {
    ...{ phase: "ended", callId: "c", participants: [], muted: false, speaker: null, startedAt: null, endedReason },
    ...{ playbackBlocked: false, maxParticipants: 6, asking: null },
  };
  const others = [{ id: "b", name: "Ben", state: "left", local: false }] as const;
  return {
    ...{ call, others, isGroup: false, name: "Ben", isIncoming: false, wasAnswered: false, lengthMs: null },
    ...{ contacts: [], endedNote: "", ...facts },
  };
}

// The same reason can end differently: "hangup" after an answer closes quietly, but unanswered and
// incoming it is missed and stays.
test.each<[string, ShownCall, title: string, line: string, again: string | null, quiet: boolean]>([
  ["the other hung up", ended("hangup", { wasAnswered: true, lengthMs: 61_000 }), "Call ended", "1 min", null, true],
  ["a call was missed", ended("hangup", { isIncoming: true }), "Missed call from Ben", "", "Call Ben back", false],
  [
    ...(["a call to the whole crew was missed", ended("no-answer", { isGroup: true, isIncoming: true })] as const),
    ...(["Missed call from Ben", "", "Call Ben back", false] as const),
  ],
  ["it was declined here", ended("decline", { isIncoming: true }), "Declined", "", null, true],
  ["another device of this person took it", ended("taken", { isIncoming: true }), "Call ended", "", null, true],
  [
    ...(["there is no way to a phone", ended("no-link", { contacts: [PHONE] })] as const),
    ...(["Can’t reach Ben", "No connection to them right now. Try Phone.", "Call Ben again", false] as const),
  ],
  [
    ...(["there is no way at all", ended("no-link"), "Can’t reach Ben"] as const),
    ...(["No connection to them right now. Try again in a moment.", "Call Ben again", false] as const),
  ],
  [
    ...(["nobody of several came", ended("no-answer", { isGroup: true }), "Nobody answered"] as const),
    ...(["Quillomarn calls ring only where the app is open.", null, false] as const),
  ],
  ["the server refused", ended("failed", { endedNote: "Not now." }), "Not now.", "", "Call Ben again", false],
])("what is said when %s", (_, shown, title, line, again, quiet) => {
  expect([callTitle(shown), callLine(shown), againWords(shown), endsQuietly(shown)]).toEqual([
    title,
    line,
    again,
    quiet,
  ]);
});

test("the clock of a call", () => {
  // Parts of a second are cut off, so 7,900 ms reads 0:07. 3,723,000 ms are 3,723 s: one hour, two
  // minutes, three seconds.
  expect([0, 7900, 754_000, 3_723_000].map(clockText)).toEqual(["0:00", "0:07", "12:34", "1:02:03"]);
});
