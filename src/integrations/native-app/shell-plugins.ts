/** Everything that the page asks of the phone shell, plugin by plugin. */
import type { Registration } from "./native-shell.ts";

/** An answer whose members are checked where they are read. */
export type Answer = Record<string, unknown>;

interface Emits<Events> {
  addListener<Name extends keyof Events & string>(
    event: Name,
    listener: (data: Events[Name]) => void,
  ): Promise<Registration>;
}

export interface NativeRuntimeInfo {
  distribution: string;
  region: "CN" | "GLOBAL";
  channel?: string;
  /** The Android store that the package came from. */
  storeChannel?: string;
  photoSave?: boolean;
  videoSave?: boolean;
  clipboardRead?: boolean;
  locationPermission?: boolean;
  entryPrivacy?: { accepted?: boolean };
  nativeEntryConfirmation?: boolean;
}

export interface MediaFile {
  fileName: string;
  dataUrl: string;
}

export interface PushPlugin extends Emits<{ pushOpen: unknown; pushTokenChanged: unknown }> {
  registerForPush(): Promise<unknown>;
  clearPushNotifications(): Promise<unknown>;
  suspendPush(): Promise<unknown>;
}

/** On iOS it carries the push operations too. */
export interface HostPlugin extends PushPlugin {
  runtime(): Promise<NativeRuntimeInfo>;
  secureGet(options: { key: string }): Promise<{ value?: string | null }>;
  secureSet(options: { key: string; value: string }): Promise<unknown>;
  secureRemove(options: { key: string }): Promise<unknown>;
  readLocationPermission(): Promise<unknown>;
  requestLocationPermission(): Promise<unknown>;
  locationCoordinates(options?: unknown): Promise<unknown>;
  openLocationSettings(): Promise<unknown>;
  takeEntryLoginMethod(): Promise<unknown>;
  discardEntryLoginMethod(): Promise<unknown>;
  showEntryPrivacy(options: { analysis: unknown; googleAvailable: boolean }): Promise<unknown>;
  openNotificationSettings(): Promise<unknown>;
  savePhoto(file: MediaFile): Promise<Answer>;
  saveVideo(file: MediaFile): Promise<Answer>;
  setAppearance(options: { theme: string; color: string }): Promise<unknown>;
  readClipboardText(): Promise<Answer>;
  packageIdentity(): Promise<unknown>;
  readPackageInstallChannel(): Promise<Answer>;
  openPackageStore(options: { url: string }): Promise<unknown>;
  openPackageDownload(options: { url: string }): Promise<unknown>;
}

interface AppEvents {
  appStateChange: { isActive: boolean };
  backButton: { canGoBack: boolean };
  appUrlOpen: { url: string };
}

interface AppPlugin extends Emits<AppEvents> {
  getInfo(): Promise<{ id: string; version: string; build: string }>;
  getLaunchUrl(): Promise<{ url?: string } | undefined>;
  getState(): Promise<{ isActive: boolean }>;
  minimizeApp(): Promise<unknown>;
}

export interface Notices {
  notifications: (Answer & { id: number; extra?: unknown })[];
}

export interface LocalNotificationsPlugin
  extends Emits<{ actionPerformed: { notification?: { extra?: unknown } } }> {
  checkPermissions(): Promise<Answer>;
  requestPermissions(): Promise<unknown>;
  createChannel(channel: Answer): Promise<unknown>;
  schedule(notices: Notices): Promise<unknown>;
  getPending(): Promise<Notices>;
  cancel(notices: Notices): Promise<unknown>;
  getDelivered(): Promise<Notices>;
  removeDelivered(notices: Notices): Promise<unknown>;
}

export interface AnalyticsSdkPlugin {
  runtime(): Promise<Answer>;
  begin(options: Answer): Promise<Answer>;
  resumeGranted?(options: Answer): Promise<Answer>;
  suspend?(): Promise<unknown>;
  invalidate(): Promise<Answer>;
  clear(): Promise<Answer>;
  business?(options: Answer): Promise<Answer>;
}

export interface NativeTransportPlugin
  extends Partial<Emits<{ nativeTransportStateChanged: Answer }>> {
  nativeTransportRuntime(): Promise<Answer>;
  nativeTransportStatus(): Promise<Answer>;
  activateNativeTransport(): Promise<Answer>;
  withdrawNativeTransport(): Promise<Answer>;
  bindNativeSession(session: Answer): Promise<Answer>;
  clearNativeSession(options: { reason: string }): Promise<Answer>;
  recordNativeBusinessEvent?(event: Answer): Promise<Answer>;
}

export type AppsFlyerPlugin = Record<"runtime" | "enable" | "withdraw", () => Promise<Answer>>;

export interface ShellPlugins {
  // The app's own.
  MarquilHost: HostPlugin;
  MarquilPush: PushPlugin;
  MarquilPhoneAuth: {
    available(): Promise<Answer>;
    authorize(options: { agreementAccepted: true }): Promise<unknown>;
    cancel(): Promise<unknown>;
  };
  TolvaneAttribution: AnalyticsSdkPlugin & NativeTransportPlugin;
  TolvaneAppsFlyer: AppsFlyerPlugin;

  // The shell's services.
  App: AppPlugin;
  Browser: Emits<{ closed: undefined }> & {
    open(options: { url: string }): Promise<unknown>;
    close(): Promise<unknown>;
  };
  Camera: {
    getPhoto(options: {
      source: "photos" | "camera";
      resultType: "uri";
      quality: number;
    }): Promise<unknown>;
  };
  CacheFiles: {
    write(file: { path: string; data: string; recursive: boolean }): Promise<{ uri: string }>;
  };
  Haptics: { impact(options: { style: "light" }): Promise<unknown> };
  LocalNotifications: LocalNotificationsPlugin;
  Network: Emits<{ statusChange: Answer }>;
  Share: {
    share(data: {
      title?: string;
      text?: string;
      url?: string;
      files?: string[];
    }): Promise<unknown>;
  };
  StatusBar: { setStyle(options: { style: "dark" | "light" }): Promise<unknown> };
}
