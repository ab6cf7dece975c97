// The depth of a spot in a few words, for cards that have one line for it.
import { t } from "../../../src/i18n/index.ts";
import type { SpotStatus } from "../../model/spot/spotStatus.ts";
import { chartedWords } from "./chartedWords.ts";
import { depthWords } from "./spotWords.ts";

const NOW = { previewAt: null, notMaintained: false, isAsCharted: false } as const;

export function spotDepthText(status: SpotStatus | null): string {
  if (!status) return t("readout.depthNotLoaded");
  const { head, figures } = status.kind === "charted" ? chartedWords(status, NOW) : depthWords(status, null);
  const [depth] = figures;
  return depth ? `${depth.value} ${depth.unit}` : head;
}
