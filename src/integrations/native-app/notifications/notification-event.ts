import { agreesWith, type Form, matching, token } from "../../../lib/record-forms.ts";
import { isRecord } from "../../../lib/strict-records.ts";

/** What a notice is about, whether the app posted it or it came by push. */
export type NotificationEvent = {
  version: 1;
  eventId: string;
  ownerUserId: string;
  scope: string;
  title: string;
} & (
  | { kind: "space_ready"; publicationId: string }
  | { kind: "item_3d_ready"; resourceType: "image_3d"; taskId: string; modelId: string }
);

const isIdentifier = token(160);
const common: Form = {
  version: 1,
  eventId: matching(/^[\w.:%~-]{1,1024}$/),
  ownerUserId: isIdentifier,
  scope: matching(/^.{1,300}$/s),
  title: matching(/^.{0,200}$/s),
};
const forms: Form[] = [
  { ...common, kind: "space_ready", publicationId: isIdentifier },
  {
    ...common,
    kind: "item_3d_ready",
    resourceType: "image_3d",
    taskId: isIdentifier,
    modelId: isIdentifier,
  },
];

/** A copy with the event's own members only, or null. */
export function notificationEvent(input: unknown): NotificationEvent | null {
  if (!isRecord(input)) return null;
  const form = forms.find((candidate) => agreesWith(input, candidate));
  if (!form) return null;
  return Object.fromEntries(Object.keys(form).map((key) => [key, input[key]])) as NotificationEvent;
}

/** A positive 32-bit number, the same for the same event, whose notice so replaces itself. */
export function notificationId({ scope, ownerUserId, eventId }: NotificationEvent): number {
  let hash = 0;
  for (const character of `${scope}:${ownerUserId}:${eventId}`)
    hash = (Math.imul(hash, 31) + character.charCodeAt(0)) | 0;
  return hash & 0x7fffffff || 1;
}
