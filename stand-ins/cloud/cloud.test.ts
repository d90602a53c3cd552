/*
 * Tests the local cloud from outside, mostly through the real Firebase and Google client
 * libraries, so that its answers must be ones those libraries accept. Each test starts its own
 * cloud on demand and opens one or more pages on it, and the helpers register what has to be shut
 * down afterwards. Where a library would hide the detail under test, such as a status code or a
 * redirect, the test calls the HTTP address directly.
 */
import { createHash, randomBytes } from 'node:crypto';
import { deleteApp, initializeApp } from 'firebase/app';
import {
  connectAuthEmulator,
  getAuth,
  GoogleAuthProvider,
  signInWithCredential,
  signOut,
} from 'firebase/auth';
import {
  addDoc,
  collection,
  connectFirestoreEmulator,
  deleteField,
  doc,
  getDoc,
  getDocs,
  getFirestore,
  limit,
  orderBy,
  query,
  serverTimestamp,
  setDoc,
  setLogLevel,
  Timestamp,
  updateDoc,
  where,
} from 'firebase/firestore/lite';
import { JWT } from 'google-auth-library';
import { decodeJwt } from 'jose';
import { afterEach, expect, test } from 'vitest';
import { demoAccount, startCloudStandIn, type CloudOptions, type CloudStandIn } from './index';

// The library logs each rejection that a test provokes.
setLogLevel('silent');

const cleanups: (() => unknown)[] = [];
afterEach(async () => {
  // Emptying the list with splice keeps a cleanup from running again after the next test. In
  // reverse order, the Firebase apps are deleted before the cloud that they talk to stops.
  for (const cleanup of cleanups.splice(0).reverse()) await cleanup();
});

async function startCloud(options?: CloudOptions): Promise<CloudStandIn> {
  const cloud = await startCloudStandIn(options);
  cleanups.push(cloud.stop);
  return cloud;
}

/** The Firebase libraries, configured like in the page. */
function openPage(cloud: CloudStandIn) {
  // Firebase keeps its apps in a registry by name. A random name gives each page an app and a
  // sign-in state of its own, even with several pages in one test.
  const app = initializeApp(cloud.firebaseOptions, randomBytes(4).toString('hex'));
  const auth = getAuth(app);
  connectAuthEmulator(auth, cloud.url, { disableWarnings: true });
  const database = getFirestore(app);
  connectFirestoreEmulator(database, '127.0.0.1', Number(new URL(cloud.url).port));
  cleanups.push(() => deleteApp(app));
  return { auth, database };
}

/**
 * Without an address, JSON.stringify drops the undefined email and the body is just {}. The cloud
 * then picks the account itself, which the first test expects to be the demo account.
 */
async function requestCredential(cloud: CloudStandIn, email?: string) {
  const response = await fetch(cloud.googleCredentialUrl, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ email }),
  });
  const { idToken, accessToken } = (await response.json()) as Record<string, string>;
  return GoogleAuthProvider.credential(idToken, accessToken);
}

async function signIn(cloud: CloudStandIn, email?: string) {
  const page = openPage(cloud);
  const { user } = await signInWithCredential(page.auth, await requestCredential(cloud, email));
  return { ...page, user };
}

/**
 * Its address is unverified, unlike that of the demo account, so the test can tell whether the
 * flag is passed on from the account.
 */
const guest = {
  email: 'guest@nimbrel.example',
  emailVerified: false,
  name: 'Guest',
  picture: null,
};

test('signs in with a Google credential, and renews the session', async () => {
  // The cloud reads this variable through its clock, so the test moves time forward by assigning
  // to it.
  let time = Date.now();
  const cloud = await startCloud({ accounts: [demoAccount, guest], now: () => time });
  const { auth, user } = await signIn(cloud);
  expect(user).toMatchObject({ email: demoAccount.email, emailVerified: true });
  expect(user.providerData).toMatchObject([{ providerId: 'google.com' }]);
  // The creation time comes back as text in whole seconds, so the expected value is rounded down:
  // 1,700 ms becomes 1,000 ms.
  expect(Date.parse(user.metadata.creationTime ?? '')).toBe(Math.floor(time / 1000) * 1000);

  const first = decodeJwt(await user.getIdToken());
  expect(first).toMatchObject({
    iss: `https://securetoken.google.com/${cloud.projectId}`,
    aud: cloud.projectId,
    sub: user.uid,
    email_verified: true,
    firebase: { sign_in_provider: 'google.com' },
  });
  // Passing true forces a renewal although the first token is still valid. The renewed token
  // expires 5 seconds later, since exp counts seconds, but keeps the time of the original sign-in.
  time += 5000;
  const renewed = decodeJwt(await user.getIdToken(true));
  expect(renewed).toMatchObject({ sub: user.uid, auth_time: first['auth_time'] });
  expect(renewed.exp).toBe((first.exp ?? 0) + 5);

  await signOut(auth);
  const second = await signIn(cloud, guest.email);
  expect(second.user).toMatchObject({ emailVerified: false, displayName: 'Guest' });
  expect(second.user.uid).not.toBe(user.uid);
});

test('rejects a foreign credential or session', async () => {
  const cloud = await startCloud();
  // This cloud signs with a different key, so its credential is well formed and fails only at the
  // signature.
  const other = await startCloud();
  const { auth } = openPage(cloud);
  await expect(signInWithCredential(auth, await requestCredential(other))).rejects.toThrow(
    /signature verification failed/,
  );

  // Nobody has signed in on this page, so the read goes out without a user's token.
  const { database } = openPage(cloud);
  await expect(getDoc(doc(database, 'users/u1'))).rejects.toMatchObject({
    code: 'permission-denied',
  });
  // The Origin header alone makes this request foreign, and it is refused before it reaches the
  // sign-in route.
  const foreignPage = await fetch(cloud.googleCredentialUrl, {
    method: 'POST',
    headers: { Origin: 'https://somewhere.example' },
  });
  expect(foreignPage.status).toBe(403);
});

test('merges, updates, adds and reads documents as the page expects', async () => {
  // The clock stands still, so server timestamps can be compared exactly. The 250 ms show that
  // fractions of a second survive.
  const time = Date.parse('2026-03-02T14:30:00.250Z');
  const cloud = await startCloud({ now: () => time });
  const { database, user } = await signIn(cloud);
  const profile = doc(database, 'users', user.uid);

  await setDoc(profile, { old: 1, nested: { kept: true, 'odd.name': 1 }, name: 'Dana' });
  // A merge changes only the fields it names, down into nested maps: "odd.name" goes from 1 to 2.5
  // while "kept" and "name" stay, and the deleted field disappears. The dot in "odd.name" belongs
  // to the name and must not be read as a path.
  await setDoc(
    profile,
    {
      old: deleteField(),
      nested: { 'odd.name': 2.5 },
      createdAt: Timestamp.fromMillis(1000),
      updatedAt: serverTimestamp(),
      providers: ['google.com', null],
    },
    { merge: true },
  );
  expect((await getDoc(profile)).data()).toEqual({
    name: 'Dana',
    nested: { kept: true, 'odd.name': 2.5 },
    createdAt: Timestamp.fromMillis(1000),
    updatedAt: Timestamp.fromMillis(time),
    providers: ['google.com', null],
  });

  // Reading a missing document is no error and gives an empty snapshot, but updating one must fail
  // instead of creating it.
  const missing = doc(database, 'users', user.uid, 'inAppMessages', 'none');
  expect((await getDoc(missing)).exists()).toBe(false);
  await expect(updateDoc(missing, { readAt: serverTimestamp() })).rejects.toMatchObject({
    code: 'not-found',
  });
  // In updateDoc a dotted key is a path, unlike in setDoc. Only "kept" inside "nested" changes,
  // and its neighbor keeps 2.5.
  await updateDoc(profile, { 'nested.kept': false });
  expect(cloud.readDocument(`users/${user.uid}`)).toMatchObject({
    nested: { kept: false, 'odd.name': 2.5 },
    updatedAt: new Date(time),
  });

  const tickets = collection(database, 'supportTickets');
  const ticket = await addDoc(tickets, { userId: user.uid, createdAt: serverTimestamp() });
  expect(cloud.readDocument(`supportTickets/${ticket.id}`)).toEqual({
    userId: user.uid,
    createdAt: new Date(time),
  });

  // A user can't file a ticket for someone else, read back even their own ticket, write another
  // user's profile or list all users. The other profile's id is the user's own plus one letter, so
  // comparing only the beginning of the id would wrongly let it through.
  for (const refused of [
    () => addDoc(tickets, { userId: 'someone-else' }),
    () => getDoc(ticket),
    () => setDoc(doc(database, 'users', `${user.uid}x`), { name: 'Mallory' }),
    () => getDocs(collection(database, 'users')),
  ]) {
    await expect(refused()).rejects.toMatchObject({ code: 'permission-denied' });
  }
});

test('a query sorts, limits and omits documents without the field', async () => {
  const cloud = await startCloud();
  const { database, user } = await signIn(cloud);
  const messages = `users/${user.uid}/inAppMessages`;
  const sentAt = (day: number) => new Date(Date.UTC(2026, 0, day));
  // Written out of order, so that returning documents in the order of writing would fail the test.
  cloud.writeDocument(`${messages}/second`, { sentAt: sentAt(2) });
  cloud.writeDocument(`${messages}/third`, { sentAt: sentAt(3) });
  cloud.writeDocument(`${messages}/first`, { sentAt: sentAt(1) });
  cloud.writeDocument(`${messages}/as-text`, { sentAt: '2026-01-01' });
  cloud.writeDocument(`${messages}/unsent`, { title: 'Draft' });
  // Has the latest date of all but lies in a collection below "third", so the query must leave it
  // out.
  cloud.writeDocument(`${messages}/third/replies/one`, { sentAt: sentAt(9) });

  const found = async (count: number) => {
    const newest = query(collection(database, messages), orderBy('sentAt', 'desc'), limit(count));
    return (await getDocs(newest)).docs.map(({ id }) => id);
  };
  // Firestore orders values by type before it compares them, and text ranks above timestamps. In
  // descending order the text therefore comes first, although its date is the earliest. The draft
  // has no such field and is left out.
  expect(await found(50)).toEqual(['as-text', 'third', 'second', 'first']);
  // The limit must apply after sorting; otherwise the two results could be any two documents.
  expect(await found(2)).toEqual(['as-text', 'third']);
  const none = query(collection(database, `users/${user.uid}/none`), orderBy('sentAt'));
  expect((await getDocs(none)).empty).toBe(true);
  // An unsupported query must not return everything.
  const filtered = query(collection(database, messages), where('title', '==', 'Draft'));
  await expect(getDocs(filtered)).rejects.toThrow(/where/);
});

test('the server reads its document with the service account only', async () => {
  const cloud = await startCloud();
  cloud.writeDocument('serverConfig/alpacaMarketData', { feed: 'iex' });
  const address = `${cloud.url}/v1/projects/${cloud.projectId}/databases/(default)/documents/serverConfig`;
  const { client_email: email, private_key: key } = cloud.serviceAccount;
  // Without scopes, the library signs a token for this address with the private key itself and
  // doesn't ask Google for one. The cloud thus has to accept such a self-signed token.
  const headers = await new JWT({ email, key }).getRequestHeaders(
    'https://firestore.googleapis.com/',
  );

  const response = await fetch(`${address}/alpacaMarketData`, { headers });
  expect(await response.json()).toMatchObject({ fields: { feed: { stringValue: 'iex' } } });
  // A 404 instead of a 403 shows that the service account was admitted and only the document is
  // missing.
  expect((await fetch(`${address}/other`, { headers })).status).toBe(404);

  // The same document exists and was just read, so this 403 is about who asks: a signed-in user
  // has no access to the server's settings.
  const user = { Authorization: `Bearer ${await cloud.issueIdToken()}` };
  expect((await fetch(`${address}/alpacaMarketData`, { headers: user })).status).toBe(403);
});

test('the sign-in page redirects with a code that can be exchanged for tokens once', async () => {
  const cloud = await startCloud();
  // The verifier stays with the client, and the sign-in page gets only its SHA-256 digest. The
  // later exchange must present the verifier, which proves that the same client started the
  // sign-in.
  const verifier = randomBytes(32).toString('base64url');
  const redirectUri = 'http://127.0.0.1:53682/auth/google/callback';
  const authorization = new URL(cloud.googleAuthorizationUrl);
  authorization.search = new URLSearchParams({
    client_id: cloud.googleClientId,
    redirect_uri: redirectUri,
    response_type: 'code',
    scope: 'openid email profile',
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
    state: 'the-state',
    prompt: 'select_account',
  }).toString();
  const choose = async (choice: string) => {
    // The redirect isn't followed, because the result is in the query of its Location header and
    // nothing needs to listen at the callback address.
    const response = await fetch(`${authorization.href}&choice=${choice}`, { redirect: 'manual' });
    return new URL(response.headers.get('location') ?? '').searchParams;
  };
  // The changes are spread last, so each one replaces a valid field and the rest of the request
  // stays correct.
  const exchange = async (code: string | null, changes: Record<string, string> = {}) => {
    const form = {
      client_id: cloud.googleClientId,
      code: code ?? '',
      code_verifier: verifier,
      grant_type: 'authorization_code',
      redirect_uri: redirectUri,
      client_secret: cloud.googleClientSecret,
      ...changes,
    };
    const body = new URLSearchParams(form);
    const response = await fetch(cloud.googleTokenUrl, { method: 'POST', body });
    return (await response.json()) as Record<string, string>;
  };

  const page = await (await fetch(authorization)).text();
  expect(page).toContain('Continue as Dana Demo');
  const refused = await choose('refuse');
  // A refusal goes back to the client as well, with the state, so that it can match the answer to
  // its request.
  expect(Object.fromEntries(refused)).toEqual({ state: 'the-state', error: 'access_denied' });

  const accepted = await choose(demoAccount.email);
  expect(accepted.get('state')).toBe('the-state');
  const tokens = await exchange(accepted.get('code'));
  const { auth } = openPage(cloud);
  const credential = GoogleAuthProvider.credential(tokens['id_token'], tokens['access_token']);
  expect((await signInWithCredential(auth, credential)).user.email).toBe(demoAccount.email);

  // The same code with the same valid form fails the second time, because the first exchange has
  // used it up.
  expect(await exchange(accepted.get('code'))).toMatchObject({ error: 'invalid_grant' });
  for (const [changes, error] of [
    [{ code_verifier: 'another' }, 'invalid_grant'],
    [{ client_secret: 'wrong' }, 'invalid_client'],
    [{ redirect_uri: 'http://127.0.0.1:1/' }, 'redirect_uri_mismatch'],
  ] as const) {
    // Each case gets a fresh code. With a spent one, the answer could be invalid_grant whatever
    // the changed field.
    const { code } = Object.fromEntries(await choose(demoAccount.email));
    expect(await exchange(code ?? '', changes)).toMatchObject({ error });
  }

  // The page must answer with an error itself and not redirect to an address elsewhere. This comes
  // last because it changes the URL that the helper above uses too.
  authorization.searchParams.set('redirect_uri', 'https://somewhere.example/');
  expect((await fetch(authorization)).status).toBe(400);
});
