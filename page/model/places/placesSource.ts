// The published places as the backend hands them out.
import { FetchFailed } from "../../../src/data/blocks/fetchFailed.ts";
import { errorMessage } from "../../../src/errorMessage.ts";
import { callWithDeadline } from "../../backend/backendCall.ts";
import { backendClient } from "../../backend/backendClient.ts";
import { nativeFetch } from "../../backend/nativeFetch.ts";
import { runWithDeadline } from "../../backend/pageRequests.ts";
import type { PlacesSource } from "./publishedPlaces.ts";

const BUCKET = "places";
/**
 * In seconds, so an hour, while the deadline below is in milliseconds.
 */
const ADDRESS_LIVES_S = 3600;
const DEADLINE_MS = 30_000;

export const placesSource: PlacesSource = {
  async index() {
    const { data, error } = await callWithDeadline("places_index");
    // Turned into a `FetchFailed`, as `PlacesSource` promises its callers.
    if (error) throw new FetchFailed("network", `places index: ${error.message}`);
    return data;
  },
  async addresses(files) {
    const { urls, error } = await runWithDeadline(DEADLINE_MS, null, (signal) =>
      backendClient.signedUrls(BUCKET, files, ADDRESS_LIVES_S, signal),
    );
    if (error) throw new FetchFailed("network", `places files: ${error.message}`);
    return urls;
  },
  text: (address, label) =>
    runWithDeadline(DEADLINE_MS, null, async (signal) => {
      // No answer at all is told as "network"; an answer with a bad status gets "http" below, with
      // its number.
      const answer = await nativeFetch(address, { signal }).catch((error) => {
        throw new FetchFailed("network", `${label}: ${errorMessage(error)}`);
      });
      if (!answer.ok) throw new FetchFailed("http", `${label}: HTTP ${answer.status}`);
      // The body is read inside the callback, so it falls under the same deadline as the request.
      return answer.text();
    }),
};
