// How this device is called where it asks the boat's server for access.
import { t } from "../../../src/i18n/index.ts";
import { pageBridge } from "../../core/serviceBridge.ts";

const COMPUTERS: ReadonlyMap<string, string> = new Map([
  ["linux", "Linux"],
  ["darwin", "macOS"],
  ["win32", "Windows"],
]);

/** The model as Android's browsers tell it; newer ones say "K" for all. */
function phoneModel(): string | undefined {
  const [, model] = /; Android [\d.]+; ([^;)]+?)(?: Build[^;)]*)?[;)]/.exec(navigator.userAgent) ?? [];
  return model === "K" ? undefined : model;
}

export function signalKClientName(): string {
  const computer = pageBridge()?.platform;
  const device = (computer && COMPUTERS.get(computer)) ?? phoneModel() ?? t("instruments.webBrowser");
  return t("instruments.signalKClient", { device });
}
