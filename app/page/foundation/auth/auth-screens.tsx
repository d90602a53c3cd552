/** The screens shown before sign-in. English only, since the language is chosen afterwards. */
import { FirebaseError } from 'firebase/app';
import type { User } from 'firebase/auth';
import { ShieldCheck } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { errorMessage } from '../../../shared/errors';
import { buildSettings } from '../build-settings';
import { localCloud } from '../firebase';
import { createLogger } from '../logger';
import { Button, Notice, Spinner } from '../ui';
import { useAuth } from './auth-context';

interface ScreenProps {
  title: string;
  /**
   * Rendered in a div, because BlockedScreen passes whole paragraphs, which a p element can't
   * contain.
   */
  text: ReactNode;
  children: ReactNode;
}

function Screen({ title, text, children }: ScreenProps) {
  return (
    <div className="rise-in">
      <h1 className="text-2xl font-semibold tracking-tight">{title}</h1>
      <div className="mt-2 space-y-2 text-lg text-pretty text-soft">{text}</div>
      <div className="mt-8">{children}</div>
    </div>
  );
}

/**
 * Has no button: AuthGate replaces it when the state it waits for changes.
 */
function Wait({ title, text }: { title: string; text: string }) {
  return (
    <Screen title={title} text={text}>
      <Spinner label="One moment…" />
    </Screen>
  );
}

export function RestoringScreen() {
  // Uses the same test as WelcomeScreen, so that Google isn't mentioned where the local cloud
  // names a user and no Google account is needed.
  const signIn = localCloud?.userName ? 'sign-in' : 'Google sign-in';
  return (
    <Wait
      title="Restoring your session"
      text={`Nimbrel is checking your ${signIn} before opening the trading workspace.`}
    />
  );
}

export function CheckingAccessScreen() {
  return (
    <Wait
      title="Checking beta access"
      text="Nimbrel is confirming your account is approved for the external beta."
    />
  );
}

/**
 * Offers no action, since nothing on this screen can supply the keys. AuthGate shows it before any
 * other screen, because sign-in can't work without them.
 */
export function ConfigurationScreen({ missingKeys }: { missingKeys: string[] }) {
  return (
    <Screen
      title="Configuration needed"
      text="This beta build needs Firebase Google Sign-In configuration before Nimbrel can start."
    >
      <p className="rounded-sm border border-warn/30 bg-warn/10 p-3 text-warn">
        Missing: <span className="font-mono text-sm break-words">{missingKeys.join(', ')}</span>
      </p>
    </Screen>
  );
}

/**
 * `page` is the file name without its extension: `terms` leads to `/legal/terms.html` on the legal
 * site. Render it only when `legalSite` is set, as WelcomeScreen does, or the address has no valid
 * host. It opens in a new tab, so the sign-in screen stays as it is.
 */
function LegalLink({ page, children }: { page: string; children: ReactNode }) {
  return (
    <a
      href={`${buildSettings.legalSite}/legal/${page}.html`}
      target="_blank"
      rel="noreferrer"
      className="text-soft underline decoration-line-strong underline-offset-2 hover:text-ink"
    >
      {children}
    </a>
  );
}

/** The privacy note on the sign-in screen. */
function Assurance() {
  // WelcomeScreen shows this only in its Google variant, so the first pair of sentences appears
  // for a local cloud without a `userName`.
  const [first, second] = localCloud
    ? ['This copy signs in on this computer.', 'You enter as its demo user, without an account.']
    : ['Your Google identity stays with Google.', 'Nimbrel only verifies that you have access.'];
  return (
    <div className="mt-8 flex items-center gap-3 border-t border-line pt-6 text-sm text-muted">
      <ShieldCheck size={20} aria-hidden className="shrink-0 text-accent" />
      <p>
        {first}
        <br />
        {second}
      </p>
    </div>
  );
}

/** Firebase's own message would be "Firebase: Error (auth/network-request-failed)." */
function describeFailure(failure: unknown): string {
  // The code is compared only on a FirebaseError, since `failure` may be anything thrown. Other
  // failures go through `errorMessage`, with the Google text as the fallback.
  return failure instanceof FirebaseError && failure.code === 'auth/network-request-failed'
    ? 'The sign-in service could not be reached. Check your internet connection, then try again.'
    : errorMessage(failure, 'Google sign-in failed.');
}

/**
 * Doesn't navigate after a successful sign-in. Firebase reports the new user to
 * FirebaseAuthProvider, whose context change makes AuthGate replace this screen.
 */
export function WelcomeScreen() {
  const { signInWithGoogle } = useAuth();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');

  async function signIn() {
    // Clears the message of the previous attempt, so that it doesn't stand beside a new one that
    // is still running.
    setError('');
    setBusy(true);
    try {
      await signInWithGoogle();
    } catch (failure) {
      setError(describeFailure(failure));
    }
    // Runs after success and failure alike, because the catch block doesn't rethrow. Without it a
    // failed attempt would leave the button busy and rule out another try.
    setBusy(false);
  }

  // Both variants run the same `signIn`; `signInWithGoogle` picks the actual route. This one
  // leaves out the privacy note and the legal links.
  if (localCloud?.userName) {
    return (
      <Screen
        title="Welcome to Nimbrel"
        text="This computer signs you in. You need no Google account."
      >
        <Notice className="mb-4">{error}</Notice>
        <Button
          size="large"
          tone="primary"
          busy={busy}
          onClick={() => void signIn()}
          className="h-12 w-full"
        >
          {`Continue as ${localCloud.userName}`}
        </Button>
      </Screen>
    );
  }
  return (
    <Screen
      title="Welcome to Nimbrel"
      text="Sign in with your Google account to enter your trading workspace."
    >
      <Notice className="mb-4">{error}</Notice>
      <Button
        size="large"
        busy={busy}
        icon={<img src="/google-mark.svg" alt="" width={18} height={18} />}
        onClick={() => void signIn()}
        className="h-12 w-full border-transparent! bg-ink! text-page! hover:bg-white!"
      >
        {busy ? 'Opening browser…' : 'Continue with Google'}
      </Button>
      <Assurance />
      {buildSettings.legalSite && (
        <p className="mt-5 text-xs text-muted">
          By continuing you agree to our <LegalLink page="terms">Terms of Service</LegalLink> and{' '}
          <LegalLink page="privacy">Privacy Policy</LegalLink>.
        </p>
      )}
    </Screen>
  );
}

/**
 * Signing out is the way off this screen: the user becomes null, and AuthGate then shows
 * WelcomeScreen, where another account can be chosen.
 */
export function BlockedScreen({ user }: { user: User }) {
  const { signOut } = useAuth();
  // `signOut` reports a failure and throws it again, so it must be caught here to avoid an
  // unhandled rejection. The user then stays signed in and this screen remains, so the button can
  // be pressed again.
  const changeAccount = () =>
    signOut().catch((error: unknown) =>
      createLogger('Auth').warn('Sign-out from blocked state failed:', error),
    );

  // Firebase allows a user without an email, hence the general wording as the alternative.
  return (
    <Screen
      title="Beta access unavailable"
      text={
        <>
          <p>
            {user.email ? <b className="text-ink">{user.email}</b> : 'This Google account'} does not
            currently have access to the Nimbrel beta.
          </p>
          <p>
            If you believe this is a mistake, contact Nimbrel support with this email and we will
            sort it out.
          </p>
        </>
      }
    >
      <Button size="large" className="h-12 w-full" onClick={() => void changeAccount()}>
        Try a different Google account
      </Button>
    </Screen>
  );
}
