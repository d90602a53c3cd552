/*
 * Connects the page's requests to the desktop features that answer them. One call sets the
 * permission rule, builds the Google sign-in and the gateway system, and registers a handler for
 * each channel name, so later requests share these objects. Requests travel from the page through
 * the host to a handler, while idle changes go the other way, pushed through the main window.
 */
import { openExternalAddress } from './external-address';
import { createGoogleSignIn, readGoogleSignInSettings } from './google-sign-in';
import type { DesktopHost } from './hosts/host';
import { getGatewaySystem, runIBGatewayAction } from './ib-gateway';
import { createIdleController, type IdleController } from './idle-controller';
import { readDesktopTelemetryConfig, type ReportError } from './main-telemetry';
import { isPermitted, type MainWindow } from './main-window';
import { showNotification } from './notifications';
import type { OptionalUpdate } from './updates/optional-update';
import { answerUpdateQuestions } from './updates/update-questions';

export interface AnswerPageOptions {
  host: DesktopHost;
  /** The app's page. */
  origin: string;
  runsServer: () => boolean;
  mainWindow: MainWindow;
  optionalUpdate: OptionalUpdate;
  report: ReportError;
}

/**
 * Registers the handlers of every request that the page can make. Call it before the page opens.
 */
export function answerPage(options: AnswerPageOptions): IdleController {
  const { host, origin, runsServer, mainWindow, optionalUpdate, report } = options;
  host.setPermissionRule((request) => isPermitted(request, origin));

  // The settings are read once here, so a later change of the environment doesn't reach the
  // sign-in. One instance serves all requests, which lets its check for a sign-in under way work
  // across them.
  const signIn = createGoogleSignIn({
    settings: readGoogleSignInSettings(),
    openExternal: (address) => host.openExternal(address),
  });
  host.handle('auth:google-sign-in', signIn);
  host.handle('shell:open-external', (address) => openExternalAddress(host, address));
  host.handle('shell:runs-server', runsServer);
  answerUpdateQuestions(host, optionalUpdate, report);
  host.handle('telemetry:get-config', () => readDesktopTelemetryConfig(host));

  const gateway = getGatewaySystem(host);
  host.handle('ib-gateway:open', () => runIBGatewayAction('open', gateway));
  host.handle('ib-gateway:restart', () => runIBGatewayAction('restart', gateway));
  host.handle('notifications:show', (request) => showNotification(host, mainWindow, request));
  return createIdleController({
    host,
    push: (state) => mainWindow.push('idle:state-changed', state),
    // A function, so the variable is read when the controller asks for it, not at registration.
    readTimeoutMs: () => process.env['NIMBREL_IDLE_TIMEOUT_MS'],
  });
}
