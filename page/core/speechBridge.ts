// Says in this page what the core asks to have said.
import type { CoreRequest } from "../../src/watch/request.ts";
import type { Release } from "../../storage/listeners.ts";
import type { Speaker } from "../platform/speaker.ts";
import type { CoreHandle } from "./coreHandle.ts";

const text = (value: unknown) => (typeof value === "string" ? value : "");

/**
 * Keeps at most one saying of the core's own. A speaker that is busy while `spoken` is empty must
 * therefore be saying something else.
 */
export class SpeechBridge {
  private readonly core: Pick<CoreHandle, "input" | "onHost">;
  private readonly speaker: Speaker;
  /** What the core has being said. */
  private spoken: { readonly id: string; readonly cut: () => void } | undefined;
  readonly close: Release;

  constructor(core: Pick<CoreHandle, "input" | "onHost">, speaker: Speaker) {
    this.core = core;
    this.speaker = speaker;
    // One output may carry several requests, which are performed in their order; other kinds are
    // passed over.
    this.close = core.onHost(({ requests }) => {
      for (const request of requests) if (request.kind === "speak") this.perform(request);
    });
  }

  /**
   * A stop counts only for the words being said now. One that comes late, for words already
   * replaced, must not cut their successor.
   */
  private perform(request: CoreRequest): void {
    if (request.op === "prepare") this.prepare();
    else if (request.op === "speak") this.speak(text(request.id), request);
    else if (request.op === "stop" && this.spoken?.id === text(request.id)) this.spoken.cut();
  }

  private async prepare(): Promise<void> {
    const ready = await this.speaker.ready();
    this.core.input({ kind: "tts", event: "ready", ready });
  }

  private speak(id: string, request: CoreRequest): void {
    // Each input carries the id of its request, so the core can tell whose words began or ended.
    const tell = (event: "started" | "done") => this.core.input({ kind: "tts", event, id });
    // An alarm's own words are not cut off by a depth.
    if (this.speaker.isSpeaking && this.spoken === undefined) {
      // Reported as done though nothing was said, so the core is not left waiting for an end.
      tell("done");
      return;
    }
    const cut = this.speaker.say({
      text: text(request.text),
      lang: text(request.lang),
      onStart: () => tell("started"),
      onEnd: () => {
        // A newer saying may have taken the place by now, and its record must stay.
        if (this.spoken?.id === id) this.spoken = undefined;
        tell("done");
      },
    });
    // Set after `say` returns, because `say` may first end the earlier words, whose `onEnd` clears
    // the field. Words that are already over leave no record.
    if (this.speaker.isSpeaking) this.spoken = { id, cut };
  }
}
