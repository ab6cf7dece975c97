/*
 * Runs `soundHindrance` and `openSound` against a made server that answers in the words of `pactl`
 * and notes the commands it gets. Those commands change its state, so a second look after an
 * unmute sees the sound on. Each case gives the hindrance found at first, the answer of
 * `openSound` and the commands expected, in order.
 */
import { expect, test } from "vitest";
import { openSound, soundHindrance } from "./soundOutput.ts";

/**
 * Only the HDMI line ends in "not available)"; an output whose availability is unknown counts as
 * connected.
 */
const PORTS = `\tPorts:
\t\tline-out: Line Out (type: Line, priority: 9000, availability group: Legacy 1, availability unknown)
\t\t[Out] HDMI1: HDMI / DisplayPort (type: HDMI, priority: 5900, availability group: Legacy 4, not available)
`;

/** As a sound server tells of its outputs, of which "speakers" is in use unless told otherwise. */
function madeServer(volume: string, isMuted = false, used = "speakers", port = "line-out") {
  const told: string[] = [];
  const state = { volume, isMuted };
  // The right channel stays at 20%, and the louder one counts: 35% and 20% make 35, which is below
  // 40 and so "quiet". The base volume must not be read as the volume.
  const sink = (name: string) =>
    `Sink #0\n\tState: IDLE\n\tName: ${name}\n\tMute: ${state.isMuted ? "yes" : "no"}\n\tVolume: front-left: 1 / ${state.volume} / 0.00 dB,   front-right: 1 /  20% / 0.00 dB\n\t        balance 0.00\n\tBase Volume: 65536 / 100% / 0.00 dB\n${PORTS}\tActive Port: ${port}\n\n`;
  const ask = async (...args: readonly string[]) => {
    // The second argument, the output's name, is skipped.
    const [what = "", , value = ""] = args;
    if (what === "info") return `Server Name: pulseaudio\nDefault Sink: ${used}\nDefault Source: x\n`;
    if (what === "list") return sink("other") + sink(used);
    told.push(`${what} ${value}`);
    if (what === "set-sink-mute") state.isMuted = false;
    if (what === "set-sink-volume") state.volume = value;
    return "";
  };
  return { ask, told };
}

test.each([
  ["a loud output", madeServer("100%"), null, null, []],
  ["a low volume", madeServer("35%"), "quiet", null, ["set-sink-volume 40%"]],
  ["a mute", madeServer(" 80%", true), "muted", null, ["set-sink-mute 0"]],
  ["a mute of a low volume", madeServer(" 10%", true), "muted", null, ["set-sink-mute 0", "set-sink-volume 40%"]],
  [
    "a monitor that sleeps",
    madeServer("100%", false, "hdmi", "[Out] HDMI1"),
    "unheard",
    "no loudspeaker is connected",
    [],
  ],
  ["the dummy output", madeServer("100%", false, "auto_null"), "unheard", "no loudspeaker is connected", []],
] as const)("%s is known, and alarms turn the sound on and up", async (_, { ask, told }, hindrance, unheard, done) => {
  // Has to come first, since `openSound` changes the state that is looked at here.
  expect(await soundHindrance(ask)).toBe(hindrance);
  expect([await openSound(ask), told]).toEqual([unheard, done]);
});

test("a sound server that does not answer leaves it to the player", async () => {
  const ask = () => Promise.reject(new Error("Connection refused"));
  expect([await soundHindrance(ask), await openSound(ask)]).toEqual([null, null]);
});
