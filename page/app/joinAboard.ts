/*
 * Puts the aboard button into the main bar. Its facts come from the core's watch state and the
 * settings, with false for what is absent, and a changed watch state redraws the bar and the
 * button's menu.
 */
import { type AboardFacts, aboardButton } from "../screens/aboard/aboardButton.ts";
import type { PageParts } from "./pageParts.ts";

export function joinAboard({ mainBar, settings, watch: { core } }: PageParts): void {
  const facts = (): AboardFacts => {
    const { aboard, track } = core.watchState ?? {};
    return {
      ashore: aboard?.ashore ?? false,
      onBoat: settings.vessels.active !== undefined,
      recording: track?.record ?? false,
    };
  };
  const button = aboardButton(facts, {
    onAboard: (ashore) => core.command({ type: "aboard.tap", aboard: ashore }),
  });
  mainBar.add(button);
  core.onWatchState(() => {
    mainBar.draw();
    button.menu?.draw();
  });
}
