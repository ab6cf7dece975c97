// The page that a person's profile link opens, for anybody: who they are, where they sailed, and what they wrote.
import { html, nothing } from "lit-html";
import { distanceM, type LatLon } from "../../src/geo.ts";
import { dayRange, monthRange } from "../../src/i18n/dateWords.ts";
import { t } from "../../src/i18n/index.ts";
import { fmtRange } from "../../src/units.ts";
import { backendSettings } from "../backend/buildSettings.ts";
import { ViewedTrack } from "../chart/people/viewedTrack.ts";
import { personLink, readLinkFragment, tripLink } from "../elements/productLinks.ts";
import { type PublicProfile, type PublicTrip, publicProfileOf } from "../model/account/publicProfile.ts";
import { dateHere, timeHere } from "../model/timeHere.ts";
import { boxOf, openPublicPage, positionsOf } from "./publicPage.ts";

/**
 * The strings are stages without a profile, and each is also the last part of its text's key under
 * web.person. Whatever is not a string is a loaded profile, which is how the code below tells them
 * apart.
 */
type Shown = "reading" | "failed" | "none" | PublicProfile;

/**
 * A relative photo path is resolved against the backend's address; an absolute one passes
 * unchanged.
 */
const addressOf = (photo: string): string => new URL(photo, backendSettings.url).href;

function tripLine({ boat, start, end, metres, line }: PublicTrip): string {
  const dates = dayRange(timeHere(start), timeHere(end), timeHere(Date.now()));
  // A given distance wins, even zero; only null or undefined leads to summing the line. Stretches
  // are measured one by one, so the gaps between them add nothing.
  const sailedM = metres ?? line.reduce((sum, stretch) => sum + lengthM(stretch), 0);
  return t("web.person.tripLine", { boat: boat || t("web.person.boat"), dates, distance: fmtRange(sailedM) });
}

/**
 * The first point has none before it and is measured against itself, so a stretch of one point, or
 * of none, has length 0.
 */
const lengthM = (stretch: readonly LatLon[]): number =>
  stretch.reduce((sum, at, i) => sum + distanceM(stretch[i - 1] ?? at, at), 0);

/**
 * Draws the whole card from the stage or profile alone, so it can be called again at any time.
 * Empty lists lose their headings, and missing names get a general word.
 */
function cardOf(shown: Shown): unknown {
  if (typeof shown === "string") return html`<p class="qm-line" role="status">${t(`web.person.${shown}`)}</p>`;
  const { id, name, about, photo, boats, trips, log, tagged } = shown;
  const called = name || t("web.person.noName");
  return html`
    ${photo ? html`<img src=${addressOf(photo)} alt=${t("web.person.photo", { name: called })} />` : nothing}
    <h1>${called}</h1>
    ${about ? html`<p>${about}</p>` : nothing}
    <a class="qm-button primary" href=${personLink(id, true)}>${t("web.person.follow", { name: called })}</a>
    ${trips.length > 0 ? html`<p class="qm-line">${t("web.person.trips", { n: trips.length })}</p>` : nothing}
    <ul class="qm-rows" ?hidden=${trips.length === 0}>
      ${trips.map((trip) => html`<li><a class="qm-link" href=${tripLink(trip.id)}>${tripLine(trip)}</a></li>`)}
    </ul>
    ${boats.length > 0 ? html`<h2>${t("web.person.boatsSailed")}</h2>` : nothing}
    <ul class="qm-rows" ?hidden=${boats.length === 0}>
      ${boats.map(({ name: boat, from, to }) => {
        const when = from === null ? "" : monthRange(timeHere(from), to === null ? null : timeHere(to));
        return html`<li>${boat || t("web.person.boat")} <span class="qm-hint">${when}</span></li>`;
      })}
    </ul>
    ${log.length > 0 ? html`<h2>${t("web.person.log")}</h2>` : nothing}
    ${log.map(
      ({ title, body, at, photos }) => html`<article>
        <h3>${title}</h3>
        <p class="qm-hint" ?hidden=${at === null}>${at === null ? "" : dateHere(at)}</p>
        <p>${body}</p>
        ${photos.map((one) => html`<img loading="lazy" src=${addressOf(one)} alt=${t("web.person.entryPhoto")} />`)}
      </article>`,
    )}
    ${tagged.length > 0 ? html`<h2>${t("web.person.photosOf", { name: called })}</h2>` : nothing}
    ${tagged.map((one) => html`<img loading="lazy" src=${addressOf(one)} alt=${t("web.person.photo", { name: called })} />`)}
  `;
}

/**
 * Opens the page with the "reading" text first, then fetches the profile and redraws the card. The
 * chart comes last and only if there is a track to draw; without one the card stands alone.
 */
async function start(): Promise<void> {
  let shown: Shown = "reading";
  // Both functions read shown when they are called, not now, so they give the person's name once
  // the profile has arrived.
  const page = await openPublicPage(
    () => t("web.person.map", { name: (typeof shown !== "string" && shown.name) || t("web.person.noName") }),
    () => cardOf(shown),
  );
  const link = readLinkFragment(location.hash);
  const show = (now: Shown) => {
    shown = now;
    page.card.draw();
  };
  // The callback can put "failed" on the card while the answer is still awaited; the result then
  // replaces it. A link of another kind gives null without a request, and null is shown as "none".
  const profile = link?.kind === "profile" ? await publicProfileOf(link.code, () => show("failed")) : null;
  show(profile ?? "none");
  if (profile === null) return;
  document.title = t("web.person.title", { name: profile.name || t("web.person.noName") });
  // The stretches of all trips go into one list. Those with fewer than two points make no line and
  // are dropped: lengths 5, 1 and 0 leave one stretch.
  const lines = positionsOf(profile.trips.flatMap(({ line }) => line).filter(({ length }) => length > 1));
  if (lines.length === 0) return;
  // The box is taken from the lines, so it must come after the check for an empty list.
  const chart = page.openChart(boxOf(lines));
  if (!chart) return;
  const viewed = chart.add(new ViewedTrack(chart.visibility));
  chart.onReady(() => viewed.setViewedTrack(lines));
}

start().catch((error) => console.error("profile page:", error));
