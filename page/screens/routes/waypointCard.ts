// The card of one waypoint: where it stands on its plan, the leg that leads there, its name, days and note.
import { html, nothing } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { live } from "lit-html/directives/live.js";
import { colon, t } from "../../../src/i18n/index.ts";
import { type ActivePath, activePath, legPath, lengthOf } from "../../../src/route/activePath.ts";
import { courseBetween, shallowLine, stopLabel } from "../../../src/route/legWords.ts";
import { editStop, type StopFields } from "../../../src/route/planEdits.ts";
import { chooseWay, stopChoices, withAlternate } from "../../../src/route/planForks.ts";
import { type Plan, type RouteStop, STOP_NAME_MAX, STOP_NOTE_MAX } from "../../../src/route/planRecord.ts";
import { fmtRange } from "../../../src/units.ts";
import { followed, View } from "../../elements/view.ts";
import type { RoutesController } from "../../model/routes/routesController.ts";
import { timeId } from "../../run/timeId.ts";
import type { SpotFacts } from "./spotFacts.ts";
import "./routes.css";

/**
 * Builds and keeps up to date the card of the waypoint that the routes controller names as shown.
 * The card holds no plan of its own: at each draw it looks up plan and stop in the store, puts the
 * head line and leg together, and adds the facts of the spot. Edits and choices of a way go back
 * to the store as a whole new plan with a fresh updatedAt. The card starts closed, and open must
 * run to ask for the depth, which close drops again.
 */
export interface WaypointCardOptions {
  readonly routes: RoutesController;
  readonly facts: SpotFacts;
  readonly routeTo: (stop: RouteStop) => void;
  readonly openTide: (stop: RouteStop) => void;
  /** With the waypoint picked. */
  readonly edit: (planId: string, stopId: string) => void;
}

/**
 * An empty shallow means that there is nothing to warn of, and the template then leaves out the
 * warning line.
 */
export interface WaypointHead {
  readonly line: string;
  /** The leg that leads there; null for the first one. */
  readonly leg: { readonly from: string; readonly value: string; readonly shallow: string } | null;
}

/**
 * A stop that is not in the plan gives undefined. One that lies off the active path still gets a
 * head, worded as an alternate instead of with a number.
 */
export function waypointCardHead(plan: Plan, stopId: string): WaypointHead | undefined {
  const { stops, legs } = plan.graph;
  const stop = stops.find(({ id }) => id === stopId);
  if (!stop) return undefined;
  const active = activePath(plan);
  const place = active.points.findIndex(({ id }) => id === stopId);
  const name = plan.name || t("plans.unnamedPlan");
  const line =
    place < 0 ? t("plans.stop.alternateOf", { plan: name }) : t("plans.stop.numberOf", { n: place + 1, plan: name });
  // On the active path the leg before the stop leads there: the stop at place 2 has legs[1]. The
  // first stop asks for legs[-1], which is undefined, and so gets no leg. Off the path, the first
  // leg of the graph that ends at the stop is taken.
  const leg = place < 0 ? legs.find(({ to }) => to === stopId) : active.legs[place - 1];
  const from = leg && stops.find(({ id }) => id === leg.from);
  if (!leg || !from) return { line, leg: null };
  // legPath wants a path and an index, so the leg is wrapped as a path of two points. This works
  // alike for alternates, which have no index on the active path. The length comes from that path,
  // the course from the two stops.
  const alone: ActivePath = { points: [from, stop], legs: [leg] };
  const length = fmtRange(lengthOf(legPath(alone, 1)));
  const value = `${length} · ${courseBetween(from, stop, new Date())}`;
  return { line, leg: { from: stopLabel(active, from), value, shallow: shallowLine(leg) } };
}

export class WaypointCard {
  private readonly options: WaypointCardOptions;
  private readonly view: View;
  readonly root: HTMLElement;
  /**
   * Kept apart from the follows of the view, since just the steering button hangs on it. The arrow
   * reads options when it is called, not when the field is set, which is before the constructor
   * has filled them.
   */
  private readonly onPosition = (changed: () => void) => this.options.routes.following.onChange(changed);

  constructor(options: WaypointCardOptions) {
    this.options = options;
    // Each source is wrapped in a function of its own, so that onChange is called on the source
    // and keeps its this.
    const follows = [options.routes, options.facts].map((source) => (changed: () => void) => source.onChange(changed));
    this.view = new View(() => this.template(), { follows });
    this.root = this.view.root;
    this.root.className = "qm-item";
    this.view.close();
  }

  /**
   * Looked up afresh at each read, so that an edit in the store is seen at the next draw. It is
   * null when no stop is shown, or when the plan or the stop has gone.
   */
  private get shown(): { readonly plan: Plan; readonly stop: RouteStop } | null {
    const { routes } = this.options;
    const { planId, stopId } = routes.shownStop ?? {};
    const plan = planId === undefined ? undefined : routes.store.plan(planId);
    const stop = plan?.graph.stops.find(({ id }) => id === stopId);
    return plan && stop ? { plan, stop } : null;
  }

  /** The waypoint is still one of its plan's. */
  get isThere(): boolean {
    return this.shown !== null;
  }

  open(): void {
    const { shown } = this;
    // Asked before the view is drawn, as the rows of the facts stay empty until they have a spot.
    if (shown) this.options.facts.ask(shown.stop);
    this.view.open();
    this.view.drawNow();
  }

  close(): void {
    // After this a depth that comes late no longer matches the spot, and is ignored.
    this.options.facts.drop();
    this.view.close();
  }

  private template(): unknown {
    const { shown, options } = this;
    const head = shown && waypointCardHead(shown.plan, shown.stop.id);
    if (!shown || !head) return nothing;
    const { plan, stop } = shown;
    const { leg } = head;
    // editStop gives undefined for fields that it refuses. Nothing is stored then, and the false
    // that goes back tells the field to restore its old text. The new updatedAt stands after the
    // spread, or the old one would win.
    const change = (fields: StopFields) => {
      const edited = editStop(plan, stop.id, fields);
      if (edited) options.routes.store.put({ ...edited, updatedAt: Date.now() });
      return edited !== undefined;
    };
    return html`
      <div data-least>
        <p class="qm-line">${head.line}</p>
        ${leg ? html`<p class="qm-line">${t("plans.stop.legFrom", { from: leg.from })}${colon()}<b>${leg.value}</b></p>` : nothing}
        ${leg?.shallow ? html`<p class="qm-line qm-plan-warning">${leg.shallow}</p>` : nothing}
      </div>
      ${options.facts.rows()}
      <div class="qm-item-actions">
        <button type="button" class="qm-button primary" @click=${() => options.routeTo(stop)}>
          ${t("readout.routeTo")}
        </button>
        ${followed(this.onPosition, () => this.steering(plan, stop))}
        <button type="button" class="qm-button" @click=${() => options.edit(plan.id, stop.id)}>
          ${t("plans.editOnChart")}
        </button>
        <button type="button" class="qm-button" @click=${() => options.openTide(stop)}>${t("readout.tide")}</button>
      </div>
      ${this.waysOn(plan, stop)} ${keyed(stop.id, this.fields(stop, change))}
    `;
  }

  /** Of the followed plan, each waypoint but the first and the one that she is led to. */
  private steering(plan: Plan, stop: RouteStop): unknown {
    // The plans are compared as objects, not by id. Without a match, or without a readout, next
    // stays undefined and no button is drawn.
    const { following } = this.options.routes;
    const next = following.plan === plan ? following.readout()?.readout.index : undefined;
    // A stop off the active path has place -1 and the first has 0, so neither gets the button. On
    // a path of four stops with next at 2, the stops at 1 and 3 get it.
    const place = activePath(plan).points.indexOf(stop);
    if (next === undefined || place < 1 || place === next) return nothing;
    return html`<button type="button" class="qm-button" @click=${() => following.steerFor(stop.id)}>
      ${t("plans.stop.steerHere")}
    </button>`;
  }

  /** Where several lead on, one of them is followed. */
  private waysOn(plan: Plan, stop: RouteStop): unknown {
    const { routes, edit } = this.options;
    const choices = stopChoices(plan, stop.id);
    const choose = (to: string) => routes.store.put({ ...chooseWay(plan, stop.id, to), updatedAt: Date.now() });
    // The id is made first, because the new stop is created under it and the editor is then opened
    // on it. The editor opens only if the fork was possible and the store took it.
    const added = () => {
      const id = timeId();
      const forked = withAlternate(plan, stop.id, id);
      if (forked && routes.store.put({ ...forked, updatedAt: Date.now() })) edit(plan.id, id);
    };
    // A trial whose result is thrown away: it just tells whether an alternate can be added here.
    // Nothing is stored, so the id "next" never reaches the plan.
    const isLast = withAlternate(plan, stop.id, "next") === undefined;
    return html`
      ${
        choices.length === 0
          ? nothing
          : html`<div role="radiogroup" aria-label=${t("plans.stop.waysOn")}>
              <h3>${t("plans.stop.waysOn")}</h3>
              ${choices.map(
                ({ to, selected, lengthM }) => html`<label class="qm-check">
                  <input type="radio" name="way" .checked=${live(selected)} @change=${() => choose(to.id)} />
                  ${stopLabel(activePath(plan), to)} · ${fmtRange(lengthM)}
                </label>`,
              )}
            </div>`
      }
      ${
        isLast
          ? nothing
          : html`<button type="button" class="qm-button" @click=${added}>${t("plans.stop.addAlternate")}</button>`
      }
    `;
  }

  /**
   * The template keys these fields by the stop's id, so another waypoint gets new inputs and no
   * half-typed text is carried over.
   */
  private fields(stop: RouteStop, change: (fields: StopFields) => boolean): unknown {
    // Makes the change handler of one field. The value from the time of drawing is kept as before,
    // and is put back when the edit is refused.
    const taken = (name: keyof StopFields, before: string) => (event: Event) => {
      const { target } = event;
      if (!(target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)) return;
      // Such as an arrival after the departure.
      if (!change({ [name]: target.value })) target.value = before;
    };
    // Days and note may be missing. As empty strings they clear the inputs, and an empty day also
    // takes the min or max off the other date field.
    const { name, arrive = "", depart = "", note = "" } = stop;
    return html`
      <label class="qm-field">
        ${t("plans.edit.nameLabel")}
        <input
          class="qm-input"
          maxlength=${STOP_NAME_MAX}
          .value=${name}
          placeholder=${t("plans.unnamedStop")}
          @change=${taken("name", name)}
          @keydown=${leaveAtEnter}
        />
      </label>
      <div class="qm-plan-days">
        <label class="qm-field">
          ${t("plans.stop.arriveLabel")}
          <input class="qm-input" type="date" max=${depart || nothing} .value=${arrive} @change=${taken("arrive", arrive)} />
        </label>
        <label class="qm-field">
          ${t("plans.stop.leaveLabel")}
          <input class="qm-input" type="date" min=${arrive || nothing} .value=${depart} @change=${taken("depart", depart)} />
        </label>
      </div>
      <label class="qm-field">
        ${t("plans.stop.noteLabel")}
        <textarea class="qm-input" rows="3" maxlength=${STOP_NOTE_MAX} .value=${note} @change=${taken("note", note)}></textarea>
      </label>
    `;
  }
}

/**
 * Leaving the field makes the browser report an edited value as a change, which is what the
 * handlers of the fields wait for.
 */
export function leaveAtEnter({ key, target }: KeyboardEvent): void {
  if (key === "Enter" && target instanceof HTMLElement) target.blur();
}
