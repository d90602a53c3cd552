/*
 * Checks in a real browser that a sign-in and its data outlive both a page reload and a restart of
 * the cloud. The page script is bundled in memory and served from its own port, and the test
 * drives it through the function that the script puts on the window. The cloud is stopped and
 * started again with the same folder and port, so what the page has stored still fits.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import os from 'node:os';
import path from 'node:path';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { openBrowser } from '../../tests/helpers/browser';
import { startCloudStandIn, type CloudAddresses } from './index';

/** A page on another port, like the app's: its requests are cross-origin. */
const pageScript = `
  import { initializeApp } from 'firebase/app';
  import * as identity from 'firebase/auth';
  import * as documents from 'firebase/firestore/lite';

  window.openPage = async (cloud) => {
    const app = initializeApp(cloud.firebaseOptions);
    const auth = identity.getAuth(app);
    identity.connectAuthEmulator(auth, cloud.url, { disableWarnings: true });
    const database = documents.getFirestore(app);
    documents.connectFirestoreEmulator(database, '127.0.0.1', Number(new URL(cloud.url).port));
    await auth.authStateReady();
    const profile = () => documents.doc(database, 'users', auth.currentUser.uid);
    return {
      email: () => auth.currentUser?.email ?? null,
      async signIn() {
        const response = await fetch(cloud.googleCredentialUrl, { method: 'POST' });
        const { idToken, accessToken } = await response.json();
        const credential = identity.GoogleAuthProvider.credential(idToken, accessToken);
        await identity.signInWithCredential(auth, credential);
        await documents.setDoc(profile(), { seen: documents.serverTimestamp() }, { merge: true });
      },
      async readProfile() {
        await auth.currentUser.getIdToken(true);
        return Object.keys((await documents.getDoc(profile())).data());
      },
    };
  };
`;

interface Page {
  email: () => string | null;
  signIn: () => Promise<void>;
  readProfile: () => Promise<string[]>;
}
/**
 * Exists only in the browser, where the bundled script defines it. The callbacks given to evaluate
 * run there too and can't use variables of this test, hence their argument.
 */
declare const openPage: (cloud: CloudAddresses) => Promise<Page>;

test('a browser signs in, and stays signed in after the page and the cloud restart', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'nimbrel-cloud-'));
  // The script has no file of its own, so resolveDir tells esbuild where to start looking for the
  // Firebase packages.
  const { outputFiles } = await build({
    stdin: { contents: pageScript, resolveDir: import.meta.dirname },
    bundle: true,
    write: false,
    logLevel: 'silent',
  });
  const pageServer = createServer((request, response) => {
    const isScript = request.url === '/page.js';
    response.setHeader('Content-Type', isScript ? 'text/javascript' : 'text/html');
    response.end(isScript ? outputFiles[0]?.text : '<script src="/page.js"></script>');
  });
  // Port 0 lets the system pick a free port, which is read back from the server's address below.
  await new Promise<void>((resolve) => pageServer.listen(0, '127.0.0.1', resolve));
  const browser = await openBrowser();
  let cloud = await startCloudStandIn({ folder });
  try {
    const { url, firebaseOptions, googleCredentialUrl } = cloud;
    // The argument of evaluate is serialized on its way to the browser, so it gets these plain
    // fields and not the stop function.
    const addresses = { url, firebaseOptions, googleCredentialUrl } as CloudAddresses;
    const page = await browser.newPage();
    await page.goto(`http://127.0.0.1:${(pageServer.address() as AddressInfo).port}/`);
    const signedIn = await page.evaluate(async (given) => {
      const opened = await openPage(given);
      const before = opened.email();
      await opened.signIn();
      return [before, opened.email()];
    }, addresses);
    expect(signedIn).toEqual([null, 'dana@nimbrel.example']);

    await cloud.stop();
    cloud = await startCloudStandIn({ folder, port: Number(new URL(url).port) });
    await page.reload();
    const reopened = await page.evaluate(async (given) => {
      const opened = await openPage(given);
      // Reading the profile first forces a new ID token, so the restarted cloud must still accept
      // the session that the earlier one began.
      return [opened.email(), await opened.readProfile()];
    }, addresses);
    expect(reopened).toEqual(['dana@nimbrel.example', ['seen']]);
  } finally {
    await browser.close();
    pageServer.close();
    // By now the variable holds the restarted cloud. Its folder is deleted only after it has
    // stopped.
    await cloud.stop();
    rmSync(folder, { recursive: true });
  }
});
