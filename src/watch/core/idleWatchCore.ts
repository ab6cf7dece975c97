// The watch core: one input a step, one output, and no clock, timer, socket or file of its own.
import { savedVoice, useCoreLang, useVoiceLang } from "../../i18n/coreLangs.ts";
import { lang } from "../../i18n/index.ts";
import { asText, type JsonRecord, recordOf } from "../../json.ts";
import type { CoreHost } from "../context.ts";
import type { CoreInput } from "../input.ts";
import type { CoreOutput, CoreSnapshot, WatchCore } from "../watchState.ts";
import { buildOutput } from "./buildOutput.ts";
import { type CoreConfig, type CoreState, newCoreState } from "./coreState.ts";
import { caughtUp } from "./inputFacts.ts";
import { type CoreParts, KEPT_PARTS, makeParts, missingParts } from "./parts.ts";
import type { Stage } from "./stage.ts";
import { runStages, stagesFor } from "./stages.ts";
import { newFrame } from "./stepFrame.ts";

/**
 * The name need not exist at run time, and typeof on an undeclared name gives "undefined" instead
 * of throwing. A plain read in its place would stop the module from loading.
 */
declare const __QM_VERSION__: string | undefined;

/** The short hash of the sources that this script was built from. */
export const version = typeof __QM_VERSION__ === "string" ? __QM_VERSION__ : "dev";

export class IdleWatchCore implements WatchCore {
  private readonly version: string;
  private readonly core: CoreState;
  private readonly parts: CoreParts;
  private readonly stages: readonly Stage[];

  constructor(config: CoreConfig, saved: JsonRecord, host: CoreHost) {
    this.version = config.version || version;
    this.core = newCoreState(config, saved, host);
    // Both languages are held by the i18n modules, not by this object: snapshot() reads them back
    // through lang() and savedVoice(). A second core made in the same process would therefore
    // change them for the first.
    useVoiceLang(asText(saved.voice));
    useCoreLang(asText(saved.lang));
    this.parts = makeParts(saved, host);
    // Can only be set once the parts exist, so newCoreState, which runs before them, cannot do it.
    this.core.asksSaid = this.parts.depthWindow.asks;
    this.stages = stagesFor(this.parts);
  }

  step(input: CoreInput): CoreOutput {
    const { core, parts } = this;
    const step = newFrame(caughtUp(input), parts, core);
    // The flag is set even when nothing is missing, so the parts are searched in the first step
    // only.
    if (!core.lackSaid) {
      core.lackSaid = true;
      const missing = missingParts(parts);
      if (missing.length > 0) step.logs.push({ kind: "parts-missing", parts: missing });
    }
    // The stages hand on their results by writing into the frame, so the output must be built
    // after the last of them.
    runStages(this.stages, parts, step, core);
    return buildOutput(parts, step, core, version);
  }

  snapshot(): CoreSnapshot {
    const { core, parts } = this;
    const { stepCount, lastInputKind, lastMonotonicMs, lastWallMs, vesselRuns } = core;
    // The core has no clock of its own, so the parts are asked as of the times that the last
    // counted inputs carried.
    const clock = { t: lastWallMs, m: lastMonotonicMs };
    // Each record is stored under its part's name, the same key that makeParts reads from `saved`:
    // renaming a part on one side only would lose its state at a restart.
    const kept = KEPT_PARTS.map((name) => [name, parts[name].snapshot(clock)] as const);
    return {
      version: this.version,
      stepCount,
      lastInputKind,
      lastMonotonicMs,
      ...Object.fromEntries(kept.filter(([, record]) => record !== undefined)),
      lang: lang(),
      voice: savedVoice(),
      vesselRuns,
    };
  }
}

export type MakeCore = (config: CoreConfig, snapshot: unknown, host: CoreHost) => WatchCore;

/** A core that goes on from the last restart record that its host kept; without one it starts anew. */
export const create = (config: CoreConfig, snapshot: unknown, host: CoreHost): IdleWatchCore =>
  new IdleWatchCore(config, recordOf(snapshot), host);
