// In a build for one computer the page hears the sample boat there, unless instruments were chosen.
import type { CoreHandle } from "./coreHandle.ts";

declare const __QM_SAMPLE_BOAT__: string | undefined;

export function hearSampleBoat(core: CoreHandle): void {
  if (typeof __QM_SAMPLE_BOAT__ !== "string" || core.where !== "page") return;
  const link = { url: __QM_SAMPLE_BOAT__, token: null };
  const release = core.onWatchState(({ instrumentConnection }) => {
    // The first word may come before there is anything to release.
    queueMicrotask(() => release());
    if (!instrumentConnection) core.command({ type: "instruments.link", transport: "signalk", link });
  });
}
