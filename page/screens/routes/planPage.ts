// One plan beside the chart: its name, its waypoints with the legs between them, and what can be done with it.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { bearing, type LatLon } from "../../../src/geo.ts";
import { localTime, weekdayDateText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { activePath, hasAlternates, legPath, lengthOf } from "../../../src/route/activePath.ts";
import { courseText } from "../../../src/route/legWords.ts";
import { PLAN_NAME_MAX, type Plan } from "../../../src/route/planRecord.ts";
import { fmtRange } from "../../../src/units.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import { followed, View } from "../../elements/view.ts";
import { exportGpx } from "../../model/routes/gpxExchange.ts";
import type { PlanRouting } from "../../model/routes/planRouting.ts";
import type { RoutesController } from "../../model/routes/routesController.ts";
import { timeHere } from "../../model/timeHere.ts";
import { planMarks } from "../marks/planMarks.ts";
import { planFigures, planningSpeedField } from "./planFigures.ts";
import { autoRouteButton, routingLines } from "./routingLines.ts";
import { leaveAtEnter } from "./waypointCard.ts";
import "./routes.css";

/**
 * Draws the page of the plan that the routes controller holds open, and passes its buttons on to
 * the controller or to the callbacks in the options. The page keeps no copy of the plan: each draw
 * reads routes.open again, and changes to routes, routing or marks cause a new draw. The figures
 * follow the boat's position on a subscription of their own. Export and its messages go through
 * the status line, while deletion first waits for an answer in a dialog.
 */
export interface PlanPageOptions {
  readonly routes: RoutesController;
  readonly routing: PlanRouting;
  readonly open: (planId: string) => void;
  readonly edit: (planId: string) => void;
  readonly openStop: (planId: string, stopId: string) => void;
  readonly openMark: (planId: string, markId: string) => void;
  readonly chooseMarks: (planId: string) => void;
}

export class PlanPage {
  private readonly options: PlanPageOptions;
  private readonly view: View;
  readonly root: HTMLElement;
  /**
   * Field initialisers run before the constructor body, so the view does not exist yet at this
   * point. The arrow looks it up only when the status line asks for a draw.
   */
  private readonly status = new StatusLine(() => this.view.draw());
  /** They change with every position. */
  private readonly figures = () => {
    const { open, following } = this.options.routes;
    return open ? planFigures(open, following) : nothing;
  };
  /**
   * Kept in a field like the figures, so that each draw hands followed() the same two functions
   * instead of new ones.
   */
  private readonly onPosition = (changed: () => void) => this.options.routes.following.onChange(changed);

  constructor(options: PlanPageOptions) {
    this.options = options;
    // Positions are left out of these sources on purpose of cost: followed() in the template
    // listens to them for the figures, which are the part that depends on them.
    this.view = new View(() => this.template(), {
      follows: [
        (changed) => options.routes.onChange(changed),
        (changed) => options.routing.onChange(changed),
        (changed) => options.routes.marks.onChange(changed),
      ],
    });
    this.root = this.view.root;
    this.root.className = "qm-item";
  }

  /**
   * The status is cleared first, so a message from an earlier visit does not appear in the draw
   * that follows at once.
   */
  open(): void {
    this.status.clear();
    this.view.open();
    this.view.drawNow();
  }

  close(): void {
    this.view.close();
  }

  private template(): unknown {
    const { routes, routing, open, edit, openMark, chooseMarks } = this.options;
    const plan = routes.open;
    if (!plan) return nothing;
    const marks = routes.marks.marksOf(plan.id);
    const hasForks = hasAlternates(plan);
    // Counts the waypoints on the active path only. Those on alternates do not enable following or
    // reversing.
    const { length: count } = activePath(plan).points;
    // Bound to the change event, so the name is stored when the field is left or confirmed, not at
    // each keystroke.
    const rename = ({ target }: Event) => target instanceof HTMLInputElement && routes.rename(plan, target.value);
    // Compared by id, so it holds even if the controller and the follower have different objects
    // for the same plan.
    const isFollowed = routes.following.plan?.id === plan.id;
    // One button does both. The choice is fixed at the draw, together with the words on the
    // button.
    const follow = () => (isFollowed ? routes.following.stop() : routes.following.start(plan.id));
    const duplicate = () => {
      const copy = routes.duplicate(plan);
      // Without a copy the page stays on the present plan.
      if (copy) open(copy.id);
    };
    return html`
      <label class="qm-field">
        ${t("plans.planName")}
        <input
          class="qm-input"
          maxlength=${PLAN_NAME_MAX}
          .value=${plan.name}
          placeholder=${t("plans.unnamedPlan")}
          @change=${rename}
          @keydown=${leaveAtEnter}
        />
      </label>
      ${count > 0 ? followed(this.onPosition, this.figures) : nothing}
      <div class="qm-item-actions">
        <button type="button" class="qm-button ${isFollowed ? "" : "primary"}" ?disabled=${count === 0} @click=${follow}>
          ${t(isFollowed ? "plans.stopFollowing" : "plans.followRoute")}
        </button>
        <button type="button" class="qm-button" @click=${() => edit(plan.id)}>${t("plans.editOnChart")}</button>
        ${autoRouteButton(plan, routing)}
        <button type="button" class="qm-button" ?disabled=${(count === 0 && marks.length === 0) || this.status.busy} @click=${this.share}>
          ${t("plans.exportGpx")}
        </button>
      </div>
      ${this.status.line()} ${routingLines(plan, routing)} ${this.stops(plan)}
      ${planMarks(
        plan,
        marks,
        (id) => openMark(plan.id, id),
        () => chooseMarks(plan.id),
      )}
      ${planningSpeedField(routes.following)}
      ${plan.notes === "" ? nothing : html`<h3>${t("plans.notes")}</h3><p class="qm-plan-notes">${plan.notes}</p>`}
      ${hasForks ? html`<p class="qm-hint">${t("plans.reverseUnavailable")}. ${t("plans.gpxNote")}</p>` : nothing}
      <div class="qm-item-actions">
        <button type="button" class="qm-button" ?disabled=${hasForks || count < 2} @click=${() => routes.reverse(plan)}>
          ${t("plans.reverse")}
        </button>
        <button type="button" class="qm-button" @click=${duplicate}>${t("plans.duplicate")}</button>
        <button type="button" class="qm-button danger" @click=${() => void this.remove(plan)}>${t("plans.delete")}</button>
      </div>
    `;
  }

  /**
   * Lists the waypoints of the active path, each as a button that opens it. The first row has no
   * leg; each later row asks legPath for the leg at its own index, so three waypoints show two
   * legs. Rows are keyed by waypoint id, which keeps each element with its waypoint when the order
   * changes. An empty path gets a sentence instead of a list, and a single waypoint gets one below
   * the list.
   */
  private stops(plan: Plan): unknown {
    const { openStop } = this.options;
    const active = activePath(plan);
    const { length: count } = active.points;
    if (count === 0) return html`<p class="qm-line">${t("plans.noWaypoints")}</p>`;
    return html`
      <h3>${t("plans.waypoints")}</h3>
      <ol class="qm-rows">
        ${repeat(
          active.points,
          ({ id }) => id,
          ({ id, name, arrive, depart }, i) => html`<li>
            <button
              type="button"
              class="qm-row qm-plan-stop"
              @click=${() => openStop(plan.id, id)}
            >
              <b>${i + 1}</b>
              <span>${name || t("plans.unnamedStop")}${daysLine(arrive, depart)}</span>
              <span>${i === 0 ? "" : legLine(legPath(active, i))}</span>
            </button>
          </li>`,
        )}
      </ol>
      ${count === 1 ? html`<p class="qm-line">${t("plans.oneWaypoint")}</p>` : nothing}
    `;
  }

  /**
   * An arrow in a field, because the template passes it as a bare click handler and it still needs
   * its own "this". The button is also disabled while the status line is busy.
   */
  private readonly share = (): void => {
    const plan = this.options.routes.open;
    // The plan is read when the button is pressed, so it may have gone since the last draw.
    if (!plan) return;
    void runAction(this.status, { failed: t("plans.exportFailed") }, async () => {
      await exportGpx([plan], this.options.routes.marks.marksOf(plan.id));
      return { ok: true };
    });
  };

  /**
   * Takes the id out of the plan before asking, so the answer applies to the plan that was on the
   * page at the press, even if another has been opened while the dialog waits.
   */
  private async remove({ id }: Plan): Promise<void> {
    const question = { title: t("plans.deleteOne"), lead: t("plans.oneGoes"), yes: t("plans.delete"), danger: true };
    if (await confirmDialog(question)) this.options.routes.remove([id]);
  }
}

/** The days of a trip that was planned by them. */
function daysLine(arrive: string | undefined, depart: string | undefined): unknown {
  const now = timeHere(Date.now());
  // Date.parse takes a date without a time as midnight UTC. The fixed 0 keeps to that, where a
  // zone to the west would turn it into the evening before.
  const wordsOf = (day: string) => weekdayDateText(localTime(Date.parse(day), 0), now);
  // Either day may be missing. With both, the arrival comes first and a dot parts them; with
  // neither, no element is drawn.
  const days = [
    ...(arrive ? [t("plans.arrive", { day: wordsOf(arrive) })] : []),
    ...(depart ? [t("plans.leave", { day: wordsOf(depart) })] : []),
  ];
  return days.length === 0 ? nothing : html`<small>${days.join(" · ")}</small>`;
}

/** How long the leg is, and from its start straight to its end: a way with bends has no one course. */
function legLine(path: readonly LatLon[]): string {
  // An empty path has neither end and gives no text. A path of one point has the same point for
  // both.
  const [from, to] = [path[0], path.at(-1)];
  if (!from || !to) return "";
  // Only the bearing computed from the two positions is known here, so null goes in the place
  // where the route readout passes its bearingM.
  const course = courseText(bearing(from.lat, from.lon, to.lat, to.lon), null);
  // Two points are a straight leg and show the bare course. From three points on, the course is
  // marked as the overall one, while the length is still measured along the whole path.
  return `${path.length > 2 ? t("plans.overall", { course }) : course} · ${fmtRange(lengthOf(path))}`;
}
