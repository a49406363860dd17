/** Who is near the visitor, and where the dice leads: the questions and their answers. */
export { readDiceResponse, readNearbyResponse } from "./discovery-records.ts";
export { createLocationDiscoveryBridge } from "./location-discovery.ts";
