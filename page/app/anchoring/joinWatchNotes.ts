// Joins what is said about the anchor watch itself, with a chart or without: that it had a gap, or can't be heard.
import { isWatching } from "../../core/coreHandle.ts";
import { NativeAnchorAlarm } from "../../model/anchor/nativeAnchorAlarm.ts";
import { PageAnchorWatch } from "../../model/anchor/pageAnchorWatch.ts";
import { sourceName } from "../../model/position/sourceChoices.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { nativeHost } from "../../platform/nativeHost.ts";
import { pageHostFor } from "../../platform/pageHost.ts";
import { PhonePageHost } from "../../platform/phonePageHost.ts";
import { followLeftOut } from "../../screens/watchNotes/leftOutLine.ts";
import { NoticeLines } from "../../screens/watchNotes/noticeLines.ts";
import { followRaises } from "../../screens/watchNotes/raisedByLine.ts";
import { SoundOffLine } from "../../screens/watchNotes/soundOffLine.ts";
import { WatchGapLine } from "../../screens/watchNotes/watchGapLine.ts";
import type { PageParts } from "../pageParts.ts";

export function joinWatchNotes(parts: PageParts, watch: PageAnchorWatch): void {
  const { layout, positions, status } = parts;
  const { core, audio, sound } = parts.watch;
  const refused = (words: string | null) => status.show("phone-watch", words, "error");
  const host = nativeHost === null ? pageHostFor(core.where) : new PhonePageHost(nativeHost, core, refused);
  new WatchGapLine({ host, watch, status, texts: deviceTexts }).follow(core);
  followLeftOut(core, status);
  new NativeAnchorAlarm(host, watch, { sourceName: (source) => sourceName(positions, source) });
  const soundOff = new SoundOffLine({ audio, needsPageAudio: () => sound.pageSounds && isWatching(core) });
  layout.mount("alert", soundOff.root, "sound-off");
}

/** Where no chart can be drawn, and with it neither the anchor's console nor what names vessels and hazards. */
export function joinPlainNotes(parts: PageParts): void {
  const { layout, status } = parts;
  const { core } = parts.watch;
  const watch = new PageAnchorWatch(core);
  joinWatchNotes(parts, watch);
  followRaises(watch, status);
  const notices = new NoticeLines({ core, changed: () => layout.queueFit("notices of the watch") });
  layout.mount("alert", notices.root, "watch-notices");
}
