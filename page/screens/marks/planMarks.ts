// The marks of a plan on its page, and the choice of them.
import { html, nothing } from "lit-html";
import { distanceM } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { activePath } from "../../../src/route/activePath.ts";
import type { Mark, MarkIcon } from "../../../src/route/mark.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { nearestLeg } from "../../../src/route/routeProgress.ts";
import { fmtRange } from "../../../src/units.ts";
import { icon } from "../../elements/icon.ts";
import { longRows } from "../../elements/lists/longRows.ts";
import { View } from "../../elements/view.ts";
import type { RoutesController } from "../../model/routes/routesController.ts";
import { markName, markRow, markSign } from "./markRow.ts";

/** What to keep clear of comes first. */
const GROUPS = {
  avoid: ["rockDanger", "caution"],
  berth: ["anchorage", "mooringBuoy", "pontoonQuay", "dinghyLanding"],
  supplies: ["fuel", "water", "shop"],
  ashore: ["taverna", "beachSwim"],
  other: ["pin", "star", "flag"],
} as const satisfies Readonly<Record<string, readonly MarkIcon[]>>;

/**
 * Object.keys keeps the order in which the groups are written, and that is their order on the
 * page. It is typed as plain strings, hence the cast.
 */
const GROUP_NAMES = Object.keys(GROUPS) as (keyof typeof GROUPS)[];

/**
 * Measures to the nearest leg of the plan. Where there is none, the first point of the active path
 * stands in, and a plan without points gives null.
 */
function fromRoute(plan: Plan, mark: Mark): number | null {
  const [start] = activePath(plan).points;
  return nearestLeg(plan, mark)?.distanceM ?? (start ? distanceM(start, mark) : null);
}

function rangeLine(plan: Plan, mark: Mark): string {
  const metres = fromRoute(plan, mark);
  // Compared with null and not by truth, so that a mark right on the route still gets its line
  // with a distance of 0.
  return metres === null ? "" : t("plans.fromRoute", { dist: fmtRange(metres) });
}

/**
 * Draws the plan's marks under one heading per group, and leaves out groups without members. The
 * caller passes only the marks of this plan, as each row is drawn as planned. A new icon has to be
 * entered in GROUPS as well, since a mark whose icon is in no group gets no row.
 */
export function planMarks(plan: Plan, marks: readonly Mark[], open: (id: string) => void, choose: () => void): unknown {
  const groups = GROUP_NAMES.flatMap((name) => {
    // The cast widens the list: includes() on the literal tuple would accept only the icons of
    // that one group.
    const members = marks.filter((mark) => (GROUPS[name] as readonly MarkIcon[]).includes(mark.icon));
    return members.length > 0 ? [{ name, members }] : [];
  });
  return html`
    <div class="qm-mark-section">
      <h3>${t("plans.marks")}</h3>
      <button type="button" class="qm-link" @click=${choose}>${t("plans.choose")}</button>
    </div>
    ${marks.length === 0 ? html`<p class="qm-line">${t("plans.noMarks")}</p>` : nothing}
    ${groups.map(
      ({ name, members }) => html`
        <h4>${t(`marks.group.${name}`)}</h4>
        <ul class="qm-rows">
          ${longRows(
            members,
            ({ id }) => id,
            (mark) => html`<li>
              ${markRow({ mark, line: rangeLine(plan, mark), isPlanned: true, press: () => open(mark.id) })}
            </li>`,
          )}
        </ul>
      `,
    )}
  `;
}

/** All marks, of which the plan takes some. The nearest to its route stand first. */
export class MarkChooser {
  private readonly routes: RoutesController;
  private readonly view: View;
  readonly root: HTMLElement;
  private order: readonly string[] = [];

  constructor(routes: RoutesController) {
    this.routes = routes;
    const { marks } = routes;
    this.view = new View(() => this.template(), { follows: [(changed) => marks.onChange(changed)] });
    this.root = this.view.root;
    // Closed until open() is called, since there is no order to list before that.
    this.view.close();
  }

  /**
   * Fixes the order for as long as the chooser is open, so that no row jumps when a tap redraws
   * the list. A mark saved after this is not listed until the next opening. The rows take their
   * plan from routes.open, so the plan passed here should be the one open there.
   */
  open(plan: Plan): void {
    // In a plan without points every mark counts as 0 away, and the stable sort then leaves the
    // store's order.
    const away = new Map(this.routes.marks.marks.map((mark) => [mark.id, fromRoute(plan, mark) ?? 0]));
    this.order = [...away.keys()].sort((a, b) => (away.get(a) ?? 0) - (away.get(b) ?? 0));
    this.view.open();
    this.view.drawNow();
  }

  close(): void {
    this.view.close();
  }

  private template(): unknown {
    const { marks, open: plan } = this.routes;
    if (!plan) return nothing;
    // An id whose mark has been removed since the opening yields an empty array, which flatMap
    // drops.
    const listed = this.order.flatMap((id) => marks.item(id) ?? []);
    if (listed.length === 0) return html`<p class="qm-line">${t("plans.noMarksSaved")}</p>`;
    // A tap puts the mark into this plan or takes it out. A mark holds a single planId, so
    // choosing one that belongs to another plan takes it away from that plan.
    return html`<ul class="qm-rows">
      ${longRows(
        listed,
        ({ id }) => id,
        (mark) => {
          const isIn = mark.planId === plan.id;
          const toggle = () => marks.change(mark.id, { planId: isIn ? null : plan.id });
          return html`<li>
            <button type="button" class="qm-row qm-mark-row" aria-pressed=${isIn} @click=${toggle}>
              <span class="qm-list-check">${icon("check")}</span>
              ${markSign(mark, isIn)}
              <span><strong>${markName(mark)}</strong><span>${rangeLine(plan, mark)}</span></span>
            </button>
          </li>`;
        },
      )}
    </ul>`;
  }
}
