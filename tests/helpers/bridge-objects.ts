/** The bridge objects on the page's window, the same in every host. */
export const bridgeObjects = {
  nimbrelAuth: ['startGoogleSignIn'],
  nimbrelShell: ['platform', 'customTitleBar', 'openExternal', 'runsServer'],
  nimbrelUpdater: [
    'getAppVersion',
    'restartApp',
    'getPendingUpdate',
    'restartAndInstall',
    'getDownloadProgress',
    'onUpdateReady',
    'onDownloadProgress',
    'onDownloadError',
  ],
  nimbrelTelemetry: ['getConfig', 'onMainError'],
  nimbrelIBGateway: ['open', 'restart'],
  nimbrelNotifications: ['show'],
  nimbrelIdle: ['getState', 'onStateChange'],
};
