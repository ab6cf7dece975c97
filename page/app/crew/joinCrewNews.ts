// Joins what the crew brings up by itself: news, and questions about this device's settings and alarms.
import { chartAlarmOn, sounderAlarmOn } from "../../../src/compute/depthAlarmSettings.ts";
import { t } from "../../../src/i18n/index.ts";
import { listOf, parseJson } from "../../../src/json.ts";
import type { GroundAlarmMode } from "../../../src/settings/boatParams.ts";
import { CaptainSettingsOffer } from "../../model/crew/captainSettingsOffer.ts";
import { CrewNotices } from "../../model/crew/intake/crewNotices.ts";
import { JoinAlarmsOffer, type OwnAlarm } from "../../model/crew/joinAlarmsOffer.ts";
import type { ParamChanges } from "../../model/pageSettings.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { captainSettingsDialog } from "../../screens/crew/offers/captainSettingsDialog.ts";
import { joinAlarmsDialog } from "../../screens/crew/offers/joinAlarmsDialog.ts";
import type { PageParts } from "../pageParts.ts";

/** The captain's values that this device's owner did not want, and the crew whose question on alarms is settled. */
const KEPT_KEY = "quillomarn:captain-settings-kept";
const ASKED_KEY = "quillomarn:join-alarms-asked";
/** This device's alarms that are off since the captain's device watches. */
const LEFT_KEY = "quillomarn:alarms-left-to-captain";

/**
 * Sets up the three things a crew brings up and feeds them from one watch listener: notices first,
 * then the captain's settings, then the alarms. The alarms offer is given the captain's offer
 * because it waits while that one is being asked.
 */
export function joinCrewNews(parts: PageParts): void {
  const { crew, crewPanel, settings, toaster, watch } = parts;
  const notices = new CrewNotices({
    toast: (words, tone) => void toaster.show(words, { tone }),
    setNotice: (words, key) => crewPanel.setNotice(words, key),
  });
  const captain = captainOffer(parts);
  const alarms = alarmsOffer(parts, captain);
  settings.onChange(() => captain.paramsChanged());

  // Starts at the view that is already there, so that one is not taken as news; the first view
  // object after it is.
  let taken = crew.view;
  let offered: readonly unknown[] = [];
  watch.core.onWatchState(() => {
    const { view } = crew;
    // A view counts when the crew is known and the object is another one than last time. `taken`
    // is set before the work, so a watch state that brings the same view again does nothing.
    if (!crew.isKnown || view === taken) return;
    taken = view;
    notices.take(view);
    // Once the vessels have followed the crew's boat, her figures are no question.
    const { vessels } = settings;
    if (!view.crew || !vessels.sameBoat) {
      const facts = [view.crew?.crewId, view.crew?.captainId, view.crew?.captainSettings?.at, vessels.active?.id];
      // The captain's offer hears of a change when one of the four facts differs from the last
      // ones compared. With no crew and no active vessel all four are undefined, which equals the
      // empty first list, so nothing is told. If later just the settings' `at` goes from 5 to 6,
      // the third fact differs and it is told once.
      if (facts.some((fact, i) => fact !== offered[i])) captain.crewChanged(view.crew);
      offered = facts;
    }
    // Outside the condition above, so the alarms are checked at each new view, also when the boat
    // is the same, and with null when there is no crew.
    alarms.check(view.crew?.crewId ?? null);
  });
}

function captainOffer({ crew, settings }: PageParts): CaptainSettingsOffer {
  const { vessels } = settings;
  let close = () => {};
  const offer: CaptainSettingsOffer = new CaptainSettingsOffer({
    selfId: () => crew.view.self.id,
    params: () => settings.params,
    vesselId: () => vessels.active?.id ?? "",
    // An anchor alarm has them wait, for a whole night.
    figuresWait: () => vessels.crewWaits !== null,
    publish: (values, vesselId) => {
      // Values go out with the id and name of the vessel they belong to, so whoever receives them
      // can tell which boat they describe.
      const vesselName = vessels.active?.name ?? "";
      crew.send({ type: "crew.captain-settings", values: { ...values, vesselId, vesselName } });
    },
    // The values stay on this device alone while the vessels wait for a join; in other cases they
    // are set like a change made by hand.
    apply: (values) => settings.setParams(values as ParamChanges, { isHereOnly: vessels.crewWaits === "join" }),
    show: (shown) => {
      // The dialog before is closed first, so at most one of this offer is open. With nothing to
      // show, `close` becomes an empty function and calling it again does no harm.
      close();
      close = shown ? captainSettingsDialog(shown, (taken) => offer.answer(taken)) : () => {};
    },
    kept: { get: () => deviceTexts.getItem(KEPT_KEY), set: (text) => deviceTexts.setItem(KEPT_KEY, text) },
  });
  return offer;
}

const ALARM_WORDS: Readonly<Record<OwnAlarm, () => string>> = {
  grounding: () => `${t("crew.setting.groundAlarm")} · ${t("crew.groundMode.chart")}`,
  sounder: () => `${t("crew.setting.groundAlarm")} · ${t("crew.groundMode.sounder")}`,
  weather: () => t("settings.squallAlarm"),
};

/**
 * This order also decides the order in which `on` and the kept list give the alarms.
 */
const OWN_ALARMS = ["grounding", "sounder", "weather"] as const;

function alarmsOffer({ crew, settings, status, watch }: PageParts, captain: CaptainSettingsOffer): JoinAlarmsOffer {
  const isOn: Readonly<Record<OwnAlarm, () => boolean>> = {
    grounding: () => chartAlarmOn(settings.params),
    sounder: () => sounderAlarmOn(settings.params),
    weather: () => settings.params.squallAlarm === "on",
  };
  const on = () => OWN_ALARMS.filter((alarm) => isOn[alarm]());
  // Writes the whole state and not a difference: an alarm that is missing from the list is turned
  // off. Callers therefore pass the full set that shall be on.
  const setOn = (alarms: readonly OwnAlarm[]) => {
    const depth = alarms.filter((alarm) => alarm !== "weather");
    // Two alarms become one mode. Grounding with sounder gives "both", grounding alone gives
    // "chart", sounder alone keeps its own name, and neither gives "off". Weather is filtered out
    // before, as it has a setting of its own.
    const groundAlarmMode: GroundAlarmMode =
      depth.length === 2 ? "both" : depth[0] === "grounding" ? "chart" : (depth[0] ?? "off");
    const squallAlarm = alarms.includes("weather") ? "on" : "off";
    settings.setParams({ groundAlarmMode, squallAlarm }, { isHereOnly: true });
  };
  let close = () => {};
  const offer: JoinAlarmsOffer = new JoinAlarmsOffer({
    ...{ on, selfId: () => crew.view.self.id, captainId: () => crew.view.crew?.captainId ?? null },
    captainWatches: (alarm) => {
      const { members, crew: own } = crew.view;
      const one = members.find(({ id }) => id === own?.captainId);
      // The captain counts as watching when their device is live and has at least one source for
      // this alarm. Outside a crew no member matches the missing captain id, so the answer is
      // false and no alarm is given up.
      return one?.live === true && (one.alarmSources?.[alarm].length ?? 0) > 0;
    },
    // The question waits while the captain's settings are being asked about or while a modal
    // dialog is open anywhere in the page.
    busy: () => captain.current !== null || document.querySelector("[aria-modal='true']") !== null,
    show: (shown) => {
      close();
      const names = shown?.map((alarm) => ALARM_WORDS[alarm]());
      close = names ? joinAlarmsDialog(names, (off) => offer.answer(off)) : () => {};
    },
    turnOff: (alarms) => {
      // The captain's offer is told first, because the write below comes back to it through the
      // settings listener in `joinCrewNews`.
      if (crew.view.crew) captain.keepMine(crew.view.crew, "groundAlarmMode");
      // With grounding and weather on, turning grounding off leaves weather alone, so the mode
      // becomes "off" and the squall alarm stays "on".
      setOn(on().filter((alarm) => !alarms.includes(alarm)));
    },
    turnOn: (alarms) => {
      setOn([...on(), ...alarms]);
      // A function, so the texts are looked up when it is called and not fixed at this moment.
      const words = () => {
        const captains = `${t("crew.captain")}: ${t("anchorConsole.alarmOff")}`;
        const own = `${t("core.source.self")}: ${t("anchorConsole.alarmOn")}`;
        return [...alarms.map((alarm) => ALARM_WORDS[alarm]()), captains, own].join(" · ");
      };
      // The storage key also names the status line, so showing null under it takes away the line
      // that was shown below.
      const dismiss = { title: () => t("anchorConsole.noted"), run: () => status.show(LEFT_KEY, null) };
      status.show(LEFT_KEY, words, "warn", dismiss);
    },
    // The depth alarms are needed at all times, the weather alarm just while the anchor is armed.
    isNeeded: (alarm) => alarm !== "weather" || watch.core.watchState?.armed?.anchor === true,
    left: {
      get: () => {
        const kept = listOf(parseJson(deviceTexts.getItem(LEFT_KEY)));
        // Filtering the known alarms by what is stored drops unknown names and gives the fixed
        // order, whatever the stored text holds.
        return OWN_ALARMS.filter((alarm) => kept.includes(alarm));
      },
      set: (alarms) => deviceTexts.setItem(LEFT_KEY, JSON.stringify(alarms)),
    },
    asked: { get: () => deviceTexts.getItem(ASKED_KEY) ?? "", set: (id) => deviceTexts.setItem(ASKED_KEY, id) },
  });
  return offer;
}
