import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { installAgentToolStandIns, type AgentToolStandIns } from '../../stand-ins/agent-tools';
import { createAiProviderCatalog, type AiProviderCatalog } from './catalog';

const DAY_MS = 24 * 60 * 60_000;

let agents: AgentToolStandIns;
let folder: string;
let file: string;
let now: number;
let catalog: AiProviderCatalog;

/**
 * Taken before the spy is installed, so that `startSlowly` reaches the real timer instead of
 * calling itself.
 */
const { setTimeout: startTimer } = globalThis;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  // On a busy machine, a tool takes longer to start than the catalog waits for it.
  const startSlowly = (end: () => void, delayMs = 0) => startTimer(end, 10 * delayMs);
  // A limit of 7,000 ms becomes 70,000 ms, while a timer without a delay still gets 0.
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(startSlowly);
  agents = installAgentToolStandIns();
  folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-catalog-'));
  // `data` isn't created here, which lets a test put a plain file in its place.
  file = path.join(folder, 'data', 'ai_provider_config.json');
  now = Date.UTC(2026, 0, 5);
  // The closure reads the variable at each call, so a later assignment to `now` moves the
  // catalog's time.
  catalog = createAiProviderCatalog({ folder: path.dirname(file), now: () => now });
  // Knows a latest version for Codex only. For another package it fails, which leaves Claude's
  // `latestVersion` empty.
  writeProgram('npm', 'case "$2" in @openai/codex) echo 99.1.0;; *) exit 1;; esac');
  // The folder comes first, so that this `npm` is found before an installed one.
  const PATH = `${folder}:${process.env['PATH']}`;
  for (const [name, value] of Object.entries({ ...agents.env, HOME: folder, PATH })) {
    vi.stubEnv(name, value);
  }
});
afterEach(() => {
  agents.stop();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

/**
 * Mode 0o700 makes the script executable. The returned path can be put in a variable that selects
 * a tool's program.
 */
function writeProgram(name: string, script: string): string {
  const program = path.join(folder, name);
  writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: 0o700 });
  return program;
}

function writeText(name: string, text: string): void {
  const target = path.join(folder, name);
  mkdirSync(path.dirname(target), { recursive: true });
  writeFileSync(target, text);
}

/**
 * Throws `ENOENT` as long as nothing has been saved.
 */
const readStored = () => JSON.parse(readFileSync(file, 'utf8')) as Record<string, unknown>;
const listModels = (payload: ReturnType<AiProviderCatalog['buildAiProviderConfigPayload']>) => ({
  codex: payload.providers.codex.models.map(({ id }) => id),
  claude: payload.providers.claude.models.map(({ id }) => id),
});

test('without a refresh, lists no Codex models and writes no file', () => {
  const payload = catalog.buildAiProviderConfigPayload();
  // `toMatchObject` ignores what isn't listed here, such as Gemini's `refreshedAt`, which is the
  // current time.
  expect(payload).toMatchObject({
    configFile: file,
    catalogUpdatedAt: null,
    providers: {
      codex: { available: false, source: 'fallback', defaultModel: '' },
      claude: { available: false, source: 'fallback', refreshedAt: null },
      gemini: { available: true, source: 'not-discovered', models: [] },
    },
    selections: {
      codex: { model: '', reasoningEffort: 'medium' },
      claude: { model: 'sonnet', reasoningEffort: 'medium' },
      gemini: { model: '', reasoningEffort: '' },
    },
  });
  expect(listModels(payload).codex).toEqual([]);
  expect(() => readStored()).toThrow('ENOENT');
});

describe('refreshAiProviderCatalogCache', () => {
  it('reads models and versions from the tools, and used models from session files', async () => {
    // The opening quote is at offset 65,530, so the first 65,536-byte chunk ends after `claud`.
    // The name is found only because the end of each chunk is put before the next one.
    writeText('.claude/projects/a/b/c/session.jsonl', `${' '.repeat(65_530)}"claude-opus-9-1"`);
    // One folder too deep: `projects` is read with depth 3, `a` with 2, `b` with 1 and `c` with 0,
    // so `d` gets -1 and isn't listed.
    writeText('.claude/projects/a/b/c/d/session.jsonl', '"claude-opus-9-2"');
    // Skipped because of its extension.
    writeText('.claude/projects/a/picture.png', '"claude-opus-9-3"');
    const payload = await catalog.refreshAiProviderCatalogCache();
    expect(payload.providers).toMatchObject({
      codex: {
        available: true,
        source: 'codex debug models',
        cli: { version: '99.0.0', latestVersion: '99.1.0', updateAvailable: true },
      },
      claude: {
        available: true,
        source: 'claude --help',
        cli: { version: '99.0.0', latestVersion: '', updateAvailable: false },
      },
    });
    const { codex, claude } = listModels(payload);
    // The tool lists the retired model first.
    expect(codex).toEqual(['gpt-6-sol', 'gpt-6-mini', 'gpt-5.5']);
    // Versions 9-2 and 9-3 would come before 9-1, so this order also proves that their files
    // weren't used.
    expect(claude.slice(0, 7)).toEqual([
      'fable',
      'opus',
      'sonnet',
      'haiku',
      'claude-fable-5',
      'claude-opus-9-1',
      'claude-opus-4-7',
    ]);
    // Gemini's entry gets a new `refreshedAt` for each payload, so `providers` is taken out and
    // only the Codex entry is compared.
    const { providers, ...known } = catalog.buildAiProviderConfigPayload();
    expect(providers).toMatchObject({ codex: payload.providers.codex });
    expect(payload).toMatchObject(known);
  });

  it('runs the tools only when forced, after 12 hours, or for an older file version', async () => {
    const countCalls = async (options?: { force: boolean }) => {
      const before = agents.readCalls().length;
      await catalog.refreshAiProviderCatalogCache(options);
      return agents.readCalls().length - before;
    };
    // A full refresh makes four calls: a discovery and a version check for each of the two tools.
    expect(await countCalls()).toBe(4);
    // One ms short of the 12 hours for which a catalog is valid by default.
    now += DAY_MS / 2 - 1;
    expect(await countCalls()).toBe(0);
    expect(await countCalls({ force: true })).toBe(4);
    // The forced refresh has restarted the lifetime, so the catalog is now exactly 12 hours old,
    // which counts as expired.
    now += DAY_MS / 2;
    expect(await countCalls()).toBe(4);

    // Saving a selection keeps the stored version, here 3. The next refresh therefore runs the
    // tools although the catalog is new, and writes version 4 without losing the selection.
    writeFileSync(file, JSON.stringify({ ...readStored(), version: 3 }));
    catalog.saveSelection('codex', { model: 'gpt-6-mini' });
    expect(readStored()['version']).toBe(3);
    expect(await countCalls()).toBe(4);
    expect(readStored()).toMatchObject({
      version: 4,
      selections: { codex: { model: 'gpt-6-mini' } },
    });
  });

  it('keeps a selection that was saved during the refresh', async () => {
    // Not awaited: the refresh has already read the old selections when the next line saves a new
    // one. Writing back what it read at the start would lose `opus`.
    const refreshed = catalog.refreshAiProviderCatalogCache();
    catalog.saveSelection('claude', { model: 'opus', reasoningEffort: 'max' });
    const selection = { model: 'opus', reasoningEffort: 'max' };
    expect((await refreshed).selections.claude).toEqual(selection);
    expect(catalog.resolveProviderRuntimeConfig('claude')).toEqual(selection);
  });

  it('falls back to the known models of a tool that fails', async () => {
    agents.behave('codex', 'rate-limit');
    // What the program writes to stderr becomes the `error` of the entry.
    vi.stubEnv('QELT_CLAUDE_CODE_CLI', writeProgram('broken', 'echo "no such option" >&2; exit 1'));
    const error = 'You have hit your usage limit. It resets in one hour.';
    const failed = await catalog.refreshAiProviderCatalogCache();
    expect(failed.providers).toMatchObject({
      codex: { available: false, source: 'fallback', error },
      claude: { available: false, source: 'fallback', error: 'no such option' },
    });

    writeText('.codex/models_cache.json', '[{ "id": "gpt-6", "reasoningLevels": ["low", "low"] }]');
    // Must be forced, since the failed discovery was stored as a catalog too and is still fresh.
    const { codex } = (await catalog.refreshAiProviderCatalogCache({ force: true })).providers;
    expect(codex).toMatchObject({
      available: true,
      source: `${folder}/.codex/models_cache.json (${error})`,
      models: [{ id: 'gpt-6', label: 'GPT 6', reasoningLevels: [{ value: 'low' }] }],
    });
  });
});

test('warmAiProviderCatalogCache runs one refresh at a time and never rejects', async () => {
  // With a file in place of its folder, the catalog can't be stored, so the refresh fails after
  // the tools have run.
  writeText('data', 'in the way of the folder');
  const [first, second] = [
    catalog.warmAiProviderCatalogCache(),
    catalog.warmAiProviderCatalogCache(),
  ];
  // The second call gets the promise of the running refresh, hence four tool calls below instead
  // of eight.
  expect(first).toBe(second);
  expect((await first).providers.codex.source).toBe('fallback');
  expect(agents.readCalls()).toHaveLength(4);
});

describe('a selection', () => {
  it.each([
    ['codex', { model: 'gpt-9' }, { model: 'gpt-6-sol', reasoningEffort: 'medium' }],
    ['codex', { reasoningEffort: 'ultra' }, { model: 'gpt-6-sol', reasoningEffort: 'ultra' }],
    [
      'codex',
      { model: 'gpt-6-mini', reasoningEffort: 'max' },
      { model: 'gpt-6-mini', reasoningEffort: 'medium' },
    ],
    ['claude', { reasoningEffort: 'max' }, { model: 'sonnet', reasoningEffort: 'max' }],
    ['gemini', { model: 'any', reasoningEffort: 'high' }, { model: '', reasoningEffort: '' }],
  ] as const)(
    'for %s with %j is adjusted to the available models and efforts',
    async (provider, requested, expected) => {
      // Gives Codex a list to check against: `gpt-9` isn't on it and becomes `gpt-6-sol`, the
      // first model. `max` isn't accepted for `gpt-6-mini` and becomes `medium`.
      await catalog.refreshAiProviderCatalogCache();
      expect(catalog.saveSelection(provider, requested).selections[provider]).toEqual(expected);
      expect(catalog.resolveProviderRuntimeConfig(provider)).toEqual(expected);
    },
  );

  it('is kept unchanged while the tool lists no models', () => {
    const choice = { model: 'gpt-9', reasoningEffort: 'ultra' };
    expect(catalog.saveSelection('codex', choice).selections.codex).toEqual(choice);
    // Passing `{}` bypasses the saved `gpt-9`, so the default from the environment applies.
    vi.stubEnv('AI_OVERVIEW_CODEX_MODEL', 'gpt-8');
    expect(catalog.resolveProviderRuntimeConfig('codex', {}).model).toBe('gpt-8');
  });

  it('passed for a run replaces the saved one as a whole', () => {
    catalog.saveSelection('codex', { model: 'gpt-6-mini', reasoningEffort: 'high' });
    expect(catalog.resolveProviderRuntimeConfig('codex', { reasoningEffort: 'low' })).toEqual({
      model: '',
      reasoningEffort: 'low',
    });
  });

  it('is rejected for an unknown provider', () => {
    expect(() => catalog.saveSelection('openai')).toThrow('Unsupported AI provider.');
  });

  it('survives invalid parts of the file, and never overwrites an unreadable file', () => {
    catalog.saveSelection('codex', { model: 'gpt-6-mini' });
    // Only `catalog` is damaged, so the selection next to it must still be read.
    writeFileSync(file, JSON.stringify({ ...readStored(), catalog: { providers: 7 } }));
    expect(catalog.resolveProviderRuntimeConfig('codex').model).toBe('gpt-6-mini');
    writeFileSync(file, '{');
    expect(catalog.resolveProviderRuntimeConfig('codex').model).toBe('');

    rmSync(file);
    // A folder in place of the file makes reading fail. Resolving a selection then uses the empty
    // config, but saving passes the error on, since it would otherwise replace selections it
    // couldn't read.
    mkdirSync(file);
    expect(catalog.resolveProviderRuntimeConfig('codex').model).toBe('');
    expect(() => catalog.saveSelection('codex')).toThrow('EISDIR');
  });
});

describe('updateTool', () => {
  it('runs the update command of the tool, then refreshes the catalog', async () => {
    expect((await catalog.updateTool('claude')).providers.claude.available).toBe(true);
    // Being first in the log shows that the update ran before the refresh called any tool.
    expect(agents.readCalls()[0]).toMatchObject({ tool: 'claude', args: ['update'] });
  });

  it.each([
    ['gemini', 'CLI updates are supported for Codex and Claude Code only.'],
    ['codex', 'codex CLI update failed: read-only file system'],
  ])('rejects for %s with the reason: %s', async (provider, message) => {
    // Used by the Codex case only, as Gemini is rejected before a command is run.
    const program = writeProgram('broken', 'echo "read-only file system" >&2; exit 1');
    vi.stubEnv('QELT_CODEX_CLI', program);
    await expect(catalog.updateTool(provider)).rejects.toThrow(message);
    expect(agents.readCalls()).toEqual([]);
  });
});
