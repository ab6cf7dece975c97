// The photos on a vessel's card, each large with the way to report or delete it, and the way to add one.
import { html, nothing } from "lit-html";
import type { AisTarget } from "../../../src/data/ais/aisTarget.ts";
import { t } from "../../../src/i18n/index.ts";
import { confirmDialog, type Dialog } from "../../elements/dialogs.ts";
import { photoStrip } from "../../elements/photos/photoTile.ts";
import { openPhotoViewer, type ViewedPhoto } from "../../elements/photos/photoViewer.ts";
import { PICTURES, pickFile } from "../../elements/pickFile.ts";
import type { VesselPhotos } from "../../model/ais/vesselPhotos.ts";
import { photoEncoder } from "../../model/photos/photoEncoder.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import { askFirstContribution } from "../compose/firstContribution.ts";
import { reportContent } from "../social/reportContent.ts";
import { vesselTitle } from "./aisTargetCard.ts";

/**
 * A notice with a single answer. An empty `lead` is replaced by the advice to try again, so
 * callers can pass "" when they have no reason to give.
 */
const tell = (title: string, lead: string): Promise<boolean | null> =>
  confirmDialog({ title, lead: lead || t("posts.tryAgain"), yes: t("places.first.ok"), no: null });

/**
 * Success is silent; only a failure opens a dialog.
 */
async function remove(id: string): Promise<void> {
  const { ok, message } = await photoStore.remove(id);
  if (!ok) await tell(t("posts.photos.notDeleted"), message ?? "");
}

async function add({ mmsi, name }: AisTarget): Promise<void> {
  // Browsers open a file picker only shortly after a press, so it comes before the questions.
  // Choosing nothing ends it quietly.
  const picture = await pickFile(PICTURES);
  if (!picture) return;
  const title =
    name === null ? t("posts.ais.addTitleNoName", { mmsi: String(mmsi) }) : t("posts.ais.addTitle", { name });
  if (!(await confirmDialog({ title, lead: t("posts.ais.lead"), yes: t("posts.photos.addYes") }))) return;
  // From here on any failure is told in one place, including one thrown by the question about a
  // first contribution. Declining that question is no failure and just returns.
  try {
    if (!(await askFirstContribution())) return;
    const photo = await photoEncoder.encode(picture);
    // Thrown to the catch below, which shows this message as the reason.
    if (!photo.fits) throw new Error(t("posts.photos.pickAnother"));
    await photoStore.queue({ kind: "ais", mmsi }, photo);
  } catch (error) {
    await tell(t("places.photoNotAdded"), error instanceof Error ? error.message : "");
  }
}

/** Nothing is added while she is a danger: then the card has to be read. */
export function vesselPhotoRow(
  photos: Pick<VesselPhotos, "of" | "hide" | "hasFailed" | "retry">,
  target: AisTarget,
  { account, isDanger }: { readonly account: string | null; readonly isDanger: boolean },
): unknown {
  // Without an account there are neither photos nor a button to add one.
  if (account === null) return nothing;
  // This and `ids` are functions so that the viewer reads the lists anew at each draw. A plain
  // array would go on showing a photo that was hidden or removed after the viewer had opened.
  const known = () => photos.of(target.mmsi);
  // Joins the photos the backend listed with what this device's own store holds for the same
  // vessel.
  const ids = () =>
    photoStore.merged(
      { kind: "ais", mmsi: target.mmsi },
      known().map(({ id }) => id),
    );
  const foot = (id: ViewedPhoto) => {
    // A photo that is not given by an id cannot be deleted or reported, so it gets no foot.
    if (typeof id !== "string") return nothing;
    const photo = known().find((one) => one.id === id);
    const report = async () => {
      if (!(await reportContent("photo", id, t("posts.photos.thisPhoto"), { photo: true }))) return;
      // Hidden only after the report went through. The open viewer is a dialog of its own, so it
      // is drawn again here.
      photos.hide(id);
      viewer?.view.draw();
    };
    // What this device has still to send, the backend does not know.
    const isMine = !photo || photo.isMine;
    // A listed photo with `isMine` false gets the report button. One that is listed as mine, or
    // not listed at all, gets the delete button.
    return html`<button type="button" class="qm-link" @click=${isMine ? () => void remove(id) : () => void report()}>
      ${t(isMine ? "posts.photos.delete" : "posts.photos.report")}
    </button>`;
  };
  // Null until a photo is opened. `report` reads the variable when it is pressed, by which time
  // `open` has filled it.
  let viewer: Dialog | null = null;
  const open = (start: number) => {
    viewer = openPhotoViewer({ title: vesselTitle(target), photos: ids, start, foot });
  };
  // In danger the strip of photos stays, while the button to add one and the one to retry a failed
  // list both go.
  return html`${photoStrip(ids(), open)}
  ${
    isDanger
      ? nothing
      : html`<div>
          ${
            photos.hasFailed
              ? html`<button type="button" class="qm-link" @click=${() => photos.retry()}>
                  ${t("posts.photos.listFailed")}
                </button>`
              : nothing
          }
          <button type="button" class="qm-button" @click=${() => void add(target)}>${t("posts.ais.add")}</button>
        </div>`
  }`;
}
