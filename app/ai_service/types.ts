import type { AiProviderId } from '../shared/ai-providers';

/** One question to an agent tool, answered by one process. */
export interface AiPromptRequest {
  /** What the answer is for. It decides which tools may give it; one without a row leaves it open. */
  capability?: string;
  /** `codex`, `claude` or `gemini`, in any letter case. */
  provider: string;
  prompt: string;
  model?: string;
  /** For Codex and Claude Code. */
  reasoningEffort?: string;
  /** What isn't a number above 0 takes the tool's own limit. */
  timeoutMs?: number;
  /** The JSON schema of the answer, for Codex and Claude Code. */
  outputSchema?: Record<string, unknown>;
  /** What Claude Code may use: an empty text for nothing, none for its own choice. */
  tools?: string;
  /** Lets Codex search the web. */
  search?: boolean;
  /** What Codex had answered when its time was up counts as its answer. */
  allowTimedOutOutput?: boolean;
  signal?: AbortSignal;
  /** Kept in the record of the run. */
  metadata?: Record<string, unknown>;
  /** Finds out why Claude Code failed, from what it printed. */
  parseProcessError?: (
    stdout: string,
    fallbackDetails: string,
  ) => { details?: string | null; httpStatus?: number | null } | null;
}

export interface AiRunError {
  message: string;
  details: string | null;
  httpStatus: number;
  timedOut: boolean;
  aborted: boolean;
}

/** What is kept of a run. The members stand in the order in which the run log writes them. */
export interface AiRunRecord {
  id: string;
  capability: string;
  provider: AiProviderId;
  /** Empty for the tool's own choice, like the effort. */
  model: string;
  reasoningEffort: string;
  outputKind: string;
  promptChars: number;
  status: 'running' | 'completed' | 'failed' | 'cancelled';
  /** ISO 8601. */
  createdAt: string;
  completedAt: string | null;
  durationMs: number | null;
  outputChars: number | null;
  stderrTail: string | null;
  error: AiRunError | null;
  metadata: Record<string, unknown>;
  /** The command that gave the answer. */
  command?: string;
}

export interface AiPromptResult {
  run: AiRunRecord;
  provider: AiProviderId;
  model: string;
  /** The answer, trimmed and never empty. With a schema, Claude Code's lies in a JSON envelope. */
  text: string;
  /** The end of what the tool wrote to its standard error. */
  stderrTail: string | null;
  command: string;
}

/** Whoever answers prompts. A failed run rejects with an `AiProviderError`. */
export interface PromptRunner {
  runPrompt(request: AiPromptRequest): Promise<AiPromptResult>;
}
