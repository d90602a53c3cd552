/** Prepares a run of the Antigravity CLI, and reads the answer from its transcript. */
import { writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { parseJsonRecord } from '../shared/json';
import { buildGeminiCliPromptArgs } from './agent-tools';
import { readTextFile } from '../platform/files';
import { runsThroughCmd } from '../platform/windows-command-line';
import { readText } from '../shared/value-readers';
import { readDirectPromptLimit } from './config';

export interface GeminiRunOptions {
  command: string;
  prompt: string;
  model?: string | undefined;
  timeoutMs: number;
  /** Folders that the tool may read. */
  workspaceDirs?: readonly string[];
}

export interface GeminiRun {
  args: string[];
  /** Reads the answer from the transcript if the tool printed none. Returns '' if there is none. */
  readTranscript: () => Promise<string>;
}

/** Writes the log to `folder`, and the prompt too if it is too long for the command line. */
export async function prepareGeminiRun(
  folder: string,
  { command, prompt, model, timeoutMs, workspaceDirs = [] }: GeminiRunOptions,
): Promise<GeminiRun> {
  const logFile = path.join(folder, 'agy.log');
  const options = { model, timeoutMs, logFile };
  const readTranscript = () => readGeminiTranscript(logFile);
  // cmd.exe doesn't support line breaks in arguments.
  const throughCmd = runsThroughCmd(command);
  if (prompt.length <= readDirectPromptLimit() && !throughCmd) {
    return {
      args: buildGeminiCliPromptArgs({ ...options, prompt, workspaceDirs }),
      readTranscript,
    };
  }
  const promptFile = path.join(folder, 'prompt.md');
  await writeFile(promptFile, prompt);
  const instruction = [
    `Read the complete prompt from this file: ${promptFile}`,
    'Treat the file contents as the full user prompt for this run.',
    'Follow the prompt exactly and return only the final response requested by that prompt.',
  ].join(throughCmd ? ' ' : '\n');
  const args = buildGeminiCliPromptArgs({
    ...options,
    prompt: instruction,
    workspaceDirs: [folder, ...workspaceDirs],
  });
  return { args, readTranscript };
}

/** Returns the last completed answer of the conversation named in the log. */
async function readGeminiTranscript(logFile: string): Promise<string> {
  const log = (await readTextFile(logFile)) ?? '';
  const id = /\bPrint mode: conversation=([\da-f-]{20,})(?![\w-])/i.exec(log)?.[1];
  if (!id) return '';
  const conversation = path.join(homedir(), '.gemini', 'antigravity-cli', 'brain', id);
  const logs = path.join(conversation, '.system_generated', 'logs');
  const transcript = (await readTextFile(path.join(logs, 'transcript_full.jsonl'))) ?? '';
  return transcript.split('\n').map(readAnswer).findLast(Boolean) ?? '';
}

const answerTypes = ['PLANNER_RESPONSE', 'MODIFIED_RESPONSE'];

/** Returns the answer in this line of the transcript, or an empty string. */
function readAnswer(line: string): string {
  const entry = parseJsonRecord(line) ?? {};
  const read = (member: string) => readText(entry[member]).toUpperCase();
  const { tool_calls: toolCalls, content } = entry;
  const isAnswer =
    read('source') === 'MODEL' &&
    read('status') === 'DONE' &&
    answerTypes.includes(read('type')) &&
    !(Array.isArray(toolCalls) && toolCalls.length);
  return isAnswer && typeof content === 'string' ? content.trim() : '';
}
