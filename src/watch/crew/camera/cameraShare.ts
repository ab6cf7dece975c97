// Offers this device's cameras to the crew, and signals their streams.
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput, HostPower } from "../../input.ts";
import type { CameraShareView, CameraSignal } from "../crewView.ts";
import type { CameraCell } from "../document/crewDoc.ts";

export interface CameraShare {
  readonly view: CameraShareView;
  /** For this device's entry; null: it offers nothing. Undefined: the host has not said yet, and what stands stays. */
  readonly cell: CameraCell | null | undefined;
  /** It waits for the app to be opened. */
  readonly needsApp: boolean;
  setShare(c: CrewStepContext, on: boolean): void;
  /** Null in no crew. */
  sync(c: CrewStepContext, others: readonly string[] | null): void;
  power(power: HostPower): void;
  hostInput(c: CrewStepContext, input: CoreInput): void;
  /** A "cam" item. Answers what the page is to know of it. */
  frame(c: CrewStepContext, from: string, body: unknown): CameraSignal["signal"] | null;
  watch(c: CrewStepContext, to: string, streamId: string, camera: string, offer: string): void;
  unwatch(c: CrewStepContext, to: string, streamId: string): void;
  due(): number | null;
}
