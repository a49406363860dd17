/**
 * The bedroom under other numbers. Only a room with a routine profile has a desk to read at, and a
 * profile goes by the room's id and names its furniture by number.
 */
export const ROUTINE_ROOM_ID = "b83ae5fd669742fab3a8121235b2be3a";

/** Bed 0, desk 1, chair 3 and plant 17; the pieces that had these numbers take those left free. */
const NUMBERS = new Map([
  [1, 0],
  [4, 1],
  [5, 3],
  [3, 5],
  [10, 17],
  [17, 10],
]);

/** Gives a node's extras, or a row of the objects document, its new number. */
export function renumber(record: Record<string, unknown> = {}): void {
  for (const field of ["sourceInstance", "source_instance"]) {
    if (field in record) record[field] = NUMBERS.get(record[field] as number) ?? record[field];
  }
}
