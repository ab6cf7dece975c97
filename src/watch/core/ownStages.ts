// The stages in which the core reads an input for itself: budgets, the clock, its counters, its own commands.
import { useCoreLang, useVoiceLang } from "../../i18n/coreLangs.ts";
import { asText, isRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { BULK_SLICE_BYTES } from "../coreBlocks/releaseRead.ts";
import { RUNNING_KEY } from "../host/log/runningRecord.ts";
import { hostPowerOf } from "../input.ts";
import { batteryCharging, batteryFact } from "../power/battery.ts";
import type { CoreLogRow } from "../request.ts";
import type { CoreState } from "./coreState.ts";
import { guarded } from "./guarded.ts";
import { commandOf, hostLogRows, inputKind } from "./inputFacts.ts";
import { always, clocked, type Stage } from "./stage.ts";

const IGNORED_INPUT = { kind: "ignored-input" };

export const ownStages = {
  /** Every step but a wake for bulk work leaves the blocks that came alone. */
  budget: always([], ({ release }, { input }) => {
    // Written in every step, because the release reader outlives the step: the allowance of one
    // bulk wake would otherwise carry over into the next input.
    release.budget = input.kind === "wake" && input.bulk === true ? BULK_SLICE_BYTES : 0;
  }),

  clocks: clocked([], ({ clock, depth }, { logs }, _, c) => {
    // The clock is stepped first, so apartMs belongs to this step. Zero means there is nothing to
    // tell; any other value goes to the log and to depth alike.
    clock.step(c);
    if (clock.apartMs === 0) return;
    logs.push({ kind: "clocks-apart", byMs: clock.apartMs });
    depth.clocksApart(clock.apartMs);
  }),

  discipline: always([], ({ clock }, { input }) => {
    if (input.kind !== "fix" || input.source !== "gps") return;
    const { fixTime, clockUncertaintyMs, t: wall, m } = input;
    // A fix without its own time, or without either device clock, cannot tie GPS time to the
    // device and is passed over.
    if (!isFiniteNumber(fixTime) || wall === undefined || m === undefined) return;
    // fixTime stands in when the fix has no separate gpsTime. An unknown uncertainty is left out
    // of the call, not passed as a number.
    const gpsTime = isFiniteNumber(input.gpsTime) ? input.gpsTime : fixTime;
    const uncertaintyMs = isFiniteNumber(clockUncertaintyMs) ? { uncertaintyMs: clockUncertaintyMs } : {};
    clock.disciplineFix({ gpsTime, fixTime, wall, m, ...uncertaintyMs });
  }),

  notifyPrefs: always(
    ["notifyRule"],
    ({ notifyRule }, { input }, { host }) => {
      const command = commandOf(input, "notify.prefs");
      if (command) notifyRule.command(host, command);
    },
    IGNORED_INPUT,
  ),

  count: always(
    [],
    (_, { input, logs }, core) => {
      // Counts inputs without times as well. Each clock is kept separately, so an input with m but
      // no t moves only the monotonic time. snapshot() and the weather view read these values
      // later.
      core.stepCount += 1;
      core.lastInputKind = inputKind(input);
      if (isFiniteNumber(input.m)) core.lastMonotonicMs = input.m;
      if (isFiniteNumber(input.t)) core.lastWallMs = input.t;
      logs.push(...hostLogRows(input));
    },
    IGNORED_INPUT,
  ),

  swingWatch: always([], (_, { input }, core) => {
    const command = commandOf(input, "swing.watch");
    if (command && isFiniteNumber(input.m)) {
      // Anything but `on: true` ends the watch: negative infinity lies before every real time, so
      // no span reckoned from it can look recent.
      core.swingWatchedM = command.on === true ? input.m : Number.NEGATIVE_INFINITY;
    }
  }),

  language: always([], (_, { input }, core) => {
    const command = commandOf(input, "i18n.lang");
    if (!command) return;
    // Both calls are made before the test. Written inside the `||`, the voice would be skipped
    // whenever the first call answered true.
    const shown = useCoreLang(asText(command.lang));
    const spoken = useVoiceLang(asText(command.voice));
    if (shown || spoken) core.dirty = true;
  }),

  screen: always([], (_, { input }, core) => {
    if (input.kind !== "screen") return;
    // A report without `on` counts as on. The time is stamped only on the change from off to on,
    // so with reports of on at m 100 and 200 after an off, 100 stays. That is why screenOn is
    // updated last.
    const on = input.on !== false;
    if (on && !core.screenOn && isFiniteNumber(input.m)) core.screenOnAtM = input.m;
    core.screenOn = on;
  }),

  ownBattery: always([], (_, { input }, core) => {
    if (input.kind === "battery") core.battery = batteryFact(input.pct, batteryCharging(input));
  }),

  hostPower: always([], (_, { input, logs }, core) => {
    if (input.kind !== "power") return;
    const power = hostPowerOf(input);
    // Added only when the power record holds a battery. Being spread last, it wins over a
    // `charging` that the record itself carries.
    const charging = isRecord(power.battery) ? { charging: batteryCharging(power.battery) } : {};
    core.hostPower = { ...power, ...charging };
    keepRunning(core, power.running, logs);
  }),

  alarmTestCommand: clocked([], ({ alarmTest }, { input }, _, c) => {
    if (input.kind === "command" && input.cmd) alarmTest.command(c, input.cmd);
  }),
} satisfies Record<string, Stage>;

/**
 * Keeps what the host says it runs, for the host's own restart: it reads the record before any core is there. A refused
 * write is tried again at the next power record.
 */
function keepRunning(core: CoreState, running: unknown, logs: CoreLogRow[]): void {
  // A power record without this part leaves what was stored earlier untouched.
  if (!isRecord(running)) return;
  const text = JSON.stringify(running);
  // Compares the text, so an unchanged record costs no write. The same fields in another order
  // count as a change.
  if (text === core.runningKey) return;
  guarded(logs, "running-record-failed", () => {
    // The text is remembered only after the store has accepted it. A throw is logged by guarded
    // and leaves runningKey as it was, so it leads to another try just as a refusal does.
    if (core.host.kvPut(RUNNING_KEY, text)) core.runningKey = text;
    else logs.push({ kind: "running-record-refused" });
  });
}
