// The device's diary, sent to the backend after a crash when the user allows it.
import { recordOf } from "../../../src/json.ts";
import { logAlarmRow, readAlarmRows } from "../../../storage/alarmLog/alarmLog.ts";
import type { AlarmLogEvent } from "../../../storage/alarmLog/alarmLogPages.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { type BackendClient, backendClient } from "../../backend/backendClient.ts";
import { buildId } from "../../backend/buildSettings.ts";
import { type PageError, pageErrors } from "../../diagnostics/pageErrors.ts";
import { deviceDiagnostics } from "../../platform/deviceDiagnostics.ts";
import { type DeviceTexts, deviceTexts } from "../../platform/deviceTexts.ts";
import { nativeHost } from "../../platform/nativeHost.ts";
import { aloneAs } from "../../run/oneTab.ts";
import { timeId } from "../../run/timeId.ts";
import { accountStore } from "../account/accountStore.ts";
import { diaryRowsOf, diaryTrigger, exitTime, sanitisedRow } from "./diaryRows.ts";
import { noticeLostPages } from "./lostPages.ts";

const SWITCH_KEY = "quillomarn:crash-diary";
/**
 * Holds when the last stored diary was begun, in wall-clock milliseconds. A missing or unreadable
 * value counts as 0, as if nothing was ever sent.
 */
const SENT_KEY = "quillomarn:crash-diary-sent";
const DEVICE_KEY = "quillomarn:crash-diary-device";
const ERRORS_A_MINUTE = 20;
const MINUTE_MS = 60_000;
const IDLE_MS = 2000;
const CHECK_MS = 15 * MINUTE_MS;
const ASK_MS = 6 * 60 * MINUTE_MS;
/** The server takes a mebibyte of them. */
const ROWS_MAX = 1000;
/**
 * Counted in characters of JSON, not in bytes. That leaves 148,576 of the mebibyte's 1,048,576
 * bytes for the exits, the other fields and characters that take more than one byte.
 */
const ROWS_MAX_CHARACTERS = 900_000;
const LINES_MAX = 300;

const changes = new Listeners<void>();

/** Off until the user turns it on. */
export const crashDiarySwitch = {
  // Only the exact text "on" counts, so a device that never stored a choice is off.
  get: (): boolean => deviceTexts.getItem(SWITCH_KEY) === "on",
  set(on: boolean): void {
    deviceTexts.setItem(SWITCH_KEY, on ? "on" : "off");
    changes.tell();
  },
  onChange: (hear: () => void) => changes.add(hear),
} as const;

export interface DiaryParts {
  readonly client: Pick<BackendClient, "insert">;
  readonly account: () => string | null;
  readonly isOn: () => boolean;
  readonly texts: DeviceTexts;
  readonly rows: (sinceTime: number) => Promise<readonly AlarmLogEvent[]>;
  readonly device: typeof deviceDiagnostics;
}

const OWN: DiaryParts = {
  client: backendClient,
  account: () => accountStore.snapshot.user?.id ?? null,
  isOn: crashDiarySwitch.get,
  texts: deviceTexts,
  rows: async (sinceTime) => (await readAlarmRows({ sinceTime })).entries,
  device: deviceDiagnostics,
};

const alone = aloneAs("quillomarn-crash-diary");
let sending: Promise<boolean> | null = null;

/** Answers whether a row was stored. Never throws. `force`: also when nothing crashed. */
export function sendCrashDiary(force = false, parts = OWN): Promise<boolean> {
  // A call during a sending gets that sending's promise, and its own `force` and `parts` count for
  // nothing. However the sending ends, the next call can start afresh.
  sending ??= alone(() => send(force, parts))
    .catch((error) => {
      console.warn("crash diary not sent", error);
      return false;
    })
    .finally(() => {
      sending = null;
    });
  return sending;
}

async function send(force: boolean, { client, account, isOn, texts, rows, device }: DiaryParts): Promise<boolean> {
  const user = account();
  if (user === null || !isOn()) return false;
  // Taken before the reading: a row logged while the diary is read or stored is newer than this
  // mark, so the next sending still covers it.
  const began = Date.now();
  const since = Number(texts.getItem(SENT_KEY) ?? 0) || 0;
  const [events, told] = await Promise.all([rows(since), device()]);
  const diary = diaryRowsOf(events);
  // An exit that tells no time cannot be placed before the last sending, so it is kept.
  const exits = (told?.exits ?? []).filter((exit) => exitTime(exit) === 0 || exitTime(exit) > since);
  // A crash names the trigger even when forced; "debug" stands only where none is found. A forced
  // sending, too, needs a row or an exit to tell of.
  const trigger = diaryTrigger(diary, exits) ?? (force ? "debug" : null);
  if (trigger === null || (diary.length === 0 && exits.length === 0)) return false;
  // The reading takes time: if the account changed meanwhile, these rows must not be stored under
  // the earlier user.
  if (account() !== user) return false;
  const { error } = await client.insert("device_diagnostics", {
    ...{ user_id: user, device_id: deviceId(texts), trigger, app_build: buildId, platform: platformName() },
    ...modelOf(navigator.userAgent),
    since: since === 0 ? null : new Date(since).toISOString(),
    rows: fitting(diary),
    exits,
  });
  // A refusal comes back as a value. Thrown, it skips the mark below, so the same span is read
  // again at the next sending.
  if (error) throw error;
  texts.setItem(SENT_KEY, JSON.stringify(began));
  return true;
}

/** The newest rows that the server takes. */
function fitting(diary: readonly AlarmLogEvent[]): readonly object[] {
  let room = ROWS_MAX_CHARACTERS;
  const kept: object[] = [];
  // Goes from the newest back and stops at the first row that does not fit, so what is kept has no
  // gap. With rows of 1,000 characters each, 900 use up the room exactly and the 901st ends the
  // loop.
  for (const event of diary.slice(-ROWS_MAX).toReversed()) {
    const row = sanitisedRow(event);
    room -= JSON.stringify(row).length;
    if (room < 0) break;
    kept.push(row);
  }
  return kept.reverse();
}

function deviceId(texts: DeviceTexts): string {
  // Made at the first sending and kept, so that later diaries of this device carry the same id.
  const kept = texts.getItem(DEVICE_KEY);
  if (kept) return kept;
  const made = timeId();
  texts.setItem(DEVICE_KEY, made);
  return made;
}

export function platformName(): string {
  if (nativeHost) return "phone";
  const { platform } = recordOf(Reflect.get(globalThis, "quillomarnDesktop"));
  return typeof platform === "string" ? `desktop ${platform}` : "web";
}

/** What stands between the first brackets of the browser's name for itself: the system, and on phones the model. */
function modelOf(agent: string): { readonly device_model: string; readonly os_version: string } {
  // "(Linux; Android 14; Model X)" gives the model "Model X" and the system "Android 14". A single
  // part fills both fields; without brackets both are empty.
  const parts = (/\(([^)]*)\)/.exec(agent)?.[1] ?? "").split(";").map((part) => part.trim());
  return { device_model: (parts.at(-1) ?? "").slice(0, 200), os_version: (parts[1] ?? parts[0] ?? "").slice(0, 100) };
}

/** For a problem report: starts, crashes, alarms, delays and errors, the newest last. */
export async function diaryLines(): Promise<readonly string[]> {
  // Reads from time 0, whatever was sent already and however the switch stands.
  const events = diaryRowsOf(await OWN.rows(0));
  return events.slice(-LINES_MAX).map((event) => {
    const { kind, data } = sanitisedRow(event);
    return `${new Date(event.t).toISOString()} ${kind} ${JSON.stringify(data)}`;
  });
}

/** So many errors of a minute are logged; the count begins anew with the next one of the clock. */
export function errorLogger(log: typeof logAlarmRow = logAlarmRow): (error: PageError) => void {
  let minute = 0;
  let count = 0;
  return ({ t, kind, message, stack }) => {
    const now = Math.floor(t / MINUTE_MS);
    // Errors at 59,999 and 60,000 ms fall into minutes 0 and 1, so 20 just before the boundary and
    // 20 just after it are all logged.
    if (now !== minute) [minute, count] = [now, 0];
    count += 1;
    if (count <= ERRORS_A_MINUTE) log("page-error", "web", { kind, message, ...(stack && { stack }) }, t);
  };
}

const idle = (): Promise<unknown> =>
  new Promise((resolve) => {
    if ("requestIdleCallback" in globalThis) requestIdleCallback(resolve, { timeout: IDLE_MS });
    else setTimeout(resolve, IDLE_MS);
  });

let isStarted = false;
/**
 * So far in the past that the next check asks at once.
 */
let askedAt = Number.NEGATIVE_INFINITY;
let isWanted = false;

/** Whether somebody looks into this account's troubles now. */
async function checkDebug(): Promise<void> {
  if (OWN.account() === null || !OWN.isOn()) {
    isWanted = false;
    askedAt = Number.NEGATIVE_INFINITY;
    return;
  }
  if (Date.now() - askedAt >= ASK_MS) {
    // Set before the answer comes, so that an overlapping check does not ask again. A failed
    // question also waits the six hours, and the earlier answer stays. With a check every 15
    // minutes, about 24 checks share one answer.
    askedAt = Date.now();
    const { data, error } = await backendClient.rpc("diary_wanted");
    if (!error) isWanted = data === true;
  }
  if (isWanted) await sendCrashDiary(true);
}

/** Once, before anybody is signed in. */
export function startCrashDiary(): void {
  if (isStarted) return;
  isStarted = true;
  pageErrors.subscribe(errorLogger());
  noticeLostPages().catch((error) => console.warn("lost pages:", error));
  let account: string | null = null;
  const take = async () => {
    const now = OWN.account();
    if (now === account) return;
    // Noted before the first wait: the store may tell of other changes meanwhile, and they must
    // not start this again for the same account.
    account = now;
    if (now === null) return;
    askedAt = Number.NEGATIVE_INFINITY;
    await idle();
    await sendCrashDiary();
    await checkDebug();
  };
  accountStore.subscribe(() => void take());
  // An account that is there already may bring no change to hear of.
  void take();
  setInterval(() => void checkDebug(), CHECK_MS);
}
