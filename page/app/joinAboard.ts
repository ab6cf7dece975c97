// Joins the main bar's button that says where this device is.
import type { MainBar } from "../layout/mainBar.ts";
import type { PageSettings } from "../model/pageSettings.ts";
import { type AboardFacts, aboardButton } from "../screens/aboard/aboardButton.ts";
import type { ScreenParts } from "./plainScreen.ts";

interface AboardScreen extends Pick<ScreenParts, "watch"> {
  readonly mainBar: MainBar;
  readonly settings: PageSettings;
}

export function joinAboard({ mainBar, settings, watch: { core } }: AboardScreen): void {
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
