// The manifest of a set of tide tiles tells at which zoom they are cut.
import { recordOf } from "../json.ts";

export interface TideManifestKind {
  readonly format: string;
  /** How messages name the set. */
  readonly name: string;
  /** The message where the release has no manifest. */
  readonly absent: string;
  readonly failure: new (message: string) => Error;
}

const MAX_ZOOM = 12;

export function blockZoom(manifest: unknown, { format, name, absent, failure }: TideManifestKind): number {
  if (manifest === null || manifest === undefined) throw new failure(absent);
  const json = recordOf(manifest);
  if (json.format !== format || json.schema !== 1)
    throw new failure(`${name} manifest invalid: unsupported format ${String(json.format)}/${String(json.schema)}`);
  const zoom = json.block_zoom;
  if (typeof zoom !== "number" || !Number.isInteger(zoom) || zoom < 0 || zoom > MAX_ZOOM)
    throw new failure(`${name} manifest invalid: block_zoom ${String(zoom)}`);
  return zoom;
}
