/**
 * A time as the services write it, for the browsers to read: without a zone it is UTC, and not the visitor's own
 * time, and not every browser knows a small "z".
 */
export const serviceTime = (text: string): string =>
  text.replace(/^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d(:\d\d(\.\d+)?)?)z?$/i, "$1T$2Z");
