// What a browser keeps databases in. Each test file that imports it begins with none.
import * as databases from "fake-indexeddb";

Object.assign(globalThis, databases, { indexedDB: new databases.IDBFactory() });
