// What the Anchor button offers: the ways to anchor, and how to go on with a step that was folded away.
import { t, worded } from "../../../src/i18n/index.ts";
import type { MenuEntries } from "../../layout/barMenu.ts";
import type { AnchoringFacts } from "../../model/anchor/anchoringFacts.ts";

/** An optional one that is absent takes its entry away. */
export interface AnchorMenuCallbacks {
  readonly onAnchorContinue: () => void;
  readonly onCancelAnchoring: () => void;
  readonly onReanchor: () => void;
  readonly onStartAnchoring: () => void;
  readonly onAlreadyDown: () => void;
  readonly onSternTo?: () => void;
  readonly onHelp?: () => void;
}

/**
 * Only what the entries read, so that a caller need not have the whole of the facts.
 */
type AnchorMenuFacts = Pick<AnchoringFacts, "mode" | "folded" | "canCancel" | "previous" | "isDropOnTrack">;

/** What is chosen is judged by the facts of that moment. */
export function anchorMenuEntries(facts: () => AnchorMenuFacts, callbacks: AnchorMenuCallbacks): MenuEntries {
  // Titles and the choice of entries come from this one reading. The guards call facts() again at
  // the press, because the facts may have changed since the menu was drawn.
  const { folded, canCancel, previous, isDropOnTrack } = facts();
  const place = previous?.place ?? null;
  // Null means that no step is folded; an empty string is a folded step without a name. Both give
  // an empty `step` here, so the tests below ask `folded` itself, and a nameless step still gets
  // its plain "continue".
  const step = worded(folded ?? "");
  // An entry that does not apply leaves false, null or undefined in its place, not an object.
  return [
    folded !== null && {
      icon: "play",
      title: step === "" ? t("anchorConsole.continue") : t("anchorConsole.continueStep", { step }),
      run: callbacks.onAnchorContinue,
    },
    canCancel && {
      icon: "cross",
      title: t("anchorConsole.cancelAnchoring"),
      danger: true,
      apart: folded !== null,
      run: callbacks.onCancelAnchoring,
    },
    previous && {
      icon: "again",
      title: place === null ? t("anchorConsole.reanchorLastSpot") : t("anchorConsole.reanchorAt", { place }),
      sub: t("anchorConsole.reanchorSub"),
      // The last anchor may have gone from the facts while the menu stood open.
      guard: () => facts().previous !== null,
      run: callbacks.onReanchor,
    },
    {
      icon: "anchor",
      title: t("anchorConsole.startAnchor"),
      sub: t("anchorConsole.startAnchorSub"),
      apart: folded !== null || canCancel,
      // Listed in every mode, but refused once the boat is at anchor.
      guard: () => facts().mode !== "anchored",
      run: callbacks.onStartAnchoring,
    },
    {
      icon: "clock",
      title: t("anchorConsole.alreadyDown"),
      sub: t(isDropOnTrack ? "anchorConsole.findDrop" : "anchorConsole.placeOnChart"),
      run: callbacks.onAlreadyDown,
    },
    callbacks.onSternTo && {
      icon: "stern",
      title: t("anchorConsole.sternTo"),
      sub: t("anchorConsole.sternToSub"),
      run: callbacks.onSternTo,
    },
    callbacks.onHelp && { icon: "help", title: t("anchorConsole.help"), apart: true, run: callbacks.onHelp },
  ];
}
