// Tells the core how full this device's battery is: a watch that runs on it ends with it.
import type { CoreHandle } from "./coreHandle.ts";

interface Battery extends EventTarget {
  /** From 0 to 1. */
  readonly level: number;
  readonly charging: boolean;
}

/** Only some browsers have it. */
type BatteryNavigator = { readonly getBattery?: () => Promise<Battery> };

export async function tellBattery(
  core: Pick<CoreHandle, "where" | "input" | "onStanding">,
  device: BatteryNavigator = navigator as BatteryNavigator,
): Promise<void> {
  // A phone's host tells it itself, also while no page is there.
  if (core.where === "phone") return;
  const battery = await device.getBattery?.().catch(() => undefined);
  if (!battery) return;
  const tell = () => core.input({ kind: "battery", pct: battery.level * 100, charging: battery.charging });
  battery.addEventListener("levelchange", tell);
  battery.addEventListener("chargingchange", tell);
  core.onStanding(({ state }) => {
    if (state === "running") tell();
  });
  tell();
}
