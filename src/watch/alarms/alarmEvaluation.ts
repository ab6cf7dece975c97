// Says at the end of a step what sounds, what the watch's notification reads, and when that changes by itself.
import { lang, t as words } from "../../i18n/index.ts";
import { earliest } from "../../numbers.ts";
import type { DragFacts } from "../anchor/anchorWatch.ts";
import type { StepClock } from "../context.ts";
import { DEPTH_JUDGES, type DepthFeed, type DepthJudge } from "../depth/depthFeed.ts";
import type { DepthTouch } from "../depth/depthTouch.ts";
import { made, type PresentedAlarm } from "../present/alarmKinds.ts";
import type { AlarmSound } from "../present/alarmSound.ts";
import {
  type AlarmDecision,
  type AlarmFacts,
  arbitrate,
  depthTitle,
  type HeardWarning,
  stallText,
} from "../present/arbitrate.ts";
import type { CoreLogRow, CoreRequest } from "../request.ts";
import { type AlarmState, anchorOn, groundWatched, sourceHeard } from "./alarmState.ts";
import { dataLossKey, dataLossLine, lacksData } from "./dataLoss.ts";
import type { LivenessVerdict, StallKind, StoppedWatch } from "./liveness.ts";
import type { CauseNow, WarningCause } from "./standingWarnings.ts";
import {
  DragLine,
  gpsLiveness,
  type QuietLines,
  sounderLine,
  sourceLine,
  stalledText,
  watchNotes,
  watchText,
} from "./watchText.ts";

export interface Evaluation {
  readonly presented: {
    /** The anchor alarm's silent source; the sound where its warning is the one presented. */
    readonly sourceStatus: { readonly line: string; readonly warning: AlarmSound | null } | null;
    readonly alarm: PresentedAlarm | null;
    readonly sound: AlarmSound | null;
    readonly watchLine: string;
    readonly notes: readonly string[];
    readonly liveness: LivenessVerdict;
  };
  readonly logs: readonly CoreLogRow[];
  readonly requests: readonly CoreRequest[];
  /** The next monotonic time at which the presentation changes by itself. */
  readonly due: number | null;
  /** Something is watched: the core wakes regularly. */
  readonly ticking: boolean;
}

interface Stall extends Pick<LivenessVerdict, "stall" | "watch" | "statusLine"> {
  readonly due: boolean;
  readonly facts: AlarmFacts["stall"];
}

/** The warning about a source that is owed. */
interface SourceWarning extends NonNullable<AlarmFacts["source"]> {
  /** For the log. */
  readonly source: string | null;
  heard(): void;
}

/** A depth alarm as the last evaluation left it: a judgement may let it stand down before the next one. */
interface SeenDepthAlarm {
  /** While it sounded: one that was silent has nothing to stand down from. */
  touch: DepthTouch | null;
  isDown: boolean;
  /** The touch that it last stood down with, and when. */
  stoodDown: { readonly touch: DepthTouch; readonly m: number } | null;
}

export class AlarmEvaluation {
  private readonly state: AlarmState;
  private readonly depth: DepthFeed;
  /** The drag judge's count and last fix, as last seen; -1: not seen yet. */
  private judged = -1;
  private judgedFixAt = -1;
  private readonly dragLine = new DragLine();
  private isSourceQuiet = false;
  private isSounderQuiet = false;
  /** In what language warnings stand, and what was wrong with the GPS then. */
  private standsFor = "";
  private readonly seen: { readonly [Judge in DepthJudge]: SeenDepthAlarm } = {
    grounding: { touch: null, isDown: false, stoodDown: null },
    sounder: { touch: null, isDown: false, stoodDown: null },
  };

  constructor(state: AlarmState, depth: DepthFeed) {
    this.state = state;
    this.depth = depth;
  }

  evaluate(c: StepClock, drag: DragFacts): Evaluation {
    const { state, depth } = this;
    const { logs, requests } = state;
    state.logs = [];
    state.requests = [];

    this.hearDragJudge(c, drag);
    this.dragLine.take(c.m, drag.line || null);
    for (const judge of DEPTH_JUDGES) this.standDown(judge, c.m, logs);
    const quiet = this.quietLines(c, drag, logs);
    const stall = this.judgeStall(c, quiet, logs, requests);
    // An anchor watch that stopped has a chime of its own.
    const owed = this.owedWarning(c.m, quiet, state.loggedAnchorStall === "NONE" ? drag : { ...drag, chimeDoubts: [] });
    state.loss.take(c.m, this.dataLost());
    // Whoever watches the anchor again has seen it.
    if (anchorOn(state)) state.watchEnd = null;

    const facts = this.facts(c.m, drag, stall, quiet, owed);
    const decision = arbitrate(facts);
    this.rewordStanding(stall, quiet, drag);
    const { sound, changed } = state.voice.voice(c.t, facts, decision);
    if (changed) state.dirty = true;
    if (decision.heard) this.hear(decision.heard, c.m, owed, logs);
    // That one told of the silent source, too.
    if (decision.heard === "stall" && stall.watch === "both" && quiet.source !== null) {
      state.source.heard(drag.isOwnOutside);
    }
    const alarm = this.present(decision, owed, { stall: stall.stall, quiet, isDoubtful: drag.chimeDoubts.length > 0 });

    const warning = decision.heard === "source" && owed?.kind === "anchor-stall" ? sound : null;
    const gps = gpsLiveness(state, depth);
    return {
      presented: {
        sourceStatus: quiet.source === null ? null : { line: quiet.source, warning },
        alarm,
        sound,
        watchLine: this.watchLine(c.m, stall, quiet),
        notes: watchNotes(state, depth, c.m, { doubts: drag.doubts, quiet }),
        liveness: {
          stall: stall.stall,
          watch: stall.watch,
          statusLine: stall.statusLine,
          chimed: decision.heard === "stall",
          gps: gps && { ageMs: gps.fixAgeMs(c.m), off: gps.gpsOff(), lastFixM: gps.lastFixM },
        },
      },
      logs,
      requests,
      due: this.due(c.m, stall.due && decision.heard !== "stall"),
      ticking: isWatching(state),
    };
  }

  /** The drag judge's beat, and the last position that it judged. */
  private hearDragJudge(c: StepClock, { judged, judgedFixAt, chimeDoubts }: DragFacts): void {
    const { state } = this;
    if (this.judged >= 0 && judged !== this.judged && anchorOn(state)) {
      state.anchorLive.onBeat(c.m);
      state.stall.beat();
    }
    if (this.judgedFixAt >= 0 && judgedFixAt > this.judgedFixAt) sourceHeard(state, c, judgedFixAt);
    const doubts = new Set(chimeDoubts.map(({ kind }) => kind));
    state.source.guess(c.m, doubts.has("newAddress"));
    // Another GPS speaks in place of the boat's own until that one does, and is told anew once that one was back.
    if (state.source.isGuess) doubts.add("newAddress");
    else if (state.source.isBack) state.doubtsTold.forget("newAddress");
    state.doubtsTold.observe(c.m, doubts);
    this.judged = judged;
    this.judgedFixAt = judgedFixAt;
  }

  private standDown(judge: DepthJudge, m: number, logs: CoreLogRow[]): void {
    const episode = this.depth[judge];
    const seen = this.seen[judge];
    const { arm, burst } = episode;
    episode.standDown(m);
    if (arm !== episode.arm || burst !== episode.burst) this.state.dirty = true;
    const isDown = episode.stoodDown();
    if (isDown && !seen.isDown && seen.touch) {
      seen.stoodDown = { touch: seen.touch, m };
      logs.push({ kind: "stand-down", alarm: judge, reason: "burst-ended", title: depthTitle(judge, seen.touch, m) });
    }
    seen.isDown = isDown;
    seen.touch = episode.sounding() ? episode.touch : null;
  }

  /** The grounding watch's stall is told before the anchor watch's. */
  private judgeStall({ t, m }: StepClock, quiet: QuietLines, logs: CoreLogRow[], requests: CoreRequest[]): Stall {
    const { state } = this;
    const { groundLive, anchorLive } = state;
    const ground = groundWatched(state, this.depth) ? groundLive.evaluate(m) : "NONE";
    const anchor = anchorOn(state) ? anchorLive.evaluate(m) : "NONE";
    const stall = ground === "NONE" ? anchor : ground;
    const watch = this.stoppedWatch(ground, anchor, quiet);
    if (stall !== state.loggedStall || anchor !== state.loggedAnchorStall) {
      state.loggedStall = stall;
      state.loggedAnchorStall = anchor;
      state.dirty = true;
      this.logStall(m, stall, watch, logs, requests);
    }

    const began = state.stall.startedAt();
    const due = state.stall.observe(m, stall, anchor !== "NONE");
    if (state.stall.startedAt() !== began && stall !== "NONE") {
      state.stallSinceWall = t;
      state.dirty = true;
    }
    const statusLine = watch && this.stallLine(watch, stall, m, quiet);
    // An anchor watch that stopped after the grounding watch, and for another reason, has a chime about itself.
    const told = watch !== "both" && due && state.stall.anchorLeads && anchor !== "NONE" ? "anchor" : watch;
    return {
      stall,
      watch,
      statusLine,
      due,
      facts: told && this.stallFacts(told, told === "anchor" ? anchor : ground, { m, due, quiet }),
    };
  }

  /** One GPS may be lost to both. A remote one that fell silent is no stall of the anchor watch, yet she is as blind. */
  private stoppedWatch(ground: StallKind, anchor: StallKind, quiet: QuietLines): StoppedWatch | null {
    if (ground === "NONE") return anchor === "NONE" ? null : "anchor";
    return ground === (quiet.source === null ? anchor : "NO_GPS") ? "both" : "grounding";
  }

  private stallFacts(
    watch: StoppedWatch,
    kind: StallKind,
    { m, due, quiet }: { readonly m: number; readonly due: boolean; readonly quiet: QuietLines },
  ): AlarmFacts["stall"] {
    const { fullTracking, body } = this.state.watch;
    return {
      due,
      kind,
      watch,
      fullTracking,
      plain: body,
      line: this.stallLine(watch, kind, m, quiet),
    };
  }

  private stallLine(watch: StoppedWatch, kind: StallKind, m: number, { source }: QuietLines): string {
    // Moving this device would not bring the boat's GPS back.
    if (watch === "both" && source !== null) return source;
    // The core checks her, and lacks what it checks with: opening Quillomarn would not help.
    if (watch === "grounding" && kind === "APP_NOT_CHECKING" && lacksData(this.depth.groundVerdict)) {
      return words("core.dataLossLine");
    }
    const { groundLive, anchorLive } = this.state;
    const { fullTracking, body: plain, anchorNoFixAction } = this.state.watch;
    const fixAgeMs = (watch === "anchor" ? anchorLive : groundLive).fixAgeMs(m);
    return stallText({ kind, watch, fullTracking, plain }, { anchorNoFixAction, fixAgeMs });
  }

  private logStall(
    m: number,
    stall: StallKind,
    watch: StoppedWatch | null,
    logs: CoreLogRow[],
    requests: CoreRequest[],
  ): void {
    const { state } = this;
    const anchor = state.anchorLive.detail(m);
    const grounding = state.groundLive.detail(m);
    // Both may have stopped.
    const others = state.loggedAnchorStall === "NONE" ? "" : ` anchorBeatAgeMs=${state.anchorLive.beatAgeMs(m)}`;
    const reason = watch ? `${watch}:${stall} ${watch === "anchor" ? anchor : `${grounding}${others}`}` : "ok";
    const verdict = stall === "NONE" ? "ok" : stall === "APP_NOT_CHECKING" ? "stall" : "NO_GPS";
    const groundingStalled = watch !== null && watch !== "anchor";
    logs.push({ kind: "liveness", verdict, stall, reason, anchor, grounding, groundingStalled });
    requests.push({ kind: "event", name: "native-liveness", reason });
  }

  private quietLines(c: StepClock, drag: DragFacts, logs: CoreLogRow[]): QuietLines {
    const { state } = this;
    const source = sourceLine(state, c, drag);
    const sounder = sounderLine(state, c);
    const log = (name: string | null, line: string | null) => {
      logs.push({ kind: "source-silent", action: line === null ? "end" : "line", source: name, line });
      state.dirty = true;
    };
    if ((source !== null) !== this.isSourceQuiet) log(state.watch.source, source);
    if ((sounder !== null) !== this.isSounderQuiet) log("sounder", sounder);
    this.isSourceQuiet = source !== null;
    this.isSounderQuiet = sounder !== null;
    return { source, sounder };
  }

  private owedWarning(m: number, quiet: QuietLines, { chimeDoubts, isOwnOutside }: DragFacts): SourceWarning | null {
    const { state } = this;
    const { source, sounderSilence, watch } = state;
    const anchor = { kind: "anchor-stall", source: watch.source } as const;
    const doubt = anchorOn(state) ? chimeDoubts.find(({ kind }) => !state.doubtsTold.has(kind)) : undefined;
    if (quiet.source !== null) {
      const silent = { title: words("core.sourceSilentTitle"), spoken: "noPosition", line: quiet.source } as const;
      if (source.warnDue(m, isOwnOutside)) return { ...anchor, ...silent, heard: () => source.heard(isOwnOutside) };
    } else if (doubt) {
      const { kind, line } = doubt;
      const heard = () => state.doubtsTold.heard(kind);
      return { ...anchor, title: words(`core.${kind}Title`), spoken: kind, line, heard };
    }
    if (quiet.sounder === null || !sounderSilence.warnDue(m)) return null;
    return {
      kind: "sounder-stall",
      title: words("core.sounderSilentTitle"),
      spoken: "noDepth",
      line: quiet.sounder,
      source: "sounder",
      heard: () => sounderSilence.heard(),
    };
  }

  private dataLost(): string | null {
    const { state, depth } = this;
    if (!groundWatched(state, depth)) return null;
    const { groundVerdict, grounding, hasFix } = depth;
    // A pause of the GPS, or a new try, shows no end of it: else each would chime again.
    if (!hasFix || groundVerdict.groundGap === "tide-pending") return state.loss.key;
    return dataLossKey(groundVerdict, grounding.arm);
  }

  private facts(m: number, drag: DragFacts, stall: Stall, quiet: QuietLines, source: SourceWarning | null): AlarmFacts {
    const { state, depth } = this;
    const { watch, weather, loss, lag, watchEnd } = state;
    const { title, body, level } = drag;
    const lagLine = lag.level === "loud" ? lag.line() : null;
    const isLagDue = lag.owed && (anchorOn(state) || watch.grounding || watch.sounder);
    return {
      m,
      drag: drag.sounding && anchorOn(state) ? { title, body, level } : null,
      grounding: depth.grounding.sounding() ? depth.grounding.touch : null,
      sounder: depth.sounder.sounding() ? depth.sounder.touch : null,
      weather: weather.sounding && !weather.ended ? { text: weather.text } : null,
      stall: stall.facts,
      source,
      watchEnd: watchEnd && { due: watchEnd.owed, title: watchEnd.title, line: watchEnd.line },
      dataLoss: loss.key === null ? null : { due: loss.owed, line: dataLossLine(loss.key) },
      coreLag: lagLine === null ? null : { due: isLagDue, line: lagLine },
      silent: { anchor: quiet.source !== null, sounder: quiet.sounder !== null },
      doubts: anchorOn(state) ? drag.chimeDoubts.map(({ kind }) => kind) : [],
    };
  }

  /** Whoever owed the warning that was chosen is told that it sounds. */
  private hear(heard: HeardWarning, m: number, owed: SourceWarning | null, logs: CoreLogRow[]): void {
    const { state } = this;
    const log = (alarm: string, fields: object) => {
      logs.push({ kind: "alarm-decision", alarm, decision: "warn", ...fields });
    };
    if (heard === "stall") {
      state.stall.heard(m);
      // Or a restart would chime again.
      state.dirty = true;
    } else if (heard === "watchEnd") {
      log("watch-end", { line: state.watchEnd?.line });
      state.watchEnd = state.watchEnd?.stays ? { ...state.watchEnd, owed: false } : null;
    } else if (heard === "dataLoss") {
      state.loss.heard();
      log("grounding-data-loss", { loss: state.loss.key });
    } else if (heard === "coreLag") {
      state.lag.hold();
      log("core-lag", state.lag.logFields());
    } else if (owed) {
      owed.heard();
      state.dirty = true;
      log("source-silent", { source: owed.source, line: owed.line });
    }
  }

  /** The alarm that sounds, or a warning that has sounded and still holds. */
  private present(
    { alarm, heard }: AlarmDecision,
    owed: SourceWarning | null,
    { stall, quiet, isDoubtful }: { stall: StallKind; quiet: QuietLines; isDoubtful: boolean },
  ): PresentedAlarm | null {
    const { standing, loss, lag, watchEnd, source: silence, stall: episode } = this.state;
    if (heard && alarm) {
      const source = owed?.kind === "sounder-stall" ? "sounder" : "position";
      standing.heard(heard === "source" ? source : heard, alarm);
    }
    const now = (lasts: boolean, comesBack = false): CauseNow => (lasts ? "lasts" : comesBack ? "pauses" : "over");
    return standing.present(alarm, {
      stall: now(stall !== "NONE", episode.startedAt() !== null),
      position: now(quiet.source !== null || isDoubtful, silence.isTold),
      sounder: now(quiet.sounder !== null),
      watchEnd: now(watchEnd !== null),
      dataLoss: now(loss.key !== null),
      coreLag: now(lag.line() !== null),
    });
  }

  /** A warning that stands reads in the language that was chosen meanwhile, and one that is back as things are now. */
  private rewordStanding(
    { stall, watch, statusLine }: Stall,
    { source, sounder }: QuietLines,
    { chimeDoubts }: DragFacts,
  ): void {
    const { standing, loss, lag, doubtsTold } = this.state;
    const standsFor = `${lang()} ${stall} ${source !== null}`;
    if (standsFor === this.standsFor) return;
    this.standsFor = standsFor;
    const doubt = source === null ? chimeDoubts.find(({ kind }) => doubtsTold.has(kind)) : undefined;
    standing.reword((cause, { kind, title: before, body }) => {
      const stopped = kind === "anchor-stall" ? "anchor" : watch === "both" ? "both" : "grounding";
      const anew: Readonly<Record<WarningCause, readonly [title: string, line: string | null]>> = {
        stall: [words(`core.${stopped}StoppedTitle`), statusLine],
        position: doubt
          ? [words(`core.${doubt.kind}Title`), doubt.line]
          : [source ? words("core.sourceSilentTitle") : before, source],
        sounder: [words("core.sounderSilentTitle"), sounder],
        // It was told in the words of that moment.
        watchEnd: [before, null],
        dataLoss: [words("core.dataLossTitle"), loss.key && dataLossLine(loss.key)],
        coreLag: [words("core.coreLagTitle"), lag.line()],
      };
      const [title, line] = anew[cause];
      return made(kind, title, line ?? body);
    });
  }

  private watchLine(m: number, { stall, watch, statusLine }: Stall, quiet: QuietLines): string {
    const anchorLine = watch === "grounding" ? (quiet.source ?? this.dragLine.shown) : null;
    if (stall !== "NONE") return stalledText(this.state, statusLine, quiet, anchorLine);
    const stoodDown: string[] = [];
    for (const judge of DEPTH_JUDGES) {
      const last = this.seen[judge];
      if (last.isDown && last.stoodDown) stoodDown.push(depthTitle(judge, last.stoodDown.touch, last.stoodDown.m));
    }
    return watchText(this.state, this.depth, m, { dragLine: this.dragLine.shown, quiet, stoodDown });
  }

  /** A chime that a louder alarm masks sets no time: it is judged again when that alarm ends. */
  private due(m: number, isStallMasked: boolean): number | null {
    const chimeInMs = isStallMasked ? -1 : this.state.stall.remaining(m);
    return earliest(this.depth.due(m), chimeInMs < 0 ? null : m + chimeInMs + 1, this.dragLine.due) ?? null;
  }
}

export const isWatching = ({ watch }: AlarmState): boolean =>
  watch.anchor || watch.tracking || watch.grounding || watch.sounder;
