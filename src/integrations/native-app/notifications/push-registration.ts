import { bytesToHex, isSha256, sha256Hex } from "../../../lib/digest.ts";
import { agreesWith, integer, matching } from "../../../lib/record-forms.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { parsedJson } from "../../../mobile-opening/social/outside-text.ts";
import { createListeners } from "../listeners.ts";
import { untilAnswered } from "../native-shell.ts";
import { createSerialQueue } from "../serial-queue.ts";
import type { HostPlugin, PushPlugin } from "../shell-plugins.ts";
import { type NotificationEvent, notificationEvent } from "./notification-event.ts";

export type PushProvider = "apns" | "jpush" | "fcm";
export type PushRegistration = Awaited<ReturnType<typeof createRemoteNotifications>>;

/** How the backend knows this installation, and the order of what it hears from it. */
export interface PushInstallationRecord {
  installation_id: string;
  secret: string;
  revision: number;
}

const isInstallation = (value: unknown): value is PushInstallationRecord =>
  isRecord(value) &&
  agreesWith(value, {
    installation_id: matching(/^[a-z0-9-]{36}$/),
    secret: isSha256,
    revision: integer(0, 2 ** 31 - 2),
  });

const newInstallation = (): PushInstallationRecord => ({
  installation_id: crypto.randomUUID(),
  secret: bytesToHex(crypto.getRandomValues(new Uint8Array(32))),
  revision: 0,
});

async function raiseRevision(host: HostPlugin, scope: string): Promise<PushInstallationRecord> {
  const key = `push.installation.v1.${await sha256Hex(new TextEncoder().encode(scope))}`;
  const { value } = await host.secureGet({ key });
  // A parser's own error would quote the stored text, secret and all.
  const record = value ? parsedJson(value) : newInstallation();
  if (!isInstallation(record)) throw new Error("PUSH_INSTALLATION_INVALID");
  const raised = { ...record, revision: record.revision + 1 };
  await host.secureSet({ key, value: JSON.stringify(raised) });
  return raised;
}

export async function createRemoteNotifications(
  host: HostPlugin,
  onTap: (event: NotificationEvent) => void,
  push: PushPlugin = host,
  provider: PushProvider = "apns",
) {
  const tokenListeners = createListeners();
  const inTurn = createSerialQueue();
  await untilAnswered(
    push.addListener("pushOpen", (payload) => {
      const event = notificationEvent(payload);
      if (event) onTap(event);
    }),
    push.addListener("pushTokenChanged", () => tokenListeners.tellAll()),
  );
  return {
    provider,
    register: () => push.registerForPush(),
    nextRevision: (scope: string) => inTurn(() => raiseRevision(host, scope)),
    clear: () => push.clearPushNotifications(),
    suspend: () => push.suspendPush(),
    subscribeToken: tokenListeners.subscribe,
  };
}
