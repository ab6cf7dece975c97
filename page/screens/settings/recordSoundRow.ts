// When this device records the sound of an anchoring.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { DropAudio } from "../../model/dropAudio/dropAudio.ts";
import { captureFailureWords } from "../../model/dropAudio/dropAudioCapture.ts";
import { RECORD_MODES } from "../../model/dropAudio/recordSoundSetting.ts";
import { choiceRow } from "./settingRows.ts";

/**
 * The capture's status is asked with the present time at each call, so a failure shows as it
 * stands at that drawing.
 */
export function recordSoundRow({ setting, capture }: DropAudio): unknown {
  const { failure } = capture.status(Date.now());
  // The message key is built from the mode, so each entry of RECORD_MODES needs a message
  // `ops.record.` with its name.
  const choices = RECORD_MODES.map((mode) => ({ value: mode, words: t(`ops.record.${mode}`) }));
  // Without a failure the last line is hidden, and `failure &&` keeps null from reaching
  // `captureFailureWords`.
  return html`
    ${choiceRow(t("ops.record.label"), choices, setting.mode, (mode) => setting.set(mode))}
    <p class="qm-hint" ?hidden=${setting.mode !== "always"}>${t("ops.record.alwaysHint")}</p>
    <p class="qm-hint">${t("ops.record.hint")}</p>
    <p class="qm-line" role="status" ?hidden=${failure === null}>${failure && captureFailureWords(failure)}</p>
  `;
}
