// The alarm and event log where a phone's host keeps it, also while the page is closed.
import { AlarmLog, usePageAlarmLog } from "../../storage/alarmLog/alarmLog.ts";
import type { LogSlice } from "../../storage/alarmLog/hostAlarmLog.ts";
import type { NativeHost } from "../platform/nativeHost.ts";

/** To be called before anything is logged. */
export function keepLogWithHost(host: Pick<NativeHost, "call">): void {
  const log = new AlarmLog({
    logEvent: (event) => host.call("logEvent", { ...event }),
    readLog: async (read) => (await host.call("readLog", { ...read })) as LogSlice,
  });
  usePageAlarmLog(log);
}
