// The screen that teaches the rules of the road: who gives way, what ships show at night and by day, and what they sound.
import { html, nothing } from "lit-html";
import { ENCOUNTERS, type Encounter, type Giver, turnedEncounter } from "../../../src/collisionRules/encounters.ts";
import {
  LIT_SHIPS,
  type LitShip,
  type LitShipId,
  type SeenFrom,
  seenLights,
  VIEWS,
} from "../../../src/collisionRules/lights.ts";
import { BLAST_S, SOUND_SIGNALS, signalScore } from "../../../src/collisionRules/soundSignals.ts";
import { andList, t } from "../../../src/i18n/index.ts";
import type { ToneScore } from "../../../src/sound/toneScore.ts";
import { segments } from "../../elements/segments.ts";
import { View } from "../../elements/view.ts";
import type { TaskPanel } from "../../layout/tasks.ts";
import { encounterDrawing } from "./encounterDrawing.ts";
import { shipAtNight, shipByDay } from "./shipDrawing.ts";
import "./collisionRules.css";

const TASK = "collision-rules";
/**
 * The order of the tabs. Each value is also the end of a text key and a key of `parts` in `page`,
 * so a new one needs both.
 */
const PARTS = ["ways", "lights", "sounds"] as const;
/**
 * The order of keys in `VIEWS` is the order in which the night pictures stand.
 */
const SEEN = Object.keys(VIEWS) as readonly SeenFrom[];
/** Each time through, everything is seen from elsewhere. */
const ROUND_DEG = 90;
/**
 * Compared with the window's inner height, in CSS pixels.
 */
const LOW_PX = 500;

/**
 * What the page needs of the sound: `play` reports whether the signal is heard, and `stop` is
 * called on changing the part and on closing the task.
 */
export interface SignalOutput {
  /** Answers false while an alarm sounds: it is not heard then. */
  play(score: ToneScore, name: string): boolean;
  stop(): void;
}

export class CollisionRulesPage {
  private readonly tasks: TaskPanel;
  private readonly output: SignalOutput;
  /**
   * The template is a function, so each drawing reads the fields below as they are then. Changing
   * a field shows nothing until `draw` or `drawNow` is called.
   */
  private readonly view = new View(() => this.page());
  private part: (typeof PARTS)[number] = "ways";
  /** How many situations were passed. */
  private passed = 0;
  /**
   * Null while the question is open. It decides both whether buttons or the explanation are shown
   * and whether an answer is still taken.
   */
  private answer: Giver | null = null;
  private ship: LitShipId = "short";
  private isUnheard = false;

  constructor(tasks: TaskPanel, output: SignalOutput) {
    this.tasks = tasks;
    this.output = output;
    this.view.root.className = "qm-rules";
    tasks.onClose(TASK, () => {
      // Taken back on closing, so that the wish for the full screen does not outlast this task.
      tasks.fullscreenWanted = false;
      output.stop();
    });
  }

  /**
   * The state is kept between openings: whoever comes back finds the same part, situation and
   * ship. The height is measured at each opening, also through `again`, but not while the page
   * stays open.
   */
  open(): void {
    this.view.drawNow();
    // Beside the chart of a phone held sideways a picture would hide its question.
    const isLow = innerHeight < LOW_PX;
    this.tasks.fullscreenWanted = isLow;
    const options = { surface: "sheet", allowFullscreen: isLow, again: () => this.open() } as const;
    this.tasks.open(TASK, () => t("rules.title"), [this.view.root], options);
  }

  private page(): unknown {
    const choices = PARTS.map((value) => ({ value, words: t(`rules.part.${value}`) }));
    // Stops a signal that is still sounding, as its button goes away with the part. The situation,
    // its answer and the chosen ship stay as they were.
    const choose = (part: (typeof PARTS)[number]) => {
      this.part = part;
      this.output.stop();
      this.view.draw();
    };
    // Functions, so that only the chosen part is built.
    const parts = { ways: () => this.ways(), lights: () => this.lights(), sounds: () => this.sounds() };
    return html`${segments(t("rules.title"), choices, this.part, choose)} ${parts[this.part]()}
      <p class="qm-hint">${t("rules.noJudge")}</p>
      <p class="qm-hint">${t("rules.local")}</p>`;
  }

  // Who gives way

  private ways(): unknown {
    const { answer, passed } = this;
    const { length: all } = ENCOUNTERS;
    // `passed` grows without end: its remainder picks the situation, and its full rounds pick the
    // turn. If there were 10 situations, 23 passed would give the one at index 3, turned by 2 × 90
    // = 180 degrees; after four rounds the first headings return.
    const at = ENCOUNTERS[passed % all] ?? ENCOUNTERS[0];
    const encounter: Encounter = turnedEncounter<Encounter>(at, Math.floor(passed / all) * ROUND_DEG);
    const { a, b, gives, isInChannel, rule, windFrom } = encounter;
    const kindA = t(`rules.kind.${a.kind}`);
    // In a channel, boat B is named for being there and not for her kind.
    const kindB = t(isInChannel ? "rules.kind.channel" : `rules.kind.${b.kind}`);
    // Puts the picture into words for whoever can't see it, with the courses after turning, so
    // that words and drawing agree.
    const drawn = [
      t("rules.drawing", { a: kindA, b: kindB, courseA: a.course, courseB: b.course }),
      windFrom === undefined ? "" : t("rules.drawingWind", { deg: windFrom }),
    ].join(" ");
    const take = (given: Giver) => {
      // The first answer counts. The buttons are gone after it, but the boats in the drawing can
      // still be pressed and call this again.
      if (this.answer !== null) return;
      this.answer = given;
      this.goOn();
    };
    // The count and the answer change together before drawing; otherwise the new situation would
    // appear with its solution.
    const next = () => {
      this.passed += 1;
      this.answer = null;
      this.goOn();
    };
    // The values are those of `gives`, with which the answer is compared. A press on the drawing
    // can mean one boat only, so "both" can be chosen just by its button.
    const givers = [
      ["a", `A: ${kindA}`],
      ["b", `B: ${kindB}`],
      ["both", t("rules.both")],
    ] as const;
    const buttons = givers.map(
      ([value, words]) => html`<button type="button" class="qm-button" @click=${() => take(value)}>${words}</button>`,
    );
    // The texts are found by the id of the situation, so they have to hold for every turn of it
    // and can't speak of fixed directions.
    const told =
      answer === null
        ? html`<div class="qm-rules-answers">${buttons}</div>`
        : html`<p><strong>${t(answer === gives ? "rules.right" : "rules.wrong")}</strong> ${t(`rules.${at.id}.does`)}</p>
            <p>${t(`rules.${at.id}.why`)} ${rule === undefined ? nothing : html`<small>${t("rules.rule", { n: rule })}</small>`}</p>
            <button type="button" class="qm-button primary" @click=${next}>${t("rules.next")}</button>`;
    // The drawing gets the answer too, and marks who gives way only once it is not null.
    return html`<div class="qm-rules-ways">
        ${encounterDrawing(encounter, drawn, { shown: answer, press: take })}
        <div>
          <h3><span>${t("rules.ask")}</span> <small>${t("rules.count", { n: (passed % all) + 1, all })}</small></h3>
          <div class="qm-rules-told" aria-live="polite">${told}</div>
        </div>
      </div>
      <details>
        <summary>${t("rules.stands.title")}</summary>
        <p>${t("rules.stands.holds")} ${t("rules.stands.doubt")} ${t("rules.stands.must")} <small>${t("rules.rule", { n: 17 })}</small></p>
      </details>`;
  }

  /** The pressed button is gone: the focus goes to the one in its place. */
  private goOn(): void {
    // Must draw at once: the button that is to get the focus has to exist on the next line. After
    // an answer that is the one for going on; after going on, the first of the answers.
    this.view.drawNow();
    this.view.root.querySelector<HTMLElement>(".qm-rules-told button")?.focus();
  }

  // Lights and shapes

  private lights(): unknown {
    // Falls back to the first ship if none has the chosen id, so there is something to draw in any
    // case.
    const ship: LitShip & { readonly id: LitShipId } = LIT_SHIPS.find(({ id }) => id === this.ship) ?? LIT_SHIPS[0];
    const choose = (id: LitShipId) => {
      this.ship = id;
      this.view.draw();
    };
    const names = LIT_SHIPS.map(
      ({ id }) => html`<button
        type="button"
        class="qm-button"
        aria-pressed=${id === ship.id}
        @click=${() => choose(id)}
      >${t(`rules.ship.${id}`)}</button>`,
    );
    // Names the lights by falling `up`: with values 1 and 3, the one with 3 is named first.
    // `toSorted` makes a copy, so the list from `seenLights` keeps its own order.
    const colours = (seen: SeenFrom) =>
      andList(
        seenLights(ship.lights, seen)
          .toSorted((p, q) => q.up - p.up)
          .map(({ colour }) => t(`rules.light.${colour}`)),
      );
    // One text serves both the drawing and its caption, also when the ship shows no shapes.
    const shapes =
      ship.shapes.length > 0
        ? andList(ship.shapes.map((shape) => t(`rules.shape.${shape}`)))
        : t("rules.seen.noShapes");
    return html`<div class="qm-rules-ships">${names}</div>
      <p class="qm-rules-about">${t(`rules.ship.${ship.id}Text`)}</p>
      <div class="qm-rules-views">
        ${SEEN.map(
          (seen) =>
            html`<figure>${shipAtNight(ship, seen, colours(seen))}<figcaption>${t(`rules.seen.${seen}`)}</figcaption></figure>`,
        )}
        <figure>${shipByDay(ship, shapes)}<figcaption>${t("rules.seen.day")}: ${shapes}</figcaption></figure>
      </div>`;
  }

  // Sounds

  private sounds(): unknown {
    const hear = ({ id, blasts }: (typeof SOUND_SIGNALS)[number]) => {
      // Set anew at each press, so the notice that nothing was heard goes away with the next
      // signal that does sound.
      this.isUnheard = !this.output.play(signalScore(blasts), `signal-${id}`);
      this.view.draw();
    };
    const row = (signal: (typeof SOUND_SIGNALS)[number]) => {
      // The bars on the button are hidden from screen readers, so the blasts are spelled out in
      // its label instead.
      const words = signal.blasts.map((blast) => t(`rules.blast.${blast}`)).join(", ");
      return html`<li class="qm-row">
        <button type="button" class="qm-button" aria-label=${`${t("rules.hear")}: ${words}`} @click=${() => hear(signal)}>
          <span class="qm-rules-blasts" aria-hidden="true">
            ${signal.blasts.map((blast) => html`<i data-blast=${blast} style="--length: ${BLAST_S[blast]}"></i>`)}
          </span>
        </button>
        <span>${t(`rules.sound.${signal.id}`)}</span>
      </li>`;
    };
    // `in` binds more tightly than `===`. What counts is whether a signal has the key `isFog`, not
    // its value: one with `isFog: false` would still stand among the fog signals.
    const list = (isFog: boolean) => SOUND_SIGNALS.filter((signal) => "isFog" in signal === isFog).map(row);
    // The status line stays in the page even when empty, so that a screen reader can notice its
    // text when it changes.
    return html`<h3>${t("rules.sounds.sight")}</h3>
      <ul class="qm-rows">${list(false)}</ul>
      <h3>${t("rules.sounds.fog")}</h3>
      <ul class="qm-rows">${list(true)}</ul>
      <p class="qm-status" role="status">${this.isUnheard ? t("rules.hearNot") : nothing}</p>`;
  }
}
