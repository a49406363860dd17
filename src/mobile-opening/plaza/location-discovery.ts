// Not built yet: rooms and people near the visitor. Every request is refused.

export interface DiceDraw {
  drawId: string;
  locationMode: string;
  issuedAt: string;
  expiresAt: string;
  item: unknown;
}

export interface NearbyPeople {
  locationMode: string;
  city: string;
  /** At most 50. */
  items: unknown[];
}

/** Whoever can answer: the account shell through window events, or an object put on the page. */
export interface LocationDiscoveryBridge {
  dice?(request: Record<string, unknown>): Promise<unknown>;
  nearby?(request: Record<string, unknown>): Promise<unknown>;
}

const unavailable = () => Promise.reject(new Error("附近发现请求未接通"));

export function createLocationDiscoveryBridge(): LocationDiscoveryBridge {
  return { dice: unavailable, nearby: unavailable };
}

/** Reads the account shell's answer; throws an error for display when it is malformed. */
export function readDiceResponse(_value: unknown): DiceDraw {
  throw new Error("附近发现请求未接通");
}

export function readNearbyResponse(_value: unknown): NearbyPeople {
  throw new Error("附近发现请求未接通");
}
