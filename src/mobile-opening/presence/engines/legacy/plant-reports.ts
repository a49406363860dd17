/** What the motion tells of the plant in the resident's care. */
import type { PlantWateringFact } from "../../../room-model/action-request.ts";
import type { Host } from "../../host/host.ts";
import type { ResidentFrame } from "../engine-parts.ts";
import { legacyResident } from "./legacy-resident.ts";

/** Only of the command in force. */
export function plantWateringState(host: Host, key: string): PlantWateringFact | null {
  const resident = legacyResident(host);
  const fact = resident?.motion.diagnostics.plantWatering ?? resident?.frame?.plantWatering;
  const current = fact?.requestToken === resident?.director?.actionRequest;
  return fact && current && fact.targetKey === String(key) ? fact : null;
}

function plantCare(frame: ResidentFrame | undefined, care: object | null) {
  if (frame?.id === "plant") return care ?? { status: "unavailable" };
  return { status: "inactive", activity: frame?.id ?? null };
}

export function reportPlant(host: Host) {
  const resident = legacyResident(host);
  if (!resident) return;
  const { plantCare: care, plantWatering } = resident.motion.diagnostics;
  host.status.json("presencePlantCare", plantCare(resident.frame, care));
  host.status.json("presencePlantWatering", plantWatering ?? { phase: "inactive" });
  host.status.json("presenceRouteDiagnostics", resident.room?.diagnostics);
}
