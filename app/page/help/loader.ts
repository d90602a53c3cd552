/** Loads the help content, and caches it until the page closes. */
import { buildSettings } from '../foundation/build-settings';
import { readStoredText } from '../foundation/store';
import { stripArticleFrontMatter } from './article-source';
import {
  manifestSchema,
  type HelpArticleContent,
  type HelpArticleMeta,
  type HelpCenterManifest,
} from './manifest';

/** The content bundled with the page. */
const LOCAL_BASE_URL = '/help-center';
/**
 * Each attempt has its own limit, so a hosted server that hangs delays the bundled content by ten
 * seconds.
 */
const FETCH_TIMEOUT_MS = 10_000;

function resolveHelpCenterBaseUrl(): string {
  // `||` rather than `??`, so that a stored value of only spaces falls through to the build
  // setting.
  const configured =
    readStoredText('nimbrel.helpCenter.baseUrl')?.trim() || buildSettings.helpCenterBaseUrl?.trim();
  // Callers add their own slash after the base, so trailing ones are removed here.
  return configured ? configured.replace(/\/+$/, '') : LOCAL_BASE_URL;
}

async function fetchHelpText(url: string): Promise<string> {
  const response = await fetch(url, {
    credentials: 'omit',
    cache: 'no-cache',
    signal: AbortSignal.timeout(FETCH_TIMEOUT_MS),
  });
  // For a missing file the app's server returns the entry document, with status 200.
  const isPage = response.headers.get('content-type')?.toLowerCase().startsWith('text/html');
  // An HTML reply with status 200 is reported as 404 below.
  if (response.ok && !isPage) return response.text();
  throw new Error(`Request failed (${response.ok ? 404 : response.status}) for ${url}`);
}

async function fetchManifest(base: string) {
  const url = `${base}/manifest.json`;
  // JSON that doesn't fit the schema leaves `data` undefined, while text that isn't JSON throws in
  // `JSON.parse`. Both reject, so both lead to the local fallback.
  const { data: manifest } = manifestSchema.safeParse(JSON.parse(await fetchHelpText(url)));
  if (!manifest) throw new Error(`${url} is not a valid help manifest.`);
  return { base, manifest };
}

async function withLocalFallback<T>(base: string, load: (base: string) => Promise<T>): Promise<T> {
  try {
    // The `await` is needed: a promise returned without it would reject outside this `try`.
    return await load(base);
  } catch (error) {
    // The bundled content has nothing to fall back to, and would only be requested twice.
    if (base === LOCAL_BASE_URL) throw error;
    return load(LOCAL_BASE_URL);
  }
}

/** Shares pending and finished loads. A failed one isn't cached, so that a retry fetches again. */
function loadOnce<T>(loads: Map<string, Promise<T>>, key: string, load: () => Promise<T>) {
  const shared =
    loads.get(key) ??
    load().catch((error: unknown) => {
      // Runs after the `set` below even if the load fails at once, since promise callbacks are
      // never called synchronously. Rethrowing lets all who share the load see the failure.
      loads.delete(key);
      throw error;
    });
  loads.set(key, shared);
  return shared;
}

export function createHelpLoader() {
  const manifests = new Map<string, Promise<HelpCenterManifest>>();
  const articles = new Map<string, Promise<HelpArticleContent>>();
  /** The manifest's source. Articles must come from the same one. */
  let contentBase: string | null = null;

  return {
    loadHelpManifest: () =>
      loadOnce(manifests, 'manifest', async () => {
        const loaded = await withLocalFallback(resolveHelpCenterBaseUrl(), fetchManifest);
        // Holds the base that worked, which after a fallback is the local one.
        contentBase = loaded.base;
        return loaded.manifest;
      }),

    loadHelpArticle: (meta: HelpArticleMeta, languageCode: string) => {
      // The language is part of the cache key, because `file` alone doesn't tell translations
      // apart.
      const path = `${languageCode}/${meta.file}`;
      return loadOnce(articles, path, async () => {
        // If no manifest has loaded yet, the configured base is used.
        const text = await withLocalFallback(contentBase ?? resolveHelpCenterBaseUrl(), (base) =>
          fetchHelpText(`${base}/${path}`),
        );
        return { meta, body: stripArticleFrontMatter(text) };
      });
    },
  };
}

/**
 * The whole page shares this one loader and thus its cache.
 */
export const { loadHelpManifest, loadHelpArticle } = createHelpLoader();
