import type { LegacyHumanDriver } from "../../../legacy-human/driver/driver-types.ts";
import type { LegacyHumanMotion } from "../../../legacy-human/motion/motion-types.ts";
import { type Host, visible } from "../../host/host.ts";
import type { Resident } from "../../host/resident.ts";
import type { LegacyHumanHostContext } from "./presence-human-host-ports.ts";

export type LegacyResident = Resident<{
  motion: LegacyHumanMotion;
  director: LegacyHumanDriver;
  actionContext: LegacyHumanHostContext;
}>;

/** Nobody, in a host of the other engine. */
export const legacyResident = ({ engine, resident }: Host) =>
  engine.algorithm === "legacy" ? (resident as LegacyResident | undefined) : undefined;

/** What the engine's requests know of the host, which may not exist yet when they are made. */
export const requestHost = (getHost: () => Host) => ({
  getRoom: () => getHost().resident?.room,
  getActor: () => getHost().resident?.character,
  getDirector: () => legacyResident(getHost())?.director,
  active: () => visible(getHost()),
});
