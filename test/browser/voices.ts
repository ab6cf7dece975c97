// What a page hears of the calls that it is in. Chromium speaks into its made-up microphone.
import type { Page } from "playwright-core";

/** For the browser: every page has a microphone. */
export const VOICE_ARGS = ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"];

/** To be called before the first call. */
export const followVoices = (page: Page) =>
  page.evaluate(() => {
    const connections: RTCPeerConnection[] = [];
    Reflect.set(window, "connections", connections);
    window.RTCPeerConnection = class extends RTCPeerConnection {
      constructor(settings?: RTCConfiguration) {
        super(settings);
        connections.push(this);
      }
    };
  });

/** Over how many open connections sound came in. */
export const heard = (page: Page) =>
  page.evaluate(async () => {
    let voices = 0;
    for (const connection of Reflect.get(window, "connections") as RTCPeerConnection[]) {
      if (connection.connectionState !== "connected") continue;
      for (const report of (await connection.getStats()).values()) {
        if (report.type === "inbound-rtp" && report.totalAudioEnergy > 0) voices += 1;
      }
    }
    return voices;
  });
