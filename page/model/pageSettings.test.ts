/*
 * Checks how the device's preferences and the active vessel's settings join into one set of
 * parameters, and what is kept of them. A reload or a second page is played by another
 * PageSettings over the same texts. Several tests switch vessels or follow a crew and then look at
 * the depth alarm mode, which such a change must not switch off. The last one wires the settings
 * to a made device and records the commands sent to it.
 */
import { expect, test } from "vitest";
import { syncedParams } from "../../src/settings/settingsRecord.ts";
import { NO_WATCH } from "../../src/watch/alarms/armedWatch.ts";
import type { DragView } from "../../src/watch/anchor/anchorView.ts";
import { busSentences } from "../../test/made/madeBoat.ts";
import { MadeClock } from "../../test/made/madeClock.ts";
import { MadeDevice } from "../../test/made/madeDevice.ts";
import { madeTexts } from "../../test/made/madeTexts.ts";
import type { CoreStanding } from "../core/coreHandle.ts";
import { AisPicture } from "./ais/aisPicture.ts";
import { CoreSettings } from "./coreSettings.ts";
import { mayFollowCrew } from "./crew/crewBoat.ts";
import { PageSettings } from "./pageSettings.ts";

test("each setting is kept where it belongs, and found again after a reload", () => {
  const texts = madeTexts();
  const settings = new PageSettings({ texts });
  settings.setParams({ draft: 2.4, groundAlarmMode: "chart", waterLevel: 0.3, scope: 99 });
  // The scope of 99 comes back as 10, because setParams normalises the joined values before it
  // keeps any of them.
  const expected = { draft: 2.4, groundAlarmMode: "chart", waterLevel: 0.3, scope: 10 };
  expect(settings.params).toMatchObject(expected);
  expect(settings.vessels.active?.settings).toMatchObject({ draft: 2.4, groundAlarmMode: "chart" });
  expect(new PageSettings({ texts }).params).toMatchObject(expected);
});

test("an older record's boat, alarms and wind source go to the first vessel", () => {
  const old = {
    params: { draft: 1.1, groundAlarmMode: "both" },
    trueWindFrom: "gps",
    nmea: { enabled: true, host: "b" },
  };
  const texts = madeTexts(new Map([["quillomarn:v1", JSON.stringify(old)]]));
  const settings = new PageSettings({ texts });
  expect(settings.params).toMatchObject({ draft: 1.1, groundAlarmMode: "both", trueWindFrom: "gps" });
  expect(settings.nmea).toMatchObject({ enabled: true, host: "b" });
  // The constructor moves the wind source to the vessel and writes the preferences anew, which
  // drops the old field from the text.
  expect(texts.getItem("quillomarn:v1")).not.toContain("trueWindFrom");
});

test("what one page sets, another one that was opened before neither writes back nor misses", () => {
  const texts = madeTexts();
  const [first, second] = [new PageSettings({ texts }), new PageSettings({ texts })];
  first.setParams({ draft: 2.4, groundAlarmMode: "chart", waterLevel: 0.3 });
  second.setPrefs({ alarmVolume: 0.5 });
  // setParams takes over the other page's writes before it joins its own change. Without that,
  // this page's older copy would undo the draft of 2.4.
  second.setParams({ rollerHeight: 2 });
  const expected = { draft: 2.4, groundAlarmMode: "chart", waterLevel: 0.3, rollerHeight: 2 };
  expect(new PageSettings({ texts }).params).toMatchObject(expected);
  let told = 0;
  first.onChange(() => {
    told += 1;
  });
  first.takeOthers();
  expect([first.params, first.prefs.alarmVolume, told > 0]).toMatchObject([expected, 0.5, true]);
});

test("another vessel brings her own figures and alarms, and ends none", () => {
  const settings = new PageSettings({ texts: madeTexts() });
  settings.setParams({ draft: 2.4, groundAlarmMode: "chart" });
  const { vessels } = settings;
  const first = vessels.active?.id ?? "";
  vessels.use(vessels.add("Dinghy"), true);
  // The new vessel has no draft yet, hence null. The mode stays at chart because the one in use is
  // joined with hers, so that a switch of vessels can't silence an alarm.
  expect(settings.params).toMatchObject({ draft: null, groundAlarmMode: "chart" });
  // Switched off by hand, it does stay off: the preference is written before the vessel, so
  // joining the two finds off on both sides.
  settings.setParams({ groundAlarmMode: "off" });
  expect(settings.params).toMatchObject({ groundAlarmMode: "off" });
  vessels.use(first, true);
  expect(settings.params).toMatchObject({ draft: 2.4, groundAlarmMode: "chart" });
});

test("the crew's news of the boat leave this device's alarms alone", () => {
  const settings = new PageSettings({ texts: madeTexts() });
  const { vessels } = settings;
  const { id = "", settings: own } = vessels.active ?? {};
  const crew = { crewId: "c1", name: "Heron", captain: "Ada", isCaptain: false, mayEdit: true, owned: true };
  const boat = { vesselId: id, at: null, ...(own && { vessel: { ...own, draft: 2 } }) };
  vessels.followCrew({ ...crew, ...boat, edit: "1" }, true);
  // As somebody takes it who keeps the alarm that the captain has off.
  settings.setPrefs({ params: { ...settings.prefs.params, groundAlarmMode: "both" } });
  vessels.followCrew(null, true);
  // Only the draft differs from the vessel as she was last followed, and a vessel's alarm mode is
  // taken over just when it has changed. So the device's own choice of both stands, which setPrefs
  // never passed on to the vessel.
  vessels.update(id, { values: { draft: 2.5 } });
  expect(settings.params).toMatchObject({ draft: 2.5, groundAlarmMode: "both" });
  vessels.update(id, { values: { scope: 7 } });
  expect(settings.params).toMatchObject({ scope: 7, groundAlarmMode: "both" });
});

// The fourth column is the draft expected: 3 is the crew's figure taken over, 1 the device's own
// kept. The last is the drag view's alarmOff, false where a row leaves it out.
test.each([
  ["a guest's depth alarm goes by the draft of the boat that it is on", false, { grounding: true }, 3],
  ["a captain's depth alarm hears of a corrected draft, and stays on", true, { grounding: true }, 3],
  ["a guest whose boat lies at anchor goes by her draft, too", false, { grounding: true, anchor: true }, 3, true],
  ["an anchor alarm keeps the settings that it began with", false, { anchor: true }, 1],
])("%s", (_, isCaptain, armed, draft, alarmOff = false) => {
  const settings = new PageSettings({ texts: madeTexts() });
  settings.setParams({ draft: 1, groundAlarmMode: "chart" });
  const { vessels } = settings;
  const boat = {
    ...{ crewId: "c1", name: "Heron", captain: "Ada", isCaptain, mayEdit: isCaptain, owned: true, at: null, edit: "1" },
    vesselId: isCaptain ? (vessels.active?.id ?? "") : "heron",
    vessel: syncedParams({ ...settings.params, draft: 3, groundAlarmMode: "off" }),
  };
  // What is armed decides whether the crew's figures may come in now. An armed anchor watch holds
  // them back, unless its alarm is off.
  vessels.followCrew(
    boat,
    mayFollowCrew(boat, { armed: { ...NO_WATCH, ...armed }, drag: { ...(alarmOff && { alarmOff }) } as DragView }),
  );
  expect(settings.params).toMatchObject({ draft, groundAlarmMode: "chart" });
});

test("the core arms its alarms by the settings, and again after it was started anew", () => {
  const clock = new MadeClock();
  const device = new MadeDevice(clock);
  const reading = () => {
    device.receive({ kind: "fix", source: "gps", lat: 43, lon: 15, fixTime: clock.now(), acc: 4 });
    device.receive({ kind: "nmea", sentence: busSentences.dpt(9) });
    clock.pass(1000);
    return device.state?.armed;
  };
  const hearers: ((standing: CoreStanding) => void)[] = [];
  const sent: string[] = [];
  const core = {
    command: ({ type, ...fields }: { readonly type: string }) => {
      sent.push(type);
      device.command(type, fields);
    },
    onStanding: (hear: (standing: CoreStanding) => void) => {
      hearers.push(hear);
      return () => {};
    },
  };
  const settings = new PageSettings({ texts: madeTexts() });
  new CoreSettings(core, settings, { voiceTag: () => null, onVoices: () => {} });
  new AisPicture(core, settings);
  expect(reading()).toMatchObject({ grounding: false, sounder: false });
  sent.length = 0;
  settings.setParams({ groundAlarmMode: "both" });
  expect(reading()).toMatchObject({ grounding: true, sounder: true });
  expect(sent).toEqual(["anchor.settings"]);
  settings.setPrefs({ layers: { ais: false } });
  expect(sent).toEqual(["anchor.settings", "ais.picture"]);
  // A core that was started anew needs everything again, so each hearer sends its whole set,
  // though no setting has changed since.
  for (const hear of hearers) hear({ state: "running" });
  expect(sent.slice(2)).toEqual([
    "anchor.settings",
    "speech.configure",
    "weather.settings",
    "instruments.wind",
    "i18n.lang",
    "ais.picture",
  ]);
});
