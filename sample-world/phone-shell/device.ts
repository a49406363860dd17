/** What a phone remembers, whichever page its app shows. */
import { type DistributionId, distributions } from "../../src/distribution/distributions.ts";
import type { Answer, MediaFile, Notice } from "../../src/integrations/native-app/shell-plugins.ts";

export type Operations = Record<string, (options: never) => unknown>;
export type Emit = (plugin: string, event: string, data?: unknown) => Promise<void>;

export function createDevice(distribution: DistributionId, builtAt: number) {
  return {
    distribution,
    profile: distributions[distribution],
    /** When the build's analytics records were made. */
    builtAt,
    isActive: true,
    /** Given to every page of the run. */
    launchUrl: undefined as string | undefined,
    clipboard: "",
    secure: new Map<string, string>(),
    cache: new Map<string, string>(),
    album: [] as MediaFile[],
    notices: [] as Notice[],
    noticePermission: "prompt",
    /** The address that the in-app browser shows. */
    browsing: undefined as string | undefined,
    /** All that has left for an analytics or attribution provider. */
    sent: [] as Answer[],
  };
}

export type Device = ReturnType<typeof createDevice>;
