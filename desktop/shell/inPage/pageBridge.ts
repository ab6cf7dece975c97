// Runs in every frame before the page: the desktop's one object, and what keeps the page in its window.
import { exactJson, parseExactJson } from "../../../src/exactJson.ts";

declare global {
  /** The way to the main process, which is there for this script alone. */
  var quillomarnAsk: ((text: string) => void) | undefined;
}

const ask = globalThis.quillomarnAsk;
Reflect.deleteProperty(globalThis, "quillomarnAsk");

/** The system's name takes the place of this one before the script is handed to the browser. */
const platform = "%platform%";

const ENDED_IN_ORDER = 1000;
/** While there is no port, the page asks again this often: its service may just be starting. */
const AGAIN_MS = 2000;

let joined: WebSocket | undefined;
let again: ReturnType<typeof setTimeout> | undefined;

function askForPort(): void {
  ask?.("port");
  askLater();
}

function askLater(): void {
  clearTimeout(again);
  again = setTimeout(askForPort, AGAIN_MS);
}

/** Joins a port of the page to the main process. */
function connect(address: string): void {
  const { port1: own, port2: pages } = new MessageChannel();
  const socket = new WebSocket(address);
  socket.onopen = () => {
    joined = socket;
    clearTimeout(again);
    own.onmessage = ({ data }) => socket.send(exactJson(data));
    own.addEventListener("close", () => socket.close(ENDED_IN_ORDER));
    window.postMessage("quillomarn-service-port", "*", [pages]);
    socket.onclose = () => {
      own.close();
      // Another port may have taken this one's place, or does so now.
      if (joined === socket) askLater();
    };
  };
  socket.onmessage = ({ data }) => own.postMessage(parseExactJson(data));
}

/** A JPEG of what the window shows, in base64; empty when it can't be had. */
function takePicture(): Promise<string> {
  return new Promise((resolve) => {
    addEventListener("quillomarn-picture", (event) => resolve((event as CustomEvent<string>).detail), { once: true });
    ask?.("picture");
  });
}

if (ask && window === window.top) {
  Object.defineProperty(window, "quillomarnDesktop", {
    value: Object.freeze({ platform, requestServicePort: askForPort, takePicture }),
  });
  addEventListener("quillomarn-service-address", (event) => connect((event as CustomEvent<string>).detail));
  // Holds the window until the main process has answered for it.
  addEventListener("beforeunload", (event) => event.preventDefault());
  // The window is no browser: these keys would open one.
  addEventListener("keydown", (event) => {
    if ((event.ctrlKey || event.metaKey) && ["n", "t"].includes(event.key.toLowerCase())) event.preventDefault();
  });
}

// A link to a program other than the browser opens nothing.
addEventListener(
  "click",
  (event) => {
    const link = event.composedPath().find((element) => element instanceof HTMLAnchorElement);
    if (link && !["http:", "https:", "blob:", "data:", ""].includes(link.protocol)) event.preventDefault();
  },
  { capture: true },
);
