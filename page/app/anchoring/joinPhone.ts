// Joins the phone's screen around the page: the system's bars, and the foot that belongs to its gestures.
import { nativeDisplay } from "../../platform/nativeDisplay.ts";
import type { PageParts } from "../pageParts.ts";

export function joinPhone({ theme, layout }: PageParts): void {
  const display = nativeDisplay;
  if (display === null) return;
  const tone = () => void display.setSystemBarsTone(theme.theme === "night" ? "dark" : "light");
  theme.onChange(tone);
  tone();
  // A task that fills the page has the whole screen: the smallest phones leave it little else.
  let isImmersive = false;
  layout.onFitted(() => {
    if (layout.taskFills === isImmersive) return;
    isImmersive = layout.taskFills;
    void display.setImmersive(isImmersive);
  });
  const measure = async () => {
    const insetPx = await display.bottomGestureInset();
    document.documentElement.style.setProperty("--gestures", `${insetPx}px`);
    layout.queueFit("gestures");
  };
  // It is another one when the phone is turned.
  addEventListener("resize", () => void measure());
  void measure();
}
