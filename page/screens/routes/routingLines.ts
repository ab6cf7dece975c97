// What a plan's page says of the ways that were found for it, and of those that were not.
import { html, nothing } from "lit-html";
import { colon, t } from "../../../src/i18n/index.ts";
import { activePath, hasRoutedPath } from "../../../src/route/activePath.ts";
import { shallowLine } from "../../../src/route/legWords.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { drawnPlan } from "../../model/routes/drawnPlan.ts";
import type { PlanRouting } from "../../model/routes/planRouting.ts";
import { routedForWords } from "../../model/routes/routingWords.ts";

/** It ends what it started. */
export function autoRouteButton(plan: Plan, routing: PlanRouting): unknown {
  // A plan that is already asked keeps the button enabled even with no legs left, so that the
  // cancel can still be pressed. Both labels lead to the same autoRoute call.
  const isAsked = routing.isAsked(plan.id);
  return html`<button
    type="button"
    class="qm-button"
    ?disabled=${!isAsked && plan.graph.legs.length === 0}
    @click=${() => routing.autoRoute(plan.id)}
  >
    ${t(isAsked ? "plans.cancel" : "plans.autoRoute")}
  </button>`;
}

/**
 * Shallow legs are worked out anew at each draw from the plan as drawn for the present boat, while
 * the notices come ready from the routing. Both end up in one list, which is left out when the two
 * are empty.
 */
export function routingLines(plan: Plan, routing: PlanRouting): unknown {
  const status = routing.status(plan.id);
  const notices = routing.notices(plan.id);
  // As the boat is now: she may need less water than the ways were found for.
  const { points, legs } = activePath(drawnPlan(plan, routing.boat).route);
  // Leg i joins points i and i + 1, and a point without a name goes by its number: an unnamed
  // first point before "Kioni" gives "1 → Kioni". Legs without a warning drop out.
  const shallow = legs.flatMap((leg, i) => {
    const words = shallowLine(leg);
    const ends = [i, i + 1].map((at) => points[at]?.name || String(at + 1)).join(" → ");
    return words === "" ? [] : [`${ends}${colon()}${words}`];
  });
  const routedFor = routedForWords(plan, routing.boat);
  // This looks at the whole graph, so a leg on a way not followed counts too.
  const hasDashes = plan.graph.legs.some((leg) => leg.unchecked || leg.stale);
  const checks = plan.graph.legs.some(hasRoutedPath)
    ? t(hasDashes ? "plans.autoChecksDashed" : "plans.autoChecks")
    : null;
  return html`
    <p class="qm-line" role="status" ?hidden=${status === null}>${status}</p>
    ${
      notices.length + shallow.length === 0
        ? nothing
        : html`<ul class="qm-plan-notices">
            ${notices.map(({ message }) => html`<li>${message}</li>`)} ${shallow.map((words) => html`<li>${words}</li>`)}
          </ul>`
    }
    ${routedFor === null ? nothing : html`<p class="qm-hint">${routedFor} ${checks}</p>`}
  `;
}
