// The desktop application's main process: its start-up, its parts joined, and its end.
import { resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { webMono } from "../node/webMono.ts";
import type { ServiceToMain } from "../src/coreHost/hostMessages.ts";
import { errorMessage } from "../src/errorMessage.ts";
import { AlarmPlayer } from "./alarmPlayer.ts";
import { bundleResponse } from "./bundleOrigin.ts";
import type { MainLog } from "./mainLog.ts";
import { APP_NAME, createWindow, GRANTED, type MainWindow, mayStopWatch, ORIGIN, ORIGIN_HOST } from "./mainWindow.ts";
import type { Predecessor } from "./predecessor.ts";
import { sandboxUnusable } from "./sandboxProbe.ts";
import { ServiceSupervisor } from "./serviceSupervisor.ts";
import type { DesktopShell } from "./shell/desktopShell.ts";
import { openSound, soundHindrance } from "./soundOutput.ts";
import { systemPlayer, systemSpeech } from "./systemSound.ts";
import { keepTheme } from "./themeFile.ts";
import { Updates } from "./updates.ts";
import { UserNotes } from "./userNotes.ts";
import { WatchHindrances } from "./watchHindrances.ts";
import { WatchPresenter } from "./watchPresenter.ts";

export interface MainPaths {
  readonly bundle: string;
  readonly serviceScript: string;
}

/** What the service says, and what is done about it. */
type Handlers = { [Type in ServiceToMain["type"]]?: (message: Extract<ServiceToMain, { type: Type }>) => void };

/** By then the service has said whether a watch is set. */
const SERVICE_START_MS = 10_000;
/** How long a watch goes on without a window before the next try to open one. */
const WINDOW_AGAIN_MS = 30_000;
const SILENCE_KEY = "CommandOrControl+Alt+S";

/** A hidden, minimised or covered window goes on at full speed, and sounds without being touched first. */
const ENGINE_SWITCHES = [
  "disable-renderer-backgrounding",
  "disable-background-timer-throttling",
  "disable-backgrounding-occluded-windows",
  "disable-features=CalculateNativeWinOcclusion",
  "autoplay-policy=no-user-gesture-required",
];

/**
 * Joins the parts and runs the application until the window is open and updates, if any, have
 * begun. The order matters: the guard starts before anything is awaited, the instance lock comes
 * before the service, and the service comes before the window, so that a watch doesn't depend on a
 * window. The promise also resolves early, when another instance holds the lock or when the start
 * is given up.
 */
export async function start(
  shell: DesktopShell,
  { writeLog, log }: MainLog,
  paths: MainPaths,
  predecessor?: Predecessor,
): Promise<void> {
  const inUserData = (name: string) => resolve(shell.userDataDir, name);
  // Both stay undefined for a good part of the start, `updates` perhaps for good, so the callbacks
  // below reach them with `?.`.
  let main: MainWindow | undefined;
  let updates: Updates | undefined;
  const showWindow = () => main?.comeForward();

  const notes = new UserNotes({
    shell,
    firewallNoted: inUserData("firewall-noted"),
    showWindow,
    // `service` is declared further down. This works because the callback runs later; a call while
    // these parts are being built would throw.
    openThread: (thread) => service.send({ type: "message-open", thread }),
  });
  const player = new AlarmPlayer({
    dir: inUserData("alarm-tones"),
    command: systemPlayer,
    say: systemSpeech,
    fault: (why) => {
      log(`alarm sound: ${why}`);
      notes.soundFailed(why);
    },
    // Unlike `send`, `stand` has the message told again to a service that is started anew. This
    // one describes a state, which a new service must know as well.
    fallback: (on) => service.stand({ type: "sound-fault", on }),
    open: openSound,
    beep: () => shell.beep(),
  });
  const hindrances = new WatchHindrances({
    askSound: soundHindrance,
    tell: (found) => service.stand({ type: "hindrances", found }),
  });
  const watch = new WatchPresenter({
    shell,
    player,
    hindrances,
    window: () => main?.window,
    silenceCore: () => service.send({ type: "silence" }),
    endService: () => service.replace("it says nothing any more"),
    busyChanged: () => updates?.busyChanged(),
    log,
    now: webMono,
  });
  const service = new ServiceSupervisor({
    shell,
    script: paths.serviceScript,
    dir: inUserData("watch-core"),
    left: predecessor?.left,
    origin: ORIGIN,
    // The cast is needed because the compiler can't tie a handler to its message's type once it is
    // looked up by name. A type without a handler is passed over here.
    hear: (message) => (handlers[message.type] as ((message: ServiceToMain) => void) | undefined)?.(message),
    restarted: () => {
      watch.serviceReplaced();
      main?.window.reload();
    },
    mute: () => watch.serviceFailed(),
    writeLog,
    log,
  });

  const handlers: Handlers = {
    // With a watch set, a service that can't boot is replaced and the watch goes on. Without one
    // there is nothing to guard, and the application ends with an error.
    failed: ({ error }) => {
      if (watch.isWatching) {
        watch.serviceFailed();
        predecessor?.relieve();
        return service.replace(error);
      }
      cannotStart(
        `Quillomarn could not start its background service: ${error}\n\nIs Quillomarn already open on this computer?`,
      );
    },
    guard: ({ frame }) => watch.heardFromCore(frame),
    // The status is taken in first and the predecessor relieved after it, so that the watch is
    // held here before the other lets go.
    status: (status) => {
      watch.setWatch(status);
      predecessor?.relieve();
    },
    sample: ({ level, ms }) => player.sample(level, ms),
    notice: ({ tone, words }) => player.notice(tone, words),
    theme: ({ theme }) => keepTheme(inUserData("theme.json"), theme),
    listen: ({ why }) => notes.noteFirewall(why),
    notify: (message) => notes.messageNote(message),
  };

  function cannotStart(message: string): void {
    // Must come before "quit" is sent, or the service's exit would be taken for a crash and
    // answered with a restart.
    service.ending();
    service.send({ type: "quit" });
    log(message);
    // The process stays until the box is answered, and `finally` ends it even if the box can't be
    // shown.
    shell.ask({ type: "error", title: APP_NAME, message, buttons: ["OK"], defaultId: 0 }).finally(() => shell.exit(1));
  }

  if (predecessor) watch.goOn();
  watch.startGuard();
  // A second start ends here, before any service is forked. The first instance brings its window
  // forward instead.
  if (!(await shell.lockInstance(showWindow))) return shell.quit();
  let chimes = false;
  shell.on("ended", () => {
    // Once a chime has begun, `||=` neither calls `ended` again nor lets a later event reset the
    // flag.
    chimes ||= watch.ended();
  });
  shell.on("sleeps", () => watch.sleeps());
  shell.on("before-quit", () => {
    service.ending();
    predecessor?.relieve();
    // The chime of a watch that the system ends outlives this process.
    if (!chimes) player.stop();
    shell.releaseShortcuts();
    service.send({ type: "quit" });
  });
  shell.on("windows-closed", () => shell.quit());
  shell.on("interrupted", async () => {
    if (!watch.isArmed || (await mayStopWatch(shell))) shell.quit();
    else log("the watch goes on: SIGTERM ends it unasked");
  });
  // The sandbox is switched off only where the probe finds it unusable for this executable.
  await shell.start([...ENGINE_SWITCHES, ...(sandboxUnusable(shell.executable) ? ["no-sandbox"] : [])]);

  log(`started ${shell.version} on ${process.platform}`);
  shell.serveOrigin(ORIGIN_HOST, (request) => bundleResponse(paths.bundle, request));
  shell.lockPermissions(GRANTED);
  if (!(await shell.registerShortcut(SILENCE_KEY, () => watch.silenceAlarm()))) {
    log(`${SILENCE_KEY} is taken: Silence is the window's alone`);
  }
  service.start();
  // Runs until a window opens. A failure ends the application only when no watch is set.
  while (!main) {
    try {
      main = await createWindow({
        shell,
        windowIs: (state) => service.windowIs(state),
        portAsked: (frameUrl, port) => service.handServicePort(frameUrl, port),
        isWatchArmed: () => watch.isArmed,
        log,
      });
    } catch (error) {
      const why = `Quillomarn cannot show its window on this computer: ${errorMessage(error)}.`;
      // Whether a watch is set is known only from the service. Deciding before its first word
      // could end the application under a running watch, so it gets up to ten seconds.
      await Promise.race([service.hasStarted, sleep(SERVICE_START_MS)]);
      if (!watch.isWatching) return cannotStart(why);
      log(`${why} The watch goes on without it`);
      shell.notify({ title: APP_NAME, body: why, urgency: "critical", silent: false });
      await sleep(WINDOW_AGAIN_MS);
    }
  }
  // Reached only with a window open. Any non-empty value of the variable turns updates off, even
  // "0".
  if (!shell.packaged || !shell.updates || process.env.QUILLOMARN_NO_UPDATE) return;
  updates = new Updates(shell.updates, {
    busy: () => watch.busy,
    log,
    offer: (version) => offerRestart(shell, version),
  });
  updates.start();
}

async function offerRestart(shell: DesktopShell, version: string): Promise<boolean> {
  const pressed = await shell.ask({
    type: "question",
    title: APP_NAME,
    message: `Quillomarn ${version} is ready.`,
    detail: "Restart to install it. This restarts the app, so it is only offered when no anchor watch is set.",
    buttons: ["Restart now", "Later"],
    defaultId: 1,
    cancelId: 1,
  });
  // Only the first button restarts. Dismissing the box gives 1, the same as "Later".
  return pressed === 0;
}
