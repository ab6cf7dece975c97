// Every command that a page sends: the unions of the parts that take them. The core reads what arrives as unread.
import type { Lang } from "../i18n/languages.ts";
import type { AlarmTestCommand } from "./alarms/alarmTest.ts";
import type { SpeechCommand } from "./alarms/speech.ts";
import type { AnchorCommand } from "./anchor/anchorCommands.ts";
import type { CallsCommand } from "./calls/callsCommand.ts";
import type { ChatCommand } from "./chat/chatCommand.ts";
import type { CollisionCommand } from "./collision/coreCollision.ts";
import type { BlocksCommand } from "./coreBlocks/coreBlocks.ts";
import type { CrewCommand } from "./crew/crewCommand.ts";
import type { DepthCommand } from "./depth/depthFeed.ts";
import type { InstrumentCommand } from "./instrumentSource.ts";
import type { PositionCommand } from "./positionSource.ts";
import type { PublishCommand } from "./social/boatPublisher/publishPlan.ts";
import type { FollowsCommand } from "./social/followNotices.ts";
import type { LogUploadCommand } from "./social/logUpload/backgroundLogUpload.ts";
import type { NotifySwitch } from "./social/notifyRule.ts";
import type { PostsCommand } from "./social/postsNearby.ts";
import type { WeatherCommand } from "./weather/weatherCore.ts";

/** A part that takes commands brings its union here. */
export type PageCommand =
  | AlarmTestCommand
  | AnchorCommand
  | BlocksCommand
  | CallsCommand
  | ChatCommand
  | CollisionCommand
  | CrewCommand
  | DepthCommand
  | FollowsCommand
  | InstrumentCommand
  | LogUploadCommand
  | LanguageCommand
  | NotifyCommand
  | PlaybackCommand
  | PositionCommand
  | PublishCommand
  | PostsCommand
  | SpeechCommand
  | SwingCommand
  | WeatherCommand;

// What no part of its own takes

interface LanguageCommand {
  readonly type: "i18n.lang";
  readonly lang: Lang;
  /** The tag of the voice that speaks it, where the page has one. */
  readonly voice: string | null;
}

/** On a phone alone: a call rings without a sound while the page plays something that goes before it. */
interface PlaybackCommand {
  readonly type: "sound.playback";
  /** Of `SOUND_PRIORITY`, or -1 when it is quiet again. */
  readonly priority: number;
}

export interface SwingCommand {
  readonly type: "swing.watch";
  /** The heat map of the boat's places is looked at. */
  readonly on: boolean;
}

/** The account's switches, as far as the page knows them, and whether this device is notified at all. */
export type NotifyCommand = { readonly type: "notify.prefs"; readonly device: boolean } & {
  readonly [Switch in NotifySwitch]?: boolean;
};
