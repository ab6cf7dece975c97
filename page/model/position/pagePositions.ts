// This device's and the boat's positions on the page: where they come from, and who hears of them.
import { CourseFilter } from "../../../src/position/courseFilter.ts";
import { logAlarmRow } from "../../../storage/alarmLog/alarmLog.ts";
import type { TrackMirror } from "../../../storage/tracks/trackMirror.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { BrowserPositionWatcher, type DeviceFix } from "../../platform/browserPosition.ts";
import { GpsAvailability, LOST_MS } from "../../platform/gpsAvailability.ts";
import { nativeHost } from "../../platform/nativeHost.ts";
import { followPhonePosition } from "../../platform/phonePosition.ts";
import { PositionSourceRouter } from "../../platform/positionRouter.ts";
import type { ThemeMode } from "../../platform/themeMode.ts";
import type { PageSettings } from "../pageSettings.ts";
import { BoatFixIntake } from "./boatFixIntake.ts";
import { FixIntake, type ReceivedFix } from "./fixIntake.ts";
import { PositionSettings } from "./positionSettings.ts";
import type { PositionSources } from "./sourceChoices.ts";

/** A GPS that fell silent is noticed within this time. */
const CHECK_MS = 15_000;

export interface PagePositionsOptions {
  readonly core: CoreHandle;
  readonly settings: PageSettings;
  readonly theme: Pick<ThemeMode, "setFix">;
  readonly track: Pick<TrackMirror, "record">;
}

/**
 * Joins two streams. Fixes of this device come from the phone's program or the browser through the
 * router into intake, whose steps feed the track, the velocity filter, the settings, the theme and
 * the core. The boat's fixes come out of the watch states into boat. Other models add their own
 * steps to either, which run after those joined here.
 */
export class PagePositions implements PositionSources {
  readonly intake = new FixIntake();
  readonly boat = new BoatFixIntake();
  readonly gps = new GpsAvailability();
  /** How this device moves. */
  readonly ownFilter = new CourseFilter();
  private readonly options: PagePositionsOptions;
  private readonly toldSettings: PositionSettings;
  /**
   * Wall ms of the phone program's last fix. Zero means none yet, which also makes nativeActive
   * false from the start.
   */
  private phoneHeardAt = 0;
  private readonly router = new PositionSourceRouter<DeviceFix>({
    nativeActive: () => Date.now() - this.phoneHeardAt < CHECK_MS,
    // An older one says where this device was.
    admit: ({ time }) => Date.now() - time < LOST_MS,
    // The GPS is marked as heard before the steps run, because one of them sends settings that
    // include ownGpsNone. The same moment serves as receivedAt, by which the velocity filter is
    // updated.
    accept: (fix, origin) => {
      const now = Date.now();
      this.gps.heard(now);
      this.intake.take(fix, origin, now);
    },
    log: (text) => logAlarmRow("position-source", "web", { text }),
  });

  constructor(options: PagePositionsOptions) {
    this.options = options;
    const { core, settings, theme, track } = options;
    this.toldSettings = new PositionSettings(core);
    // Steps run in this order, and intake.last is already the new fix when they do.
    this.intake.steps.push(
      {
        name: "track-record",
        // An accuracy of 0 is recorded as null, that is as unknown, not as perfect.
        run: ({ time: t, lat, lon, accuracy, speed, heading: course }) => {
          track.record({ t, lat, lon, accuracy: accuracy || null, speed, course });
        },
      },
      { name: "velocity", run: (fix) => this.ownFilter.update(fix, fix.receivedAt) },
      { name: "native-location", run: () => this.sendSettings() },
      { name: "theme", run: ({ lat, lon }) => theme.setFix(lat, lon) },
      { name: "core", run: (fix) => this.tellCore(fix) },
    );
    this.boat.steps.push({
      name: "theme",
      run: ({ lat, lon }) => {
        // The boat's position sets the theme only until this device has a fix of its own.
        if (!this.intake.last) theme.setFix(lat, lon);
      },
    });
    settings.onChange(() => this.sendSettings());
    core.onWatchState((state) => {
      // Runs the boat's steps at once if the state brings a new observation; the same one in a
      // later state is passed over.
      this.boat.take(state);
      this.sendSettings();
    });
    // A silent GPS calls nothing, so only a timer can find that hasNone has become true.
    setInterval(() => this.sendSettings(), CHECK_MS);
    this.sendSettings();
  }

  /**
   * These are arrow functions so that they can be handed on without their object. They read the
   * options when called, since the constructor sets those only after the fields are made.
   */
  readonly state = () => this.options.core.watchState;
  readonly own = () => this.intake.last;
  readonly ownGpsNone = (now: number) => this.gps.hasNone(now);
  readonly ownGpsBlocked = () => this.gps.isRefused;

  /** Follows this device's GPS: as the phone's own program tells it, and as the browser does where that says nothing. */
  start(): void {
    if (nativeHost === null) {
      this.followBrowser();
      return;
    }
    followPhonePosition(nativeHost, (fix) => {
      // Noted before routing, so that nativeActive already holds while this very fix is routed.
      this.phoneHeardAt = Date.now();
      this.router.route(fix, "native");
    });
    // Looks once, after 15 s: if the phone's program has told no position by then, the browser is
    // followed as well.
    setTimeout(() => {
      if (this.phoneHeardAt === 0) this.followBrowser();
    }, CHECK_MS);
  }

  private followBrowser(): void {
    const watcher = new BrowserPositionWatcher(
      (fix) => this.router.route(fix, "web"),
      (_, isBlock) => {
        // Only a block counts as a refusal; after any other error the settings are just sent
        // again.
        if (isBlock) this.gps.refuse();
        this.sendSettings();
      },
    );
    watcher.start();
  }

  private sendSettings(): void {
    const { settings } = this.options;
    // Reads all three values anew at each call, so callers need not say what changed. Without a
    // crew the id is null.
    this.toldSettings.send({
      loa: settings.params.loa,
      ownGpsNone: this.gps.hasNone(Date.now()),
      crewId: this.state()?.crew?.crew?.crewId ?? null,
    });
  }

  /** Positions that the core's host has itself, or that came from the boat's instruments, are not told twice. */
  private tellCore({ origin, lat, lon, time, gpsTime = time, accuracy, speed, heading }: ReceivedFix): void {
    if (origin === "native" || origin === "boat") return;
    // What is unknown is left out rather than sent as null: an accuracy of 0 gives no acc, while a
    // speed of 0 is a real value and is sent. Where the source gives no gpsTime, the fix's own
    // time stands for it.
    this.options.core.input({
      ...{ kind: "fix", source: "gps", lat, lon, fixTime: time, gpsTime, clockUncertaintyMs: 1000 },
      ...(accuracy > 0 && { acc: accuracy }),
      // A boat at rest has a speed and no heading.
      ...(speed !== null && { sog: speed }),
      ...(heading !== null && { cog: heading }),
    });
  }
}
