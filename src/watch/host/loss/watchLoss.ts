// A phone's guard over the watches that it holds, for when the core is slow, silent or dead.
import { isRecord, type JsonRecord, recordOf } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import { type LossSummary, lossSummary } from "../../power/powerHolds.ts";
import { type ArmPlan, armFacts, armPlan } from "./armPlan.ts";
import { type OutputJudged, type PresentedNow, PresentGuard } from "./presentGuard.ts";

/** How long a tone's player that died waits before it starts again, by the deaths in a row. */
const BEEP_RETRY_MS = [500, 1000, 2000, 4000, 8000] as const;
const BEEP_RETRY_MAX_MS = 8000;

export interface ToneRestart {
  readonly deaths: number;
  readonly waitMs: number;
}

/** What to show and play of a dead core, with what is watched. */
export type LossRecord = JsonRecord & LossSummary & { readonly anchorAlarmOn: boolean };

export type LossAnswer = ArmPlan | PresentedNow | OutputJudged | ToneRestart | LossRecord | boolean | null;

/** Each holds what it was told until the phone's program ends. */
export function createWatchLoss(): (request: JsonRecord) => LossAnswer {
  const guard = new PresentGuard();
  let held: JsonRecord = {};
  let anchorAlarmOn = true;
  let isSwitchTold = false;
  let deadman: JsonRecord = {};

  const update = (request: JsonRecord): LossRecord => {
    if (isRecord(request.facts)) held = request.facts;
    if (typeof request.anchorAlarmOn === "boolean") {
      anchorAlarmOn = request.anchorAlarmOn;
      isSwitchTold = true;
    } else if (!isSwitchTold && typeof request.restoreAlarmOn === "boolean") {
      anchorAlarmOn = request.restoreAlarmOn;
    }
    if (isRecord(request.deadman) && isRecord(request.deadman.sound)) deadman = request.deadman;
    return { ...deadman, ...lossSummary(held, anchorAlarmOn), anchorAlarmOn };
  };

  return (request) => {
    if (isRecord(request.arm)) return armPlan(armFacts(request.arm));
    if (isRecord(request.present)) return guard.ask(request.present, lossSummary(held, anchorAlarmOn));
    if (isRecord(request.restart)) return toneRestart(recordOf(request.restart));
    return update(request);
  };
}

function toneRestart({ once, deaths, ranMs }: JsonRecord): ToneRestart {
  if (once === true) return { deaths: 1, waitMs: 0 };
  const isSteady = isFiniteNumber(ranMs) && ranMs >= BEEP_RETRY_MAX_MS;
  const count = isSteady || !isFiniteNumber(deaths) ? 1 : Math.max(0, deaths) + 1;
  return { deaths: count, waitMs: BEEP_RETRY_MS[count - 1] ?? BEEP_RETRY_MAX_MS };
}
