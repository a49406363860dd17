import type { Object3D } from "three";
import {
  readLoadedRoomIdentity,
  roomArtifactIdentityKey,
} from "../../room-files/loaded-room-identity.ts";
import type { RoomSemantics } from "../resident-room.ts";
import type { RoomContext } from "../room-context.ts";
import { type ContactReportSource, reportContactSurfaces } from "./contact-report.ts";
import {
  createEnvironmentSurfaceReporter,
  type EnvironmentSource,
  revokedReport,
} from "./environment-report.ts";

type Measured = EnvironmentSource & Omit<ContactReportSource, "catalogue" | "isOutdated">;

const artifactKey = ({ result, roomRevision }: RoomContext) =>
  result && roomArtifactIdentityKey(result, roomRevision);

/** The two reports of a room. Each call first asks whether the room is still the one that was loaded. */
export function createRoomReports(
  context: RoomContext,
  geometryRoot: Object3D,
  { contactIdentity: catalogue, architectureReferences }: RoomSemantics,
  measured: Measured,
) {
  const { root, loadGeneration } = context;
  const { parent } = geometryRoot;
  const key = artifactKey(context);
  let reporter: ReturnType<typeof createEnvironmentSurfaceReporter> | undefined;

  function isOutdated(): boolean {
    if (!catalogue?.loadedBytesSha256Verified) return false;
    const loaded = readLoadedRoomIdentity(context);
    return (
      loaded?.generation !== catalogue.generation || loaded?.modelSha256 !== catalogue.modelSha256
    );
  }

  return {
    getContactSurfaceReport: () => reportContactSurfaces({ ...measured, catalogue, isOutdated }),
    getEnvironmentSurfaceReport() {
      const isSameLoad = context.root === root && context.loadGeneration === loadGeneration;
      if (!isSameLoad || geometryRoot.parent !== parent || isOutdated()) {
        return revokedReport("loaded-room-changed");
      }
      if (artifactKey(context) !== key) return revokedReport("context-revision-changed");
      const architectureHints = architectureReferences;
      reporter ??= createEnvironmentSurfaceReporter({ ...measured, architectureHints });
      return reporter.report();
    },
  };
}
