// The bar under the chart while a plan is edited on it: what a tap or a drag does, and the picked waypoint's name.
import { html } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { t } from "../../../src/i18n/index.ts";
import { activePath } from "../../../src/route/activePath.ts";
import { STOP_NAME_MAX } from "../../../src/route/planRecord.ts";
import { View } from "../../elements/view.ts";
import type { PlanEditing } from "../../model/routes/planEditing.ts";
import type { PlanRouting } from "../../model/routes/planRouting.ts";
import type { RoutesController } from "../../model/routes/routesController.ts";
import "./routes.css";
import { leaveAtEnter } from "./waypointCard.ts";

/**
 * Shows what the next tap or drag will do while a plan is being edited, and lets the picked
 * waypoint be renamed or deleted. Everything drawn comes from routes.editing and the routing
 * status, both read anew at each draw, so the bar holds no state of its own beyond what is typed
 * in the field. Typed text reaches the plan through the change event, or through saveName when the
 * caller cannot wait for that event. The done callback only reports the press; ending the edit is
 * up to its owner.
 */
export class RouteEditBar {
  private readonly routes: RoutesController;
  private readonly routing: PlanRouting;
  private readonly done: () => void;
  private readonly view: View;
  readonly root: HTMLElement;

  constructor(routes: RoutesController, routing: PlanRouting, done: () => void) {
    this.routes = routes;
    this.routing = routing;
    this.done = done;
    this.view = new View(() => this.template(), {
      follows: [(changed) => routes.onChange(changed), (changed) => routing.onChange(changed)],
    });
    this.root = this.view.root;
    this.root.className = "qm-card qm-route-bar";
  }

  /** Keeps the name that is being typed, before another waypoint is picked. */
  saveName(): void {
    // The template has a single input, and it stays in the page even when no waypoint is picked.
    // It is then hidden, and its empty text must not be taken for a name.
    const field = this.root.querySelector("input");
    if (field && !field.hidden) this.routes.editing?.rename(field.value);
  }

  private template(): unknown {
    const { editing, following } = this.routes;
    const plan = editing?.plan;
    // Between edits there is nothing to draw, and the code below may rely on both being there.
    if (!editing || !plan) return "";
    // The id of the picked waypoint also keys the input below. Another pick therefore builds a new
    // element, and text typed for one waypoint cannot stay in the field of the next.
    const { selected } = editing;
    const { points } = activePath(plan);
    const status = this.routing.status(plan.id);
    // A routing status takes the place of the instruction and leaves the second line empty, which
    // hides it.
    const [title, sub] = status ? [status, ""] : instruction(points.length, selected !== undefined, editing);
    const route = plan.name || t("plans.route");
    // Looks only along the active path. A waypoint on an alternate gives -1 and is labelled as
    // such, while the second on the path gives 1 and is labelled 2.
    const place = points.findIndex(({ id }) => id === selected?.id);
    const label = place < 0 ? t("plans.alternate") : String(place + 1);
    const rename = ({ target }: Event) => target instanceof HTMLInputElement && editing.rename(target.value);
    const what = t(selected ? "plans.edit.waypointOf" : "plans.edit.routeNamed", { route });
    const isFollowed = following.plan?.id === plan.id;
    return html`
      <p class="qm-hint">${isFollowed ? what : `${what} · ${t("plans.edit.notFollowed")}`}</p>
      <div role="status">
        <strong ?hidden=${title === ""}>${title}</strong>
        <p class="qm-hint" ?hidden=${sub === ""}>${sub}</p>
      </div>
      ${keyed(
        selected?.id,
        html`<input
          class="qm-input"
          ?hidden=${!selected}
          maxlength=${STOP_NAME_MAX}
          aria-label=${t("plans.edit.nameLabel")}
          placeholder=${t("plans.edit.waypointN", { label })}
          .value=${selected?.name ?? ""}
          @change=${rename}
          @keydown=${leaveAtEnter}
        />`,
      )}
      <div class="qm-route-actions qm-in-sight">
        <button type="button" class="qm-button" ?hidden=${!selected} @click=${() => editing.pick(null)}>
          ${t("plans.edit.route")}
        </button>
        <button type="button" class="qm-button" ?disabled=${!editing.canUndo} @click=${() => editing.undo()}>
          ${t("plans.edit.undo")}
        </button>
        <button type="button" class="qm-button" ?hidden=${!selected} @click=${() => editing.deleteSelected()}>
          ${t("plans.edit.delete")}
        </button>
        <button type="button" class="qm-button primary" @click=${this.done}>${t("plans.edit.done")}</button>
      </div>
    `;
  }
}

/**
 * The order of the tests matters: a picked waypoint comes before a full plan, and a full plan
 * before an empty one. Past them there is room and at least one waypoint.
 */
function instruction(
  count: number,
  isPicked: boolean,
  { endsFirst, isFull }: PlanEditing,
): readonly [title: string, sub: string] {
  if (isPicked) return ["", t("plans.edit.dragIt")];
  if (isFull) return [t("plans.edit.full"), t("plans.edit.fullSub")];
  if (count === 0) return [t("plans.edit.tapFirst"), ""];
  // Without endsFirst a tap adds. With it, one waypoint means that the start is still to be
  // tapped, and two or more mean that the tap puts one before the last-placed end of the wording's
  // choice.
  const title = !endsFirst ? "plans.edit.tapAdd" : count === 1 ? "plans.edit.tapStart" : "plans.edit.tapBefore";
  return [t(title), t("plans.edit.dragOrTap")];
}
