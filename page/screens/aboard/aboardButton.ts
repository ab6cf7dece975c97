// The main bar's button that says where this device is, with its menu: going ashore, and which vessel it is aboard.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { BarMenu, type MenuEntries, type MenuEntry } from "../../layout/barMenu.ts";
import type { BarButton, BarButtonLook } from "../../layout/mainBar.ts";

/** Where this device is. */
export interface AboardFacts {
  /**
   * Counts only together with `onBoat`; without that, neither the look nor the entries depend on
   * it.
   */
  readonly ashore: boolean;
  /** It is aboard a vessel, or ashore from her. */
  readonly onBoat: boolean;
  /** The track records. */
  readonly recording: boolean;
  /**
   * When absent, it reads as not on a vessel, no others and nothing to board.
   */
  readonly choice?: AboardChoice;
}

export interface AboardChoice {
  /**
   * Divides the menu: true offers leaving and disbanding, false boarding and joining by invite. It
   * is read apart from `onBoat`, which decides the look, the first entry and the foot.
   */
  readonly onVessel: boolean;
  /** Other devices are aboard her too. */
  readonly others: boolean;
  readonly board: readonly { readonly id: string; readonly name: string }[];
}

/** An optional one that is absent takes its entry away. */
export interface AboardCallbacks {
  /**
   * Gets the `ashore` that held when the entry was made, which is also the answer to whether the
   * device is aboard from now on: true when someone ashore chooses to be back, false when someone
   * aboard leaves for the shore.
   */
  readonly onAboard: (ashore: boolean) => void;
  readonly onDisembark?: () => void;
  readonly onDisband?: () => void;
  readonly onJoinByInvite?: () => void;
  readonly onBoard?: (vessel: string) => void;
}

/**
 * Holds text keys, not texts, so `lookOf` translates anew at each call. `tip` serves while nothing
 * records, `records` while the track does.
 */
const WORDS = {
  none: {
    sign: "person",
    words: "anchorConsole.notAboard",
    tip: "anchorConsole.notAboardVessel",
    records: "anchorConsole.notAboardVessel",
  },
  ashore: {
    sign: "ashore",
    words: "anchorConsole.ashore",
    tip: "anchorConsole.deviceAshore",
    records: "anchorConsole.ashoreRecording",
  },
  aboard: {
    sign: "boat",
    words: "anchorConsole.aboard",
    tip: "anchorConsole.deviceAboard",
    records: "anchorConsole.aboardRecording",
  },
} as const;

function lookOf({ ashore, onBoat, recording }: AboardFacts): BarButtonLook {
  // `onBoat` is asked first: with `ashore` true and `onBoat` false the look is still `none`.
  const { sign, words, tip, records } = WORDS[onBoat ? (ashore ? "ashore" : "aboard") : "none"];
  const label = t(words);
  // Recording shows only for a device that belongs to a boat; otherwise the plain label and tip
  // stand.
  if (!onBoat || !recording) return { icon: sign, words: label, label, tip: t(tip) };
  return { icon: sign, words: label, label: t("anchorConsole.labelRecording", { label }), tip: t(records), badge: "" };
}

/**
 * An entry that does not apply leaves a falsy value in its place, so the order of the others is
 * fixed here.
 */
function entriesOf({ ashore, onBoat, choice }: AboardFacts, callbacks: AboardCallbacks): MenuEntries {
  const { onVessel = false, others = false, board = [] } = choice ?? {};
  const { onAboard, onDisembark, onDisband, onBoard, onJoinByInvite } = callbacks;
  // Two vessels on `board` give two entries, but none if the device is on a vessel already or
  // nobody handles boarding.
  const boats = onVessel || !onBoard ? [] : board;
  return [
    onBoat && {
      icon: ashore ? "boat" : "ashore",
      title: t(ashore ? "anchorConsole.imAboard" : "anchorConsole.imAshore"),
      sub: t(ashore ? "anchorConsole.backOnBoat" : "anchorConsole.goingAshoreSub"),
      run: () => onAboard(ashore),
    },
    onVessel &&
      onDisembark && {
        icon: "leave",
        title: t("anchorConsole.disembark"),
        sub: t("anchorConsole.disembarkSub"),
        run: onDisembark,
      },
    onVessel &&
      others &&
      onDisband && {
        icon: "people",
        title: t("anchorConsole.disband"),
        sub: t("anchorConsole.disbandSub"),
        danger: true,
        run: onDisband,
      },
    ...boats.map(
      ({ id, name }): MenuEntry => ({
        icon: "boat",
        title: t("anchorConsole.board", { name }),
        sub: t("anchorConsole.boardSub"),
        // `boats` is empty without `onBoard`, so the call finds its handler; the `?.` satisfies
        // the type inside the closure.
        run: () => onBoard?.(id),
      }),
    ),
    !onVessel &&
      onJoinByInvite && {
        icon: "code",
        title: t("anchorConsole.joinInvite"),
        sub: t("anchorConsole.joinInviteSub"),
        run: onJoinByInvite,
      },
  ];
}

/**
 * Takes the facts as a function and asks it again for each look, list of entries and foot, so no
 * state is kept here that could grow old. The callbacks are an object read whenever the entries
 * are made. One menu serves both the press and the bar.
 */
export function aboardButton(facts: () => AboardFacts, callbacks: AboardCallbacks): BarButton {
  const menu = new BarMenu({
    label: () => t("anchorConsole.thisDevice"),
    entries: () => entriesOf(facts(), callbacks),
    foot: () => (facts().onBoat ? nothing : html`<p class="qm-menu-line">${t("anchorConsole.noBoatLine")}</p>`),
  });
  return { place: "aboard", look: () => lookOf(facts()), press: (button) => menu.toggle(button), menu };
}
