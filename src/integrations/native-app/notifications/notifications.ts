/** Tells the visitor that a space is ready, and keeps a tap on a notice until someone takes it. */
import { sendPageEvent } from "../../../lib/page-events.ts";
import { canonicalContentLocale } from "../../../localization/catalog-locales.ts";
import { committedRequestLocale } from "../../../localization/request-locale.ts";
import { createListeners } from "../listeners.ts";
import { nativePlatform, shellPlugin } from "../native-shell.ts";
import { createSerialQueue } from "../serial-queue.ts";
import type {
  HostPlugin,
  LocalNotificationsPlugin,
  Notices,
  PushPlugin,
} from "../shell-plugins.ts";
import { type NotificationEvent, notificationEvent, notificationId } from "./notification-event.ts";
import { createRemoteNotifications, type PushProvider } from "./push-registration.ts";

export interface NotificationDependencies {
  plugin?: LocalNotificationsPlugin;
  platform?: string;
  locale?(): string;
  events?: EventTarget;
  host?: HostPlugin;
  androidPush?: PushPlugin;
  androidPushProvider?: PushProvider;
}

type Notifier = Required<Pick<NotificationDependencies, "plugin" | "platform" | "locale">>;

export type NativeNotifications = Awaited<ReturnType<typeof createNativeNotifications>>;

const CHANNEL = "space-ready";
const LOCALE_TRIES = 3;
const HIGH_IMPORTANCE = 4;
const PRIVATE_ON_LOCK_SCREEN = 0;

export async function spaceReadyNotificationText(language: unknown) {
  const catalogs = await import("../../../localization/published-language-settings.ts");
  const locale = canonicalContentLocale(language) ?? "en-US";
  const messages = await catalogs.loadPublishedUiMessages(locale);
  return {
    title: messages["notifications.space_ready.title"],
    body: messages["notifications.space_ready.body"],
  };
}

async function permissionOf(plugin: LocalNotificationsPlugin) {
  const { display } = await plugin.checkPermissions();
  return display === "granted" || display === "denied" ? display : "prompt";
}

/** The texts in a locale that was still the display's when they had arrived. */
async function stableTexts(locale: () => string) {
  let language = locale();
  let texts = await spaceReadyNotificationText(language);
  for (let tries = 0; tries < LOCALE_TRIES; tries++) {
    const current = locale();
    if (current === language) return { ...texts, language };
    language = current;
    texts = await spaceReadyNotificationText(language);
  }
  throw new Error("NOTIFICATION_LOCALE_CHANGED");
}

async function post(input: unknown, { plugin, platform, locale }: Notifier): Promise<void> {
  const event = notificationEvent(input);
  if (event?.kind !== "space_ready" || (await permissionOf(plugin)) !== "granted")
    throw new Error("NOTIFICATION_UNAVAILABLE");
  const { title, body, language } = await stableTexts(locale);
  if (platform === "android") {
    await plugin.createChannel({
      id: CHANNEL,
      name: title,
      importance: HIGH_IMPORTANCE,
      visibility: PRIVATE_ON_LOCK_SCREEN,
      vibration: true,
    });
  }
  if (locale() !== language) throw new Error("NOTIFICATION_LOCALE_CHANGED");
  const notice = {
    id: notificationId(event),
    title,
    body: event.title ? `${event.title} · ${body}` : body,
    channelId: CHANNEL,
    smallIcon: "ic_stat_tolvane",
    iconColor: "#D9F75C",
    extra: event,
    foreground: true,
    isExactNotification: false,
  };
  await plugin.schedule({ notifications: [notice] });
}

async function removeOwnNotices(plugin: LocalNotificationsPlugin): Promise<void> {
  const own = ({ notifications }: Notices) =>
    notifications.filter(({ extra }) => notificationEvent(extra));
  const pending = own(await plugin.getPending());
  if (pending.length > 0) await plugin.cancel({ notifications: pending });
  const delivered = own(await plugin.getDelivered());
  if (delivered.length > 0) await plugin.removeDelivered({ notifications: delivered });
}

function pushRegistration(
  platform: string,
  { host, androidPush, androidPushProvider = "fcm" }: NotificationDependencies,
  onTap: (event: NotificationEvent) => void,
) {
  if (host && platform === "ios") return createRemoteNotifications(host, onTap);
  if (host && androidPush && platform === "android")
    return createRemoteNotifications(host, onTap, androidPush, androidPushProvider);
  return undefined;
}

export async function createNativeNotifications(
  openSettings: () => Promise<unknown>,
  dependencies: NotificationDependencies = {},
) {
  const {
    plugin = shellPlugin("LocalNotifications"),
    platform = nativePlatform() ?? "web",
    locale = committedRequestLocale,
    events = window,
  } = dependencies;
  const taps = createListeners<[NotificationEvent]>();
  const inTurn = createSerialQueue();
  let pending: NotificationEvent | null = null;

  function capture(event: NotificationEvent | null): void {
    if (!event) return;
    pending = event;
    taps.tell(event);
    sendPageEvent("marquil:notification-open", undefined, { target: events });
  }

  await plugin.addListener("actionPerformed", (action) =>
    capture(notificationEvent(action?.notification?.extra)),
  );
  const remote = await pushRegistration(platform, dependencies, capture);

  return {
    available: true,
    remoteAvailable: false,
    ...(remote && { remote }),
    permission: () => permissionOf(plugin),
    requestPermission: () => plugin.requestPermissions().then(() => permissionOf(plugin)),
    openSettings,
    peek: () => pending,
    consume(eventId: string): void {
      if (pending?.eventId === eventId) pending = null;
    },
    /** A tap that nobody has consumed is told at once. */
    subscribeTap(listener: (event: NotificationEvent) => void): () => void {
      const unsubscribe = taps.subscribe(listener);
      if (pending) listener(pending);
      return unsubscribe;
    },
    deliver: (input: unknown) => inTurn(() => post(input, { plugin, platform, locale })),
    clear(): Promise<void> {
      pending = null;
      return inTurn(async () => {
        await remote?.clear();
        await removeOwnNotices(plugin);
      });
    },
  };
}
