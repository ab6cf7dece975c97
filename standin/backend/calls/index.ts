// All subjects. A new one is one line here.
export { account } from "./account.ts";
export { boats } from "./boats.ts";
export { flotillas } from "./flotillas.ts";
export { friends } from "./friends.ts";
export { lists } from "./lists.ts";
export { messages } from "./messages.ts";
export { notices } from "./notices.ts";
export { people } from "./people.ts";
export { places } from "./places.ts";
export { push } from "./push.ts";
export { records } from "./records.ts";
export { reports } from "./reports.ts";
export { seats } from "./seats.ts";
export { voice } from "./voice.ts";
