/**
 * The local stand-in for sign-in and document storage, used when the app has no Firebase project.
 * The server embeds it in the entry document as JSON, in a script element.
 */
export interface LocalCloud {
  /** The URL that the page's Firebase library uses, as with an emulator. */
  url: string;
  firebaseOptions: { apiKey: string; authDomain: string; projectId: string; appId: string };
  /** The OAuth client id for the desktop sign-in. */
  googleClientId: string;
  /** A POST returns a Google credential, `{ idToken, accessToken }`, for a page in a browser. */
  googleCredentialUrl: string;
  /**
   * Where documents are stored, such as support tickets. Undefined if they are lost when the
   * process ends.
   */
  file?: string | undefined;
  /** The local user of this computer. Without it, the demo sign-in is used. */
  userName?: string | undefined;
  /** The watchlist of a new user, instead of the default three symbols. */
  firstWatchlist?: string[] | undefined;
  /** The page starts at the sign-in, unless its URL asks for the first-run wizard. */
  skipsOnboarding?: boolean | undefined;
}

/** The id of the script element, which is missing when a Firebase project is configured. */
export const LOCAL_CLOUD_ELEMENT_ID = 'nimbrel-local-cloud';
