import { isSha256 } from "../../../lib/digest.ts";
import { isTriple, type Triple } from "../../../lib/numbers.ts";
import { isRecord } from "../../../lib/strict-records.ts";

export const CONTACT_ROLES = Object.freeze([
  "seat",
  "mattress",
  "pillow",
  "table",
  "stand",
] as const);
export const ENVIRONMENT_REFERENCE_ROLES = Object.freeze([
  ...CONTACT_ROLES,
  "backrest",
  "armrest",
  "footrest",
  "step",
  "wall",
  "counter",
] as const);

export type ContactRole = (typeof CONTACT_ROLES)[number];
export type EnvironmentReferenceRole = (typeof ENVIRONMENT_REFERENCE_ROLES)[number];

/** Where the baker found a surface; world metres. It only says where to start measuring. */
export interface SurfaceHint<Role> {
  role: Role;
  centre?: Triple;
  normal?: Triple;
  /** The name of the mesh that carries it. */
  meshNode?: string;
}

export interface EnvironmentReferences {
  entries: SurfaceHint<EnvironmentReferenceRole>[];
}

export interface ContactHints {
  modelSha256: string;
  sourceDigest: string;
  surfaces: SurfaceHint<ContactRole>[];
  references: EnvironmentReferences | null;
}

/** Surfaces and references of one piece of furniture together. */
export const MAX_OBJECT_HINTS = 32;
const MAX_ARCHITECTURE_HINTS = 256;
const MAX_NAME_LENGTH = 160;

/** Copies the known members and nothing else, so that the hint is plain data. */
function readHint<Role>(value: unknown, roles: readonly Role[]): SurfaceHint<Role> | null {
  if (!isRecord(value)) return null;
  const role = roles.find((known) => known === value.role);
  if (!role) return null;
  const hint: SurfaceHint<Role> = { role };
  for (const member of ["centre", "normal"] as const) {
    const vector = value[member];
    if (isTriple(vector)) hint[member] = [...vector];
    else if (vector !== undefined) return null;
  }
  const { meshNode } = value;
  if (meshNode === undefined) return hint;
  const isName = typeof meshNode === "string" && meshNode.length <= MAX_NAME_LENGTH;
  return isName ? { ...hint, meshNode } : null;
}

function readHints<Role>(list: unknown, roles: readonly Role[], limit: number) {
  if (!Array.isArray(list) || list.length > limit) return null;
  const hints = list.map((value) => readHint(value, roles));
  return hints.every((hint) => hint !== null) ? hints : null;
}

/** The references of a piece of furniture or of the building; null if any is malformed. */
export function validateEnvironmentReferences(
  references: unknown,
  { architecture = false }: { architecture?: boolean } = {},
): EnvironmentReferences | null {
  if (!isRecord(references)) return null;
  const limit = architecture ? MAX_ARCHITECTURE_HINTS : MAX_OBJECT_HINTS;
  const entries = readHints(references.entries, ENVIRONMENT_REFERENCE_ROLES, limit);
  return entries && { entries };
}

/** An object's contact block, or null. Malformed references cost only the references. */
export function validateContactSurfaceHints(block: unknown): ContactHints | null {
  if (!isRecord(block)) return null;
  const { modelSha256, sourceDigest } = block;
  const surfaces = readHints(block.surfaces, CONTACT_ROLES, MAX_OBJECT_HINTS);
  if (!surfaces || !isSha256(modelSha256) || !isSha256(sourceDigest)) return null;
  const references = validateEnvironmentReferences(block.references);
  return { modelSha256, sourceDigest, surfaces, references };
}
