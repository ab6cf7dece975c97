// Message boxes by the system's own dialog program.
import { execFile } from "node:child_process";
import type { MessageBox } from "../desktopShell.ts";
import { hasProgram, type ProgramCommand, powershell, powershellText } from "./programs.ts";

/** A box as the programs know it: at most two buttons, the safe one being the answer when it is dismissed. */
interface Asked extends Pick<MessageBox, "type" | "title"> {
  readonly text: string;
  /**
   * Label of the button whose index is `cancelId`.
   */
  readonly safe: string;
  /**
   * Undefined when the box has a single button.
   */
  readonly other: string | undefined;
}

interface DialogProgram {
  /**
   * The program's name comes first, its arguments after it.
   */
  readonly command: (asked: Asked) => ProgramCommand;
  /** Whether the other button was pressed. Otherwise the exit code 0 says so. */
  readonly isOther?: (output: string, asked: Asked) => boolean;
}

/**
 * Used for boxes with one button only, so a question is shown as information: `--question` would
 * bring a second button.
 */
const ZENITY_KIND = { warning: "--warning", info: "--info", question: "--info", error: "--error" } as const;
const KDIALOG_KIND = { warning: "--sorry", info: "--msgbox", question: "--msgbox", error: "--error" } as const;
const WINDOWS_ICON = { warning: "Warning", info: "Information", question: "Question", error: "Error" } as const;

const zenity: DialogProgram = {
  command: ({ type, title, text, safe, other }) => {
    // Without `--no-markup`, characters such as < and & in the text would be read as markup.
    const shown = [`--title=${title}`, `--text=${text}`, "--no-markup"];
    if (other === undefined) return ["zenity", ZENITY_KIND[type], ...shown, `--ok-label=${safe}`];
    // The other button takes the OK role because OK exits with 0, which `askUser` reads as the
    // other button. `--default-cancel` keeps the safe one preselected.
    return ["zenity", "--question", ...shown, `--ok-label=${other}`, `--cancel-label=${safe}`, "--default-cancel"];
  },
};

const kdialog: DialogProgram = {
  command: ({ type, title, text, safe, other }) => {
    if (other === undefined) return ["kdialog", "--title", title, KDIALOG_KIND[type], text];
    // Yes exits with 0 and so has to carry the other label. Any box with two buttons looks like a
    // warning here, whatever its type.
    return ["kdialog", "--title", title, "--warningyesno", text, "--yes-label", other, "--no-label", safe];
  },
};

const xmessage: DialogProgram = {
  command: ({ title, text, safe, other }) => {
    // The number after each label is the exit code: "Cancel:1,Quit:0" makes Quit the one that ends
    // with 0.
    const buttons = other === undefined ? `${safe}:1` : `${safe}:1,${other}:0`;
    return ["xmessage", "-center", "-title", title, "-buttons", buttons, "-default", safe, text];
  },
};

/**
 * The texts are passed as arguments to the script's run handler, not written into it, so quotes in
 * them can't break the script.
 */
const osascript: DialogProgram = {
  command: ({ title, text, safe, other }) => [
    "osascript",
    "-e",
    "on run {theTitle, theText, safe, other}",
    "-e",
    'if other is "" then',
    "-e",
    "display dialog theText with title theTitle buttons {safe} default button safe",
    "-e",
    "else",
    "-e",
    "display dialog theText with title theTitle buttons {other, safe} default button safe",
    "-e",
    "end if",
    "-e",
    "end run",
    title,
    text,
    safe,
    other ?? "",
  ],
  // Either button ends the program with 0, so the printed label has to tell them apart.
  isOther: (output, { other }) => output.trim() === `button returned:${other}`,
};

/** Windows only knows boxes with its own buttons: the text says what they mean. */
const messageBox: DialogProgram = {
  command: ({ type, title, text, safe, other }) => {
    // With "Quit" and "Cancel" the text ends in "Yes: Quit" and "No: Cancel".
    const meant = other === undefined ? text : `${text}\n\nYes: ${other}\nNo: ${safe}`;
    const buttons = other === undefined ? "'OK'" : "'YesNo'";
    const shown = `${powershellText(meant)}, ${powershellText(title)}, ${buttons}, '${WINDOWS_ICON[type]}'`;
    // Button2 is No, the safe answer, so pressing Enter does no harm.
    const chosen = other === undefined ? "" : ", 'Button2'";
    return powershell(
      `Add-Type -AssemblyName System.Windows.Forms; [System.Windows.Forms.MessageBox]::Show(${shown}${chosen})`,
    );
  },
  isOther: (output) => output.trim() === "Yes",
};

function dialogProgram(): DialogProgram | undefined {
  if (process.platform === "win32") return messageBox;
  if (process.platform === "darwin") return osascript;
  // The first one installed wins, in the order written here.
  const found = Object.entries({ zenity, kdialog, xmessage }).find(([name]) => hasProgram(name));
  return found?.[1];
}

/** The index of the button pressed; the box's default where nobody can be asked. */
export function askUser(box: MessageBox, log: (line: string) => void, signal: AbortSignal): Promise<number> {
  const { type, title, message, detail, buttons, defaultId, cancelId = defaultId } = box;
  const program = dialogProgram();
  if (program === undefined) {
    log(`no program shows messages on this computer: "${message}"`);
    return Promise.resolve(defaultId);
  }
  // The first button that isn't the cancel button; with ["Quit", "Cancel"] and `cancelId` 1 it is
  // 0. A lone cancel button gives -1, which leaves `other` undefined. Further buttons are not
  // shown.
  const otherId = buttons.findIndex((_, id) => id !== cancelId);
  const text = detail === undefined ? message : `${message}\n\n${detail}`;
  const asked = { type, title, text, safe: buttons[cancelId] ?? "OK", other: buttons[otherId] };
  const [name, ...args] = program.command(asked);
  return new Promise((resolve) => {
    execFile(name, args, { signal }, (error, output) => {
      // A non-zero exit, a failed start and an abort all arrive as an error and count as the safe
      // answer, so the promise never rejects. Programs without `isOther` have said enough with
      // exit code 0.
      const isOther = error === null && otherId >= 0 && (program.isOther?.(output, asked) ?? true);
      resolve(isOther ? otherId : cancelId);
    });
  });
}
