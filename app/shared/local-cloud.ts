/**
 * The local stand-in for sign-in and document storage, used when the app has no Firebase project.
 * The server embeds it in the entry document as JSON, in a script element.
 */
export interface LocalCloud {
  /** The page's Firebase library is pointed here, as at an emulator. */
  url: string;
  firebaseOptions: { apiKey: string; authDomain: string; projectId: string; appId: string };
  /** The OAuth client id for the desktop sign-in. */
  googleClientId: string;
  /** A POST returns a Google credential, `{ idToken, accessToken }`, for a page in a browser. */
  googleCredentialUrl: string;
  /** Where its documents are kept, such as support tickets; none when they end with the process. */
  file?: string | undefined;
  /** The user that this computer signs in. Without it, the sign-in is that of the demo. */
  userName?: string | undefined;
  /** A new user's watchlist, in place of the default three symbols. */
  firstWatchlist?: string[] | undefined;
  /** The page begins at the sign-in, unless its address asks for the first-run wizard. */
  skipsOnboarding?: boolean | undefined;
}

/** The id of the script element. It is missing wherever a Firebase project serves the page. */
export const LOCAL_CLOUD_ELEMENT_ID = 'nimbrel-local-cloud';
