// Tells the user once of what happened in the crew without them.
import { t } from "../../../../src/i18n/index.ts";
import type { CrewNotice, CrewView, NoticeBody } from "../../../../src/watch/crew/crewView.ts";
import { diaryRow } from "../../../diagnostics/diary.ts";
import { CrewRoster } from "../crewRoster.ts";

export interface NoticeHost {
  readonly toast: (words: string, tone: "info" | "warn") => void;
  /** Stands in the Crew task until it is dismissed. No words take away the one of that key. */
  readonly setNotice: (words: string | null, key: string) => void;
}

type Told<Kind extends NoticeBody["kind"]> = Extract<NoticeBody, { readonly kind: Kind }>;

export class CrewNotices {
  private readonly host: NoticeHost;
  /** Of the last view; null before the first one. */
  private seen: ReadonlySet<string> | null = null;
  /** Of whom the Crew task says that they are captain now. */
  private toldCaptain: string | null = null;
  /** The Crew task says that this device has left: not any more once it is aboard again. */
  private toldGone = false;
  private wasAboard = false;

  constructor(host: NoticeHost) {
    this.host = host;
  }

  /** Views of the core alone: before the first one, nothing counts as new. */
  take(view: CrewView): void {
    const { seen } = this;
    this.seen = new Set(view.notices.map(({ id }) => id));
    if (this.toldCaptain !== null && this.toldCaptain !== view.crew?.captainId) {
      this.toldCaptain = null;
      this.host.setNotice(null, "captain");
    }
    const isAboard = view.crew !== null;
    if (this.toldGone && isAboard && !this.wasAboard) {
      this.toldGone = false;
      this.host.setNotice(null, "disband");
    }
    this.wasAboard = isAboard;
    if (seen) for (const notice of view.notices) if (!seen.has(notice.id)) this.tell(notice, view);
  }

  /** The anchor console says who raised the anchor, beside the way to set it again. */
  private tell(notice: CrewNotice, view: CrewView): void {
    if (notice.kind === "refused") this.host.toast(notice.why, "warn");
    else if (notice.kind === "captain") this.newCaptain(notice, view);
    else if (notice.kind === "disbanded") this.disbanded(notice);
    else if (notice.kind === "removed") this.removed(notice);
    else if (notice.kind === "silenced") {
      const name = notice.name?.trim() || t("chart.crewDevice");
      this.host.toast(t("chart.crew.silenced", { name }), "info");
    }
  }

  private newCaptain({ captainId, automatic }: Told<"captain">, view: CrewView): void {
    // Who left as captain hears nothing of a crew that is no longer theirs.
    if (!automatic || view.crew?.captainId !== captainId) return;
    const name = new CrewRoster(view).named(captainId);
    const isOwn = captainId === view.self.id;
    this.host.toast(t("chart.crew.nowCaptain", { name: name || t("chart.crewDevice") }), "info");
    this.host.setNotice(
      isOwn
        ? t("chart.crew.captainLeftYou")
        : t("chart.crew.captainLeft", { name: name || t("chart.crew.anotherDevice") }),
      "captain",
    );
    this.toldCaptain = captainId;
  }

  private removed({ anchor }: Told<"removed">): void {
    const words = [
      t("crewCore.refuse.gone", { device: t("core.source.self") }),
      ...(anchor ? [t("chart.disband.anchorStopped")] : []),
    ].join(" ");
    this.host.toast(words, "warn");
    this.gone(words);
  }

  private disbanded({ by, boat, anchor }: Told<"disbanded">): void {
    const words = [
      disbandWords(by, boat.trim()),
      ...(anchor ? [t("chart.disband.anchorStopped")] : []),
      t("chart.disband.tracksStay"),
    ].join(" ");
    diaryRow("crew-disbanded", "crew-core", { by, boat });
    this.host.toast(words, "info");
    this.gone(words);
  }

  private gone(words: string): void {
    this.toldGone = true;
    this.host.setNotice(words, "disband");
  }
}

function disbandWords(by: string | null, boat: string): string {
  if (by === null) return boat === "" ? t("chart.disband.you") : t("chart.disband.youBoat", { boat });
  return boat === "" ? t("chart.disband.by", { by }) : t("chart.disband.byBoat", { by, boat });
}
