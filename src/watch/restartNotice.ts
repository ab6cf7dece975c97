// What a phone says when a watch stopped with its restart or an update.
import { andList, t } from "../i18n/index.ts";

/** What was on, as a key of letters in this order: the anchor watch ("a" with its alarm off), depths, the track. */
const THINGS = {
  A: "core.restart.anchor",
  a: "core.restart.anchor",
  g: "core.restart.grounding",
  s: "core.restart.sounder",
  t: "core.restart.track",
} as const;

export interface RestartNotice {
  readonly title: string;
  /** After a restart of the device, and after an update. */
  readonly boot: string;
  readonly update: string;
  /** An alarm was on. */
  readonly chime: boolean;
}

/** In the language of the moment, as everything here. */
export function restartNotice(key: string): RestartNotice {
  const keys = [...key].flatMap((letter) => (letter in THINGS ? THINGS[letter as keyof typeof THINGS] : []));
  const things = andList(keys.map((thing) => t(thing)));
  const title = t("core.restart.title", { things });
  const filled = { things, n: keys.length };
  return {
    title: title.charAt(0).toUpperCase() + title.slice(1),
    boot: t("core.restart.boot", filled),
    update: t("core.restart.update", filled),
    chime: /[Ags]/.test(key),
  };
}

/** Nobody can tell what was on. */
export const unknownNotice = (): RestartNotice => ({
  title: t("core.restart.unknownTitle"),
  boot: t("core.restart.unknownBoot"),
  update: t("core.restart.unknownUpdate"),
  chime: true,
});

/** All of them by key, for a phone that must speak without any script. */
export function restartNotices(): Readonly<Record<string, RestartNotice>> {
  const keys = ["A", "a", ""].flatMap((anchor) =>
    ["g", ""].flatMap((grounding) =>
      ["s", ""].flatMap((sounder) => ["t", ""].map((track) => anchor + grounding + sounder + track)),
    ),
  );
  const notices = keys.filter((key) => key !== "").map((key) => [key, restartNotice(key)]);
  return { ...Object.fromEntries(notices), unknown: unknownNotice() };
}
