// The page's one way to the watch, wherever its core runs.
import type { LeftWatch } from "../../src/coreHost/hostMessages.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { PageCommand } from "../../src/watch/pageCommand.ts";
import type { CoreOutput, WatchState } from "../../src/watch/watchState.ts";
import type { Release } from "../../storage/listeners.ts";

/** The desktop's background service, the page's own worker, or the phone's host. */
export type CorePlace = "service" | "page" | "phone";

/**
 * Whether the watch core runs: not yet, yes, in another tab of this browser (this one takes over when that closes), in
 * one that no longer answers, or not at all. `standingWords` says it to the user.
 */
export type CoreStanding =
  | { readonly state: "running" | "other-tab" | "silent-tab" }
  /** `silentS`: for so long a page waits for the first word of a desktop's service. */
  | { readonly state: "starting"; readonly silentS?: number }
  /** `error`: null where the browser has no private file storage. */
  | { readonly state: "failed"; readonly error: string | null };

/** Something that the core raised for its host, such as "native-liveness" or "call-hangup". */
export interface HostEvent {
  readonly kind: string;
  readonly reason: string;
  /** Wall-clock milliseconds. */
  readonly time: number;
}

/** Every `on…` answers how to end it. */
export interface CoreHandle {
  readonly where: CorePlace;
  readonly standing: CoreStanding;
  /** What is set outlives a reload of the page. */
  readonly isKept: boolean;
  /** What a core in this page would leave to the next one; nothing before it has said so. */
  readonly left: LeftWatch | undefined;
  /** The whole state as last heard. A section that did not change may still be the same object. */
  readonly watchState: WatchState | undefined;

  command(command: PageCommand): void;
  /** What is sent before the core runs is kept for it; in a tab that leaves the watch to another one it is dropped. */
  input(input: CoreInput): void;

  /** Hears every new state, and right after this call the present one, without the drag events that it brought. */
  onWatchState(hear: (state: WatchState) => void): Release;
  /**
   * Hears every output: the alarm and the sound to present, the watch line, and in `requests` what the page is to
   * perform. While the core is silent with a watch set, these are the dead-core guard's.
   */
  onHost(hear: (output: CoreOutput) => void): Release;
  onEvent(hear: (event: HostEvent) => void): Release;
  onStanding(hear: (standing: CoreStanding) => void): Release;
}

/** A watch or an alarm of the depth is set. */
export function isWatching({ watchState }: Pick<CoreHandle, "watchState">): boolean {
  const armed = watchState?.armed;
  return armed !== undefined && (armed.anchor || armed.grounding || armed.sounder);
}
