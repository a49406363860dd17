import type { Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import { anchorRotation } from "../../room-model/action-request.ts";
import { type BodyMeasures, seatedRootY } from "./body-measures.ts";
import { createLegacySeatContact, type LegacySeatContact } from "./legacy-seat-contact.ts";
import { refineLegacySeatSupport, type SeatProjection } from "./legacy-seat-support.ts";
import type { SeatPlacement } from "./motion-types.ts";
import { isLowSeat, localSeatedFeet, type Seat } from "./seated-legs.ts";

const pointOf = (seat: Seat) => (seat.position ?? seat.approach).clone();

function signatureOf(seat: Seat, revision: number | undefined): string {
  const { surface, floorY, quaternion, yaw, nodes } = seat;
  const matrices = nodes.flatMap((node) => node.matrixWorld.elements);
  return [
    revision,
    ...pointOf(seat),
    surface,
    floorY,
    ...(quaternion ?? [yaw]),
    ...matrices,
  ].join();
}

/** Where one actor's root goes on a seat. Low seats are measured, once for each state of the room. */
export function createSeatFitting(character: Character, body: BodyMeasures) {
  let geometry: GeometryQueries | null = null;
  let skin: LegacySeatContact | undefined;
  let cache = new WeakMap<Seat, { signature: string; placement: SeatPlacement }>();

  const projectSeatedFeet =
    (seat: Seat): SeatProjection =>
    (point, given) => {
      const legsAt = (surface: number) => localSeatedFeet(body, seat, surface);
      skin ??= createLegacySeatContact(character);
      const { seatClearance, hipHeight } = body;
      const contact =
        geometry && skin.fit(seat, point, given, seatClearance, hipHeight, geometry, legsAt);
      const surface = contact?.surface ?? given;
      const origin = point.clone().setY(seatedRootY(body, surface));
      const rotation = anchorRotation(seat);
      const feet = legsAt(surface);
      for (const joint of feet.flatMap(({ hip, knee, ankle, toe }) => [hip, knee, ankle, toe])) {
        joint.applyQuaternion(rotation).add(origin);
      }
      return { feet, surface, contact };
    };

  function placeOnLowSeat(seat: Seat): SeatPlacement | null {
    const unchanged = { position: pointOf(seat), surface: seat.surface };
    if (skin?.isCurrent() === false) {
      cache = new WeakMap();
      return { ...unchanged, status: "stale-actor" };
    }
    if (!body.legs.every(({ toeOffset }) => toeOffset)) return null;
    let signature: string;
    try {
      signature = signatureOf(seat, geometry?.getRevision());
    } catch {
      return { ...unchanged, status: "unresolved", reason: "geometry-revision-failed" };
    }
    const known = cache.get(seat);
    if (known?.signature === signature) return known.placement;
    const project = projectSeatedFeet(seat);
    const placement = refineLegacySeatSupport(seat, geometry, project, character.height);
    cache.set(seat, { signature, placement });
    return placement;
  }

  return {
    /** Whether it is another geometry than before. */
    bind(next: GeometryQueries | null): boolean {
      if (next === geometry) return false;
      geometry = next;
      cache = new WeakMap();
      return true;
    },

    place(seat: Seat): { position: Vector3; seatPlacement: SeatPlacement | null } {
      const seatPlacement = isLowSeat(body, seat) ? placeOnLowSeat(seat) : null;
      const surface = seatPlacement?.poseSurface ?? seatPlacement?.surface ?? seat.surface;
      const position = seatPlacement?.position.clone() ?? pointOf(seat);
      return { position: position.setY(seatedRootY(body, surface)), seatPlacement };
    },
  };
}
