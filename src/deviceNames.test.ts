/*
 * Checks the names shown for people's devices, their numbering and order, and the cleaning of
 * names.
 */
import { expect, it } from "vitest";
import { cleanName, crewDeviceNames, personsDevice, sortCrewDevices } from "./deviceNames.ts";

// A blank or `device` kind has no noun of its own, while an unknown one such as `Toaster` counts
// as a laptop.
it.each([
  ["Ann Lee", "", "Android phone", "Ann’s phone"],
  ["Ann", " Nav ", "iPad", "Ann’s Nav"],
  ["Ann", "", "device", "Ann’s device"],
  [" ", " ", "iPad", "Tablet"],
  [null, null, "", "Device"],
  ["", "", "Toaster", "Laptop"],
])("calls the device of %j with the label %j and the kind %j “%s”", (name, label, kind, shown) => {
  expect(personsDevice(name, label, kind)).toBe(shown);
});

it("tells equal names apart in the order of the ids", () => {
  const phone = { label: "", kind: "iPhone" };
  const names = crewDeviceNames(
    [
      { ...phone, id: "c", name: "ANN" },
      { ...phone, id: "a", name: "Ann" },
      { ...phone, id: "b", name: "Ann" },
    ],
    "b",
  );
  // Case is ignored in the comparison, so `c` is the second of its name after `a`; the own device
  // takes no number.
  expect(Object.fromEntries(names)).toEqual({ a: "Ann’s phone", b: "This device", c: "ANN’s phone 2" });
});

it("puts the captain first", () => {
  const devices = ["Zoe", "Bob", "Ann"].map((name) => ({ id: name, name }));
  expect(sortCrewDevices(devices, "Zoe").map((device) => device.id)).toEqual(["Zoe", "Ann", "Bob"]);
});

it("folds white space in a name and cuts it to 60 characters", () => {
  // The cut comes after the folding: `Sea Star ` is 9 characters, which leaves 51.
  expect(cleanName(`  Sea \n Star ${"x".repeat(80)}`)).toBe(`Sea Star ${"x".repeat(51)}`);
  expect(cleanName(7)).toBe("");
});
