/*
 * Drives the speech bridge with a made speaker and a made core, and compares what the core is
 * told. Requests go in through the listener that the bridge registers, and the speaker's callbacks
 * come back as inputs, noted as short texts. The speaker ends its words synchronously, so the
 * order of the notes is exact.
 */
import { expect, test } from "vitest";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import type { Saying, Speaker } from "../platform/speaker.ts";
import { SpeechBridge } from "./speechBridge.ts";

class MadeSpeaker implements Pick<Speaker, "isSpeaking" | "ready" | "say" | "stop"> {
  saying: Saying | undefined;

  get isSpeaking(): boolean {
    return this.saying !== undefined;
  }

  ready = async () => true;

  say(saying: Saying): () => void {
    this.stop();
    this.saying = saying;
    return () => {
      if (this.saying === saying) this.stop();
    };
  }

  stop(): void {
    const { saying } = this;
    // Cleared before `onEnd` runs, so that the speaker already counts as quiet when the bridge
    // hears of the end.
    this.saying = undefined;
    saying?.onEnd?.();
  }
}

test("the core hears how its words go, and never cuts off an alarm's", async () => {
  const speaker = new MadeSpeaker();
  const heard: string[] = [];
  let output = (_out: CoreOutput) => {};
  const core = {
    input: ({ event, id, ready }: CoreInput) => void heard.push(`${event} ${id ?? ready}`),
    onHost: (hear: typeof output) => {
      output = hear;
      return () => {};
    },
  };
  new SpeechBridge(core, speaker as unknown as Speaker);
  const ask = (request: object) => output({ requests: [{ kind: "speak", ...request }] } as unknown as CoreOutput);
  const speak = (id: string) => ask({ op: "speak", id, text: "three", lang: "en" });
  ask({ op: "prepare" });
  // Gives the bridge's wait for `ready` its turn, so that "ready true" is noted before the first
  // words.
  await Promise.resolve();
  speak("a");
  speaker.saying?.onStart?.();
  // Saying "b" stops "a" inside `say`, which tells "done a". The stop for "a" that follows then
  // finds "b" being said and does nothing.
  speak("b");
  ask({ op: "stop", id: "a" });
  ask({ op: "stop", id: "b" });
  expect(heard.splice(0)).toEqual(["ready true", "started a", "done a", "done b"]);
  const alarm = { text: "Anchor", lang: "en" };
  speaker.say(alarm);
  // The alarm was not said through the bridge, so "c" is reported done without being spoken, and
  // its stop has nothing to cut.
  speak("c");
  ask({ op: "stop", id: "c" });
  expect([heard, speaker.saying]).toEqual([["done c"], alarm]);
});
