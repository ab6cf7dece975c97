// What one sailor tells and another finds: a post, an entry of the log and a place, on the same two pages.
import { servedSailors } from "./sailors.ts";
import { testLogEntry } from "./sailorsTell/logEntry.ts";
import { testPlace } from "./sailorsTell/place.ts";
import { testPost } from "./sailorsTell/post.ts";

const sailors = servedSailors();

testPost(sailors);
testLogEntry(sailors);
testPlace(sailors);
