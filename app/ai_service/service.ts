/*
 * Sends a prompt to the tool of its provider and keeps a record of the run from start to end.
 * `runPrompt` opens the record, waits for the tool and closes the record with the outcome before
 * it returns or rethrows. Closing fills in that same object, moves it from the active runs to the
 * recent ones and appends it to the log file. Lookups read memory only, so they don't know runs
 * from before the service was created.
 */
import { randomBytes } from 'node:crypto';
import { renameSync, statSync } from 'node:fs';
import { appendFile, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { createLogger } from '../platform/logger';
import { AI_PROVIDER_IDS, findAiProvider, type AiProviderId } from '../shared/ai-providers';
import { errorMessage } from '../shared/errors';
import { toFiniteNumberOrNull } from '../shared/value-readers';
import { AI_CAPABILITIES } from './capabilities';
import { AiProviderError } from './provider-error';
import { runClaude } from './providers/claude';
import { runCodex } from './providers/codex';
import { runGemini } from './providers/gemini';
import type { AiPromptRequest, AiPromptResult, AiRunError, AiRunRecord } from './types';

const MAX_RECENT_RUNS = 100;
const DEFAULT_LIST_LIMIT = 25;
/** In bytes, enough for some ten thousand runs. */
const MAX_RUN_LOG_BYTES = 10_000_000;

const logger = createLogger('AIService');
/**
 * Indexed with the provider id that `#open` has already validated.
 */
const tools = { codex: runCodex, claude: runClaude, gemini: runGemini };

export interface AiIntegrationServiceOptions {
  /** One line of JSON per ended run. Beyond `MAX_RUN_LOG_BYTES`, it is renamed to `….old`. */
  runLogFile: string;
  /**
   * Milliseconds since 1970. Ids, timestamps and durations all derive from it, so a test can fix
   * them.
   */
  now?: () => number;
}

/** Runs single prompts through the agent tools, and records each run. */
export class AiIntegrationService {
  readonly #runLogFile: string;
  readonly #now: () => number;
  readonly #activeRuns = new Map<string, AiRunRecord>();
  /** Newest first. */
  #endedRuns: AiRunRecord[] = [];

  constructor({ runLogFile, now = Date.now }: AiIntegrationServiceOptions) {
    this.#runLogFile = runLogFile;
    this.#now = now;
  }

  /**
   * Returns the record itself, not a copy: that of a running run changes when the run ends.
   */
  getRun(id: string): AiRunRecord | null {
    return this.#activeRuns.get(id) ?? this.#endedRuns.find((run) => run.id === id) ?? null;
  }

  /** Returns ended runs, newest first. Accepts the raw `limit` of a query. */
  listRuns(limit?: unknown): AiRunRecord[] {
    // `||` gives 0 the default too, while -5 passes and is raised to 1 below. There is no upper
    // check, as the list itself holds at most 100 runs.
    const count = toFiniteNumberOrNull(limit) || DEFAULT_LIST_LIMIT;
    return this.#endedRuns.slice(0, Math.max(count, 1));
  }

  async runPrompt(request: AiPromptRequest): Promise<AiPromptResult> {
    // Outside the `try`, because a refused request has no record to close.
    const run = this.#open(request);
    const { provider, model } = run;
    try {
      const { text, stderrTail, command } = await tools[provider](request);
      const outputChars = text.length;
      await this.#close(run, { status: 'completed', outputChars, stderrTail, command });
      return { run, provider, model, text, stderrTail, command };
    } catch (error) {
      const details = describeError(error);
      await this.#close(run, { status: details.aborted ? 'cancelled' : 'failed', error: details });
      throw error;
    }
  }

  /** Throws for an unsupported provider before anything is started or recorded. */
  #open(request: AiPromptRequest): AiRunRecord {
    const { prompt, model = '', reasoningEffort = '', outputSchema, metadata = {} } = request;
    const capability = request.capability?.trim() || 'general.prompt';
    // A capability without an entry isn't refused: it allows each provider and counts as text.
    const { providers = AI_PROVIDER_IDS, output = 'text' } = AI_CAPABILITIES[capability] ?? {};
    const provider = findProvider(request.provider);
    if (!providers.includes(provider)) {
      throw new AiProviderError(`${provider} is not enabled for ${capability}`, {
        provider,
        model,
        httpStatus: 400,
      });
    }
    const startedAt = this.#now();
    // The id joins the start time in base 36 and eight random hex digits, which tell apart runs
    // that start in the same millisecond.
    const run: AiRunRecord = {
      id: `airun_${startedAt.toString(36)}_${randomBytes(4).toString('hex')}`,
      capability,
      provider,
      model,
      reasoningEffort,
      outputKind: outputSchema ? 'json' : output,
      promptChars: prompt.length,
      status: 'running',
      createdAt: new Date(startedAt).toISOString(),
      completedAt: null,
      durationMs: null,
      outputChars: null,
      stderrTail: null,
      error: null,
      metadata: { ...metadata },
    };
    this.#activeRuns.set(run.id, run);
    return run;
  }

  async #close(run: AiRunRecord, outcome: Partial<AiRunRecord>): Promise<void> {
    const endedAt = this.#now();
    // Changes the record in place, so the `run` that `runPrompt` returns already shows the
    // outcome.
    Object.assign(run, outcome, {
      completedAt: new Date(endedAt).toISOString(),
      durationMs: endedAt - Date.parse(run.createdAt),
    });
    // Nothing is awaited between removing the run here and listing it below, so `getRun` can't
    // miss it in between. The 101st ended run pushes out the oldest.
    this.#activeRuns.delete(run.id);
    this.#endedRuns = [run, ...this.#endedRuns].slice(0, MAX_RECENT_RUNS);
    // A log that can't be written leads to a warning only. The caller still gets the answer, or
    // the tool's own error.
    try {
      await mkdir(path.dirname(this.#runLogFile), { recursive: true });
      await appendFile(this.#runLogFile, `${JSON.stringify(run)}\n`);
      // Sync calls, so that only one of several runs that end together rotates the log.
      const { size = 0 } = statSync(this.#runLogFile, { throwIfNoEntry: false }) ?? {};
      // If another run has just renamed the file, its size counts as 0 and nothing happens.
      // Renaming replaces an earlier `.old`, so at most one old log is kept.
      if (size > MAX_RUN_LOG_BYTES) renameSync(this.#runLogFile, `${this.#runLogFile}.old`);
    } catch (error) {
      logger.warn('Failed to write AI run audit log:', errorMessage(error, this.#runLogFile));
    }
  }
}

/**
 * Ignores case and surrounding spaces. A blank name appears as `missing` in the message, which
 * would otherwise end after the colon.
 */
function findProvider(name: string): AiProviderId {
  const id = name.trim().toLowerCase();
  const provider = findAiProvider(id);
  if (provider) return provider;
  const message = `Unsupported AI provider: ${id || 'missing'}`;
  throw new AiProviderError(message, { provider: id, httpStatus: 400 });
}

/**
 * Reduces whatever was thrown to plain fields for the record. Anything but an `AiProviderError`
 * gets status 500 and isn't aborted, so its run ends as `failed`.
 */
function describeError(error: unknown): AiRunError {
  const message = errorMessage(error, 'The run failed.');
  if (!(error instanceof AiProviderError)) {
    return { message, details: null, httpStatus: 500, timedOut: false, aborted: false };
  }
  const { details = null, httpStatus, timedOut, aborted } = error;
  return { message, details, httpStatus, timedOut, aborted };
}
