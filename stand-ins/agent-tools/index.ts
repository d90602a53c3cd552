/** Installs small programs with the command lines of the real agent tools. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';

export type AgentTool = 'codex' | 'claude' | 'agy';

/** How a tool misbehaves. Traits can be combined. */
type AgentTrait =
  /** The model declines to answer. */
  | 'refuse'
  /** It ends with an error: nobody is signed in, the limit is used up, or anything else. */
  | 'login'
  | 'rate-limit'
  | 'fail'
  /** It has no network: it reports its retries and waits on. */
  | 'offline'
  /** Its connection breaks in the middle of a streamed answer, which it then repeats. */
  | 'reconnect'
  /** In a streamed turn it says a sentence and calls a tool of its own before it answers. */
  | 'own-tool'
  /** It ends well, with half an answer or with none. */
  | 'garbage'
  | 'silent'
  /** The answer of `agy` lies only in its transcript, below the home folder. */
  | 'transcript-only'
  /** It never answers, or answers and doesn't end. */
  | 'hang'
  | 'linger'
  /** Claude Code has "verbose" in its settings, and prints a list of events. */
  | 'verbose'
  | 'ignore-sigterm'
  /** A process that it started goes on and holds its output open. */
  | 'leave-child';

interface AgentCall {
  pid: number;
  tool: AgentTool;
  args: string[];
  /** Its standard input: the prompt, or the lines of a conversation. */
  input: string;
  /** Its working directory, and the names of its environment variables. */
  folder: string;
  variables: string[];
  childPid?: number;
}

/** Makes npm, which the app asks for the newest versions of the tools, fail at once. */
export const withoutRegistry = { npm_config_offline: 'true' };

/** Environment variables that make the app use these tools instead of installed ones. */
export function installAgentToolStandIns() {
  const folder = mkdtempSync(path.join(tmpdir(), 'nimbrel-agent-tools-'));
  const commandOf = (tool: AgentTool) => path.join(import.meta.dirname, 'bin', tool);

  return {
    env: {
      QELT_CODEX_CLI: commandOf('codex'),
      QELT_CLAUDE_CLI: commandOf('claude'),
      QELT_CLAUDE_CODE_CLI: commandOf('claude'),
      QELT_ANTIGRAVITY_CLI: commandOf('agy'),
      NIMBREL_AGENT_STAND_INS: folder,
      ...withoutRegistry,
    },

    /** Applies to the next calls. Without traits, the tool answers normally again. */
    behave(tool: AgentTool, ...traits: AgentTrait[]): void {
      writeFileSync(path.join(folder, `${tool}.json`), JSON.stringify(traits));
    },

    /** All calls so far, by start time. */
    readCalls(): AgentCall[] {
      const calls = new Map<number, AgentCall>();
      for (const line of readLog(path.join(folder, 'calls.jsonl'))) {
        const details = JSON.parse(line) as Partial<AgentCall> & { pid: number };
        const known = calls.get(details.pid);
        const input = (known?.input ?? '') + (details.input ?? '');
        calls.set(details.pid, { ...known, ...details, input } as AgentCall);
      }
      return [...calls.values()];
    },

    /** Waiting tools and their leftover processes exit when their folder is deleted. */
    stop(): void {
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

export type AgentToolStandIns = ReturnType<typeof installAgentToolStandIns>;

function readLog(file: string): string[] {
  try {
    return readFileSync(file, 'utf8').split('\n').filter(Boolean);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}
