import type { AiProviderId } from '../shared/ai-providers';

/** A single prompt to an agent tool, run as one process. */
export interface AiPromptRequest {
  /** A key of `AI_CAPABILITIES`, which limits the allowed providers. An unknown key allows all. */
  capability?: string;
  /** `codex`, `claude` or `gemini`, case-insensitive. */
  provider: string;
  prompt: string;
  model?: string;
  /** Codex and Claude Code only. */
  reasoningEffort?: string;
  /** Anything but a positive number selects the provider's default. */
  timeoutMs?: number;
  /** JSON schema of the answer. Codex and Claude Code only. */
  outputSchema?: Record<string, unknown>;
  /** The tools that Claude Code may use: an empty string for none, undefined for its default. */
  tools?: string;
  /** Lets Codex search the web. */
  search?: boolean;
  /** Accepts the answer that Codex had written when it timed out. */
  allowTimedOutOutput?: boolean;
  signal?: AbortSignal;
  /** Stored in the run record. */
  metadata?: Record<string, unknown>;
  /** Extracts details and status from the stdout of a failed Claude Code run. */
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

/** A run as recorded. The run log writes the members in this order. */
export interface AiRunRecord {
  id: string;
  capability: string;
  provider: AiProviderId;
  /** Empty for the tool's default. The same applies to the effort. */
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
  /** The command that was run. Only set if it succeeded. */
  command?: string;
}

export interface AiPromptResult {
  run: AiRunRecord;
  provider: AiProviderId;
  model: string;
  /** The trimmed, non-empty answer. With a schema, Claude Code returns it in a JSON envelope. */
  text: string;
  /** The end of the tool's stderr. */
  stderrTail: string | null;
  command: string;
}

/** Runs prompts. Rejects with an `AiProviderError` if a run fails. */
export interface PromptRunner {
  runPrompt(request: AiPromptRequest): Promise<AiPromptResult>;
}
