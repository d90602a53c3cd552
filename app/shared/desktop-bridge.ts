/** The calls and events between the page and the desktop process. */

export interface GoogleSignInOptions {
  /** The OAuth client id of the page build. */
  clientId: string;
}

export interface GoogleSignInCredential {
  idToken: string;
  accessToken: string | null;
}

export interface PendingUpdate {
  version: string | null;
  message: string | null;
}

export interface UpdateDownloadProgress {
  /** 0 to 100. */
  percent: number;
  /** Bytes. */
  transferred: number;
  total: number;
  bytesPerSecond: number;
  version: string | null;
}

export interface TelemetryRuntimeConfig {
  enabled: boolean;
  /** Empty when error reporting is off. */
  errorEndpoint: string;
  appVersion: string | null;
  platform: string;
  buildChannel: string;
  environment: string;
  isPackaged: boolean;
}

/** An error of the desktop process, which the page reports with its own. */
export interface MainErrorReport {
  kind: string;
  message: string;
  severity: string;
  fatal: boolean;
}

export interface IBGatewayActionResult {
  success: true;
  action: 'open' | 'restart';
  platform: string;
  launchedPath: string;
  message: string;
}

export interface DesktopNotificationRequest {
  title: string;
  body?: string;
  /** Plays no sound only if exactly false. */
  silent?: boolean;
  /** Identifies the event. Used by a browser, ignored by the desktop process. */
  tag?: string;
}

export type DesktopNotificationResult =
  { ok: true } | { ok: false; reason: 'unsupported' | 'missing_title' | 'app_focused' | 'failed' };

/** Whether the app is visible to the user. Times are ISO 8601 UTC. */
export interface IdleControllerState {
  status: 'active' | 'pending' | 'idle';
  /** The page should pause the live data that only serves the screen. */
  isUiDataSaverActive: boolean;
  reason: 'minimized' | 'hidden' | 'locked' | 'suspended' | null;
  idleSince: string | null;
  pendingSince: string | null;
  timeoutMs: number;
  /** Incremented each time the system wakes from sleep. */
  wakeGeneration: number;
  lastWakeAt: string | null;
}

/** Channels that the page invokes, with their arguments and results. */
export interface BridgeInvocations {
  'auth:google-sign-in': (options: GoogleSignInOptions) => GoogleSignInCredential;
  'shell:open-external': (url: string) => true;
  'shell:runs-server': () => boolean;
  'app:get-version': () => string;
  'app:restart': () => true;
  'updater:get-pending': () => PendingUpdate | null;
  'updater:get-download-progress': () => UpdateDownloadProgress | null;
  'updater:restart-and-install': () => true;
  'telemetry:get-config': () => TelemetryRuntimeConfig;
  'ib-gateway:open': () => IBGatewayActionResult;
  'ib-gateway:restart': () => IBGatewayActionResult;
  'notifications:show': (request: DesktopNotificationRequest) => DesktopNotificationResult;
  'idle:get-state': () => IdleControllerState;
}

/** Channels on which the desktop process emits events to the page. */
export interface BridgePushes {
  'updater:update-ready': PendingUpdate;
  'updater:download-progress': UpdateDownloadProgress;
  'updater:download-error': { message: string };
  'telemetry:main-error': MainErrorReport;
  'idle:state-changed': IdleControllerState;
}

type Invoke<Channel extends keyof BridgeInvocations> = (
  ...args: Parameters<BridgeInvocations[Channel]>
) => Promise<ReturnType<BridgeInvocations[Channel]>>;

/** Returns the unsubscribe function. */
type Subscribe<Channel extends keyof BridgePushes> = (
  callback: (payload: BridgePushes[Channel]) => void,
) => () => void;

/**
 * The objects on the window of a page inside the desktop app. A page in a browser has none of
 * them, so its code sees them as `Partial<DesktopBridge>`.
 */
export interface DesktopBridge {
  nimbrelAuth: {
    startGoogleSignIn: Invoke<'auth:google-sign-in'>;
  };
  nimbrelShell: {
    /** `darwin`, `win32`, … */
    platform: string;
    /** The page draws the title bar. */
    customTitleBar: boolean;
    openExternal: Invoke<'shell:open-external'>;
    /** False in a second copy of the app, which shows the server of the first. */
    runsServer: Invoke<'shell:runs-server'>;
  };
  nimbrelUpdater: {
    getAppVersion: Invoke<'app:get-version'>;
    restartApp: Invoke<'app:restart'>;
    getPendingUpdate: Invoke<'updater:get-pending'>;
    restartAndInstall: Invoke<'updater:restart-and-install'>;
    getDownloadProgress: Invoke<'updater:get-download-progress'>;
    onUpdateReady: Subscribe<'updater:update-ready'>;
    onDownloadProgress: Subscribe<'updater:download-progress'>;
    onDownloadError: Subscribe<'updater:download-error'>;
  };
  nimbrelTelemetry: {
    getConfig: Invoke<'telemetry:get-config'>;
    onMainError: Subscribe<'telemetry:main-error'>;
  };
  nimbrelIBGateway: {
    open: Invoke<'ib-gateway:open'>;
    restart: Invoke<'ib-gateway:restart'>;
  };
  nimbrelNotifications: {
    show: Invoke<'notifications:show'>;
  };
  nimbrelIdle: {
    getState: Invoke<'idle:get-state'>;
    onStateChange: Subscribe<'idle:state-changed'>;
  };
}
