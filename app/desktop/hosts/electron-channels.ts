/** Names shared by Electron's main process and the preload script. */
export const ASK_CHANNEL = 'nimbrel:ask';
export const PUSH_CHANNEL = 'nimbrel:push';
/** Prefix of the renderer argument that contains the origin of the app's pages. */
export const ORIGIN_ARGUMENT = '--nimbrel-origin=';
