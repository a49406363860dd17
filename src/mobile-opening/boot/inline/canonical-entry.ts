import { prepareCanonicalMobileEntry } from "../canonical-entry.ts";

prepareCanonicalMobileEntry();
