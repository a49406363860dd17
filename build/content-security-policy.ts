import { createHash } from "node:crypto";
import {
  type DeploymentOrigins,
  deploymentOrigins,
  isReserved,
} from "../src/distribution/deployment-origins.ts";

interface PolicyOrigins {
  origins?: Partial<DeploymentOrigins>;
  otherOrigins?: readonly string[];
}

/** The texts of all scripts that stand in the page itself. */
export function inlineScripts(page: string): string[] {
  const scripts = page.matchAll(/<script[^>]*>(.*?)<\/script>/gs);
  return Array.from(scripts, ([, text]) => text).filter(Boolean);
}

/**
 * The value of the header under which all these pages work. Each script in a page is allowed by its
 * hash, so that the policy belongs to one build. Reserved names are allowed only when they were given.
 */
export function contentSecurityPolicy(
  pages: readonly string[],
  { origins = {}, otherOrigins = [] }: PolicyOrigins,
): string {
  const { miniProgramSdk, nativeApp, ...services } = { ...deploymentOrigins, ...origins };
  const isNamed = (source: string) =>
    !isReserved(source) || Object.values(origins).includes(source);
  const hashes = pages
    .flatMap(inlineScripts)
    .map((script) => `'sha256-${createHash("sha256").update(script).digest("base64")}'`);
  const directives = {
    "default-src": ["'self'"],
    "base-uri": ["'self'"],
    "object-src": ["'none'"],
    "script-src": ["'self'", "'wasm-unsafe-eval'", miniProgramSdk, ...new Set(hashes)],
    "worker-src": ["'self'", "blob:"],
    "style-src": ["'self'", "'unsafe-inline'"],
    // Portraits, photos and songs lie wherever the backend says.
    "img-src": ["'self'", "blob:", "data:", "https:"],
    "media-src": ["'self'", "blob:", "data:", "https:"],
    "connect-src": ["'self'", "blob:", "data:", ...Object.values(services), ...otherOrigins],
  };
  return Object.entries(directives)
    .map(([name, sources]) => [name, ...sources.filter(isNamed)].join(" "))
    .join("; ");
}
