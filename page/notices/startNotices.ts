// Puts the page's notices together: messages as notifications, pushes, the question about them, and the account's news.
import { callWithDeadline } from "../backend/backendCall.ts";
import { featureOn } from "../backend/buildSettings.ts";
import type { CoreHandle } from "../core/coreHandle.ts";
import type { ServiceBridge } from "../core/serviceBridge.ts";
import type { Follow } from "../elements/view.ts";
import { MessageNotifications } from "../model/notices/messageNotifications.ts";
import { onMessageOpen } from "../model/notices/messageOpen.ts";
import { NOTICE_KINDS, type NoticeKind } from "../model/notices/notice.ts";
import { NoticesReader } from "../model/notices/noticesReader.ts";
import { nativePushDevice, webPushDevice } from "../model/notices/pushDevice.ts";
import { LEAVE_MS, PushRegistration } from "../model/notices/pushRegistration.ts";
import { deviceTexts } from "../platform/deviceTexts.ts";
import { nativeHost } from "../platform/nativeHost.ts";
import { DeviceNotices } from "./deviceNotices.ts";
import type { NoticeAnswer } from "./newsList.ts";
import type { NewsTargets } from "./newsRows.ts";
import { NotifyQuestion } from "./notifyQuestion.ts";

/**
 * The little that the notices need of an account: who is signed in, word of changes, and hooks
 * around leaving it.
 */
export interface NoticesAccount {
  readonly snapshot: { readonly user: { readonly id: string } | null };
  subscribe(changed: () => void): unknown;
  beforeAccountExit(hook: () => unknown): void;
  whenExitFailed(hook: () => unknown): void;
}

export interface Notices {
  readonly push: PushRegistration;
  readonly question: NotifyQuestion;
  readonly device: DeviceNotices;
  readonly reader: NoticesReader;
  /** A screen that can answer a kind of notice registers how. */
  readonly answers: Map<NoticeKind, NoticeAnswer>;
  /** A screen that news can lead to puts itself here. */
  readonly targets: { -readonly [Name in keyof NewsTargets]: NewsTargets[Name] };
  /** What the ways there depend on. */
  readonly follows: Follow[];
}

export interface NoticesOptions {
  readonly core: CoreHandle;
  readonly service?: ServiceBridge | undefined;
  readonly account: NoticesAccount;
  readonly openThread: (thread: string) => void;
  /** The screens that show whether notifications are on draw again. */
  readonly changed?: () => void;
}

export function startNotices({ core, service, account, openThread, changed = () => {} }: NoticesOptions): Notices {
  // Passed on as a function, so that registration and reader see whoever is signed in at the time
  // of the call, not at the start.
  const accountId = () => account.snapshot.user?.id ?? null;
  const device = nativeHost ? nativePushDevice(nativeHost) : webPushDevice();
  const push = new PushRegistration({
    device,
    account: accountId,
    // Only the unregistering gets its own deadline, `LEAVE_MS`, because leaving the account runs
    // it as a hook.
    call: (name, args) => callWithDeadline(name, args, name === "push_unregister" ? LEAVE_MS : undefined),
    command: (command) => core.command(command),
    texts: deviceTexts,
  });
  // `isRegistered` is asked anew at each use, since registration can come and go while the page is
  // open.
  const notifications = new MessageNotifications({ openThread, receivesPushes: () => push.isRegistered });
  notifications.follow(core);
  onMessageOpen(openThread, service);

  // Shared with the reader and handed out below: a screen that registers later counts from then
  // on, as `canAnswer` looks into the map each time.
  const answers = new Map<NoticeKind, NoticeAnswer>();
  const reader = new NoticesReader({
    account: accountId,
    call: callWithDeadline,
    shows: NOTICE_KINDS.filter(isOffered),
    canAnswer: (kind) => answers.has(kind),
  });
  const asker = () => notifications.asker();
  // Without a push device the question gets null and falls back to the page's own permission
  // through `asker`. The registration itself exists in both cases.
  const question = new NotifyQuestion({ push: device && push, asker, texts: deviceTexts, changed });
  const ownProcess = core.where === "service";
  // A core in the service counts as granted without looking at the browser's permission. Elsewhere
  // a page that lacks `Notification` is "unsupported".
  const permission = () => {
    if (ownProcess) return "granted";
    return "Notification" in globalThis ? Notification.permission : "unsupported";
  };
  const openSettings = device?.openSettings;
  const deviceNotices = new DeviceNotices({ push, question, asker, permission, openSettings });

  device?.onPushed(() => void reader.refresh());
  // One after the other: the question asks the registration whether it may ask, and the device's
  // state is built from both, so each must be up to date before the next.
  const refreshPush = async () => {
    await push.refresh();
    await question.check();
    await deviceNotices.refresh();
  };
  // Unregisters before the account is left, while the call can still be made in its name. If
  // leaving fails, the refresh brings the registration up to date for the account that stayed.
  account.beforeAccountExit(() => push.unregister());
  account.whenExitFailed(refreshPush);
  // The account that was last acted on. Subscribers may be told of other changes too, and those
  // with the same id are dropped here.
  let known: string | null = null;
  const accountChanged = () => {
    if (accountId() === known) return;
    known = accountId();
    void reader.refresh();
    void refreshPush();
  };
  account.subscribe(accountChanged);
  // Covers an account that was signed in before the subscription. Signed out, null equals `known`
  // and nothing is refreshed.
  accountChanged();
  // `targets` and `follows` start empty and are filled in place by the screens, so holders must
  // keep these same objects.
  return { push, question, device: deviceNotices, reader, answers, targets: {}, follows: [] };
}

/**
 * Decides which kinds the reader shows. A kind not named here falls under "placeContributions", so
 * a new one that belongs to another feature needs its own line.
 */
function isOffered(kind: NoticeKind): boolean {
  if (kind === "boat_transferred") return true;
  if (kind === "friend_request" || kind === "friend_accepted") return featureOn("friends");
  return featureOn(kind === "photo_tag" ? "photoTags" : "placeContributions");
}
