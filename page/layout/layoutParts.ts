// The page's shell and the places in it that everything else is mounted into.

const REGIONS = {
  /** Alarms and what else must be seen first: across the top. */
  alert: "qm-alert",
  /** Readouts and status lines. */
  band: "qm-band",
  /** What was tapped on the chart. */
  card: "qm-cardslot",
  /** Round tool buttons. */
  rail: "qm-railslot",
  /** Scale, map credits. */
  info: "qm-info",
  /** The floating report button. */
  report: "qm-reportslot",
} as const;

export type Region = keyof typeof REGIONS;

export interface LayoutParts {
  readonly shell: HTMLElement;
  readonly regions: Readonly<Record<Region, HTMLElement>>;
  /** The part of the chart between the bars. */
  readonly stage: HTMLElement;
  /** The bar at the bottom, or the column at the side: the open task, a bar for work on the map, the foot. */
  readonly taskbar: HTMLElement;
  readonly mapbar: HTMLElement;
  /** The buttons that are always there. */
  readonly foot: HTMLElement;
  readonly modalHost: HTMLElement;
}

function block(className: string, ...children: readonly HTMLElement[]): HTMLElement {
  const element = document.createElement("div");
  element.className = className;
  element.append(...children);
  return element;
}

/** The report region joins the shell when something is first mounted into it. */
export function buildParts(host: HTMLElement): LayoutParts {
  const regions = {
    alert: block(REGIONS.alert),
    band: block(REGIONS.band),
    card: block(REGIONS.card),
    rail: block(REGIONS.rail),
    info: block(REGIONS.info),
    report: block(REGIONS.report),
  };
  const stage = block("qm-stage", block("qm-stage-grid", regions.card, regions.rail, regions.info));
  const mapbar = block("qm-mapbar");
  mapbar.dataset.ui = "mapbar";
  const foot = block("qm-foot");
  const taskbar = block("qm-taskbar", mapbar, foot);
  const modalHost = block("qm-modal-host", block("qm-scrim"));
  const shell = block("qm-shell", regions.alert, regions.band, stage, taskbar, modalHost);
  host.append(shell);
  return { shell, regions, stage, taskbar, mapbar, foot, modalHost };
}

/** Whether the page reads from right to left: the rail then stands on the left. */
export const isRightToLeft = (parts: LayoutParts): boolean => getComputedStyle(parts.shell).direction === "rtl";
