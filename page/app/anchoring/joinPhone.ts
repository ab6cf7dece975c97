// Joins the phone's screen around the page: the system's bars, and the foot that belongs to its gestures.
import { nativeDisplay } from "../../platform/nativeDisplay.ts";
import type { PageParts } from "../pageParts.ts";

export function joinPhone({ theme, layout, settings }: PageParts): void {
  const display = nativeDisplay;
  if (display === null) return;
  const tone = () => void display.setSystemBarsTone(theme.theme === "night" ? "dark" : "light");
  theme.onChange(tone);
  tone();
  // A task that fills the page has the whole screen, if the user wants: the smallest phones leave it little else.
  let isImmersive = false;
  const fill = () => {
    const wanted = layout.taskFills && settings.prefs.hideNavigationBar;
    if (wanted === isImmersive) return;
    isImmersive = wanted;
    void display.setImmersive(isImmersive);
  };
  layout.onFitted(fill);
  settings.onChange(fill);
  const measure = async () => {
    const insetPx = await display.bottomGestureInset();
    document.documentElement.style.setProperty("--gestures", `${insetPx}px`);
    layout.queueFit("gestures");
  };
  // It is another one when the phone is turned.
  addEventListener("resize", () => void measure());
  void measure();
}
