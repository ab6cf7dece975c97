// The watch core that a phone's own program runs, beside the page.
import type { CoreToPage } from "../../src/coreHost/hostMessages.ts";
import { asText, isRecord } from "../../src/json.ts";
import { CORE_EVENT, PHONE_EVENT, type PhoneCalls } from "../../src/phone/phoneMessages.ts";
import { GUARDS } from "../../src/watch/host/guardTimings.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import type { NativeHost } from "../platform/nativeHost.ts";
import type { CoreHandle } from "./coreHandle.ts";
import { LinkedCore } from "./linkedCore.ts";
import { presentSilence } from "./silentCore.ts";

export function phoneCoreLink(host: NativeHost): CoreHandle {
  const send = (message: PhoneCalls["core.send"]) => {
    host.call("core.send", { ...message }).catch((error: unknown) => console.warn("the phone's core:", error));
  };
  const core = new LinkedCore("phone", send);
  let last: CoreOutput | undefined;
  let isSilent = false;
  let heardM = performance.now();
  const hear = (data: object) => {
    heardM = performance.now();
    // The phone's program and this page are of one build.
    const message = data as CoreToPage;
    if (message.type === "out" && isRecord(message.out)) last = core.heard(message.out);
    else if (isSilent && last !== undefined) core.present(last);
    isSilent = false;
  };
  let askedM = heardM;
  setInterval(() => {
    const m = performance.now();
    // The page itself was frozen: that time is no silence of the core.
    if (m - askedM > 2 * GUARDS.pollMs) heardM = m;
    askedM = m;
    send({ type: "ping", id: Math.round(m) });
    isSilent = m - heardM > GUARDS.staleMs;
    if (isSilent) presentSilence(core, last, Math.round((m - heardM) / 1000));
  }, GUARDS.pollMs);
  host
    .on(PHONE_EVENT, ({ kind, reason }) => core.raised(asText(kind) ?? "", reason))
    .catch((error: unknown) => console.warn("the phone's events:", error));
  host.on(CORE_EVENT, hear).then(
    // What stands now, also for a page that was closed for a while.
    () => send({ type: "init" }),
    (error: unknown) => core.stand({ state: "failed", error: String(error) }),
  );
  return core;
}
