import { expect, it } from "vitest";
import { furnitureRoleRejection, settledSeatFootRejection } from "./presence-furniture-role.ts";

it.each([
  [
    "seat",
    { category: "椅子", sourceCategory: "床" },
    "bed-requires-dedicated-contact-calibration",
  ],
  ["seat", { category: "桌子", sourceCategory: "沙发" }, "furniture-role-does-not-support-seat"],
  ["bed", { category: "椅子" }, "furniture-role-does-not-support-bed"],
  ["seat", { category: "沙发", sourceCategory: "椅子" }, null],
  ["bed", { category: "" }, null],
  ["standing", { category: "床" }, null],
])("judges the role %s on %o", (role, anchor, reason) => {
  expect(furnitureRoleRejection(role, anchor)).toBe(reason);
});

it("holds failed feet against a body only once it sits", () => {
  const [anchor, feet] = [{ key: "3", surface: 0.45 }, { status: "unreachable" }];
  const on = (entering: boolean, progress: number) =>
    settledSeatFootRejection(
      { id: "read", transition: { entering, progress, contactAnchor: anchor } },
      feet,
    );
  expect([on(true, 0.99), on(false, 1)]).toEqual([null, null]);
  expect(on(true, 1)).toMatchObject({ phase: "enter", targetKey: "3", actionUnsupported: true });
  expect(settledSeatFootRejection({ id: "relax", anchor }, feet)).toMatchObject({
    phase: "contact",
    reason: "seat-sole-contact-unavailable",
  });
  expect(settledSeatFootRejection({ id: "sleep", anchor }, feet)).toBeNull();
  expect(settledSeatFootRejection({ id: "relax", anchor, walking: true }, feet)).toBeNull();
  expect(settledSeatFootRejection({ id: "relax", anchor }, { status: "contact" })).toBeNull();
});
