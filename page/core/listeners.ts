export { Listeners, type Release } from "../storage/listeners.ts";
