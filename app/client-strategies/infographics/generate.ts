/** Runs Codex to draw an infographic. */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import {
  describeStartFailure,
  findReportedError,
  readToolFailure,
  resolveCliCommand,
} from '../../ai_service';
import { readTextFile } from '../../platform/files';
import { createLogger } from '../../platform/logger';
import { runToCompletion, type RunResult } from '../../platform/run-to-completion';
import { APP_DATA_ROOT, buildChildProcessEnv } from '../../python-runtime';
import { AppError, errorMessage } from '../../shared/errors';
import type { InfographicConfig } from '../config';
import { findNewInfographic, GENERATED_INFOGRAPHIC_DIR } from './files';

const logger = createLogger('StrategyInfographic');

/** File modification times may be rounded down. */
const CLOCK_TOLERANCE_MS = 1000;

/** The files of all finished and running runs, so that no run returns another one's image. */
const taken = new Set<string>();

export interface InfographicRequest {
  /** Must also contain the output path. */
  prompt: string;
  outputPath: string;
  config: InfographicConfig;
}

export interface GeneratedInfographic {
  /** Differs from `outputPath` if Codex chose another file name. */
  imagePath: string;
  /** Codex's final message. May be empty. */
  finalMessage: string;
}

function buildArguments(
  messageFile: string,
  { model, reasoningEffort }: InfographicConfig,
): string[] {
  return [
    'exec',
    '--skip-git-repo-check',
    '--ephemeral',
    '--sandbox',
    'workspace-write',
    '-o',
    messageFile,
    ...(model ? ['-m', model] : []),
    ...(reasoningEffort ? ['-c', `model_reasoning_effort="${reasoningEffort}"`] : []),
    // Reads the prompt from standard input.
    '-',
  ];
}

async function runCodex(
  messageFile: string,
  { prompt, config }: InfographicRequest,
): Promise<RunResult> {
  try {
    return await runToCompletion(
      resolveCliCommand('codex', 'QELT_CODEX_CLI'),
      buildArguments(messageFile, config),
      {
        cwd: APP_DATA_ROOT,
        env: buildChildProcessEnv({ QELT_DATA_ROOT: APP_DATA_ROOT }),
        input: prompt,
        timeoutMs: config.timeoutMs,
      },
    );
  } catch (error) {
    throw new AppError(describeStartFailure('codex', error), { cause: error });
  }
}

async function findGeneratedImage(
  outputPath: string,
  startedAt: number,
): Promise<string | undefined> {
  if (existsSync(outputPath)) return outputPath;
  try {
    return await findNewInfographic(startedAt - CLOCK_TOLERANCE_MS, (file) => taken.has(file));
  } catch (error) {
    logger.error(
      'Failed to scan generated images:',
      errorMessage(error, GENERATED_INFOGRAPHIC_DIR),
    );
    return undefined;
  }
}

export async function runCodexStrategyInfographic(
  order: InfographicRequest,
): Promise<GeneratedInfographic> {
  const { outputPath, config } = order;
  await mkdir(GENERATED_INFOGRAPHIC_DIR, { recursive: true });
  const folder = await mkdtemp(path.join(tmpdir(), 'strategy-infographic-codex-'));
  taken.add(outputPath);
  try {
    const startedAt = Date.now();
    const messageFile = path.join(folder, 'last_message.txt');
    const { exitCode, endedBySignal, timedOut, stdout, stderr } = await runCodex(
      messageFile,
      order,
    );
    if (timedOut) {
      const seconds = Math.round(config.timeoutMs / 1000);
      throw new AppError(`Codex infographic generation timed out after ${seconds}s.`);
    }
    if (exitCode !== 0) {
      const message = `Codex infographic generation failed with exit code ${exitCode ?? endedBySignal}.`;
      const { reason } = readToolFailure('codex', { stdout, stderr });
      throw new AppError(`${message} ${reason}`.trim());
    }
    const finalMessage = (await readTextFile(messageFile).catch(() => null)) ?? '';
    const imagePath = await findGeneratedImage(outputPath, startedAt);
    if (!imagePath) {
      const message = `Codex completed but did not create an image at ${outputPath}.`;
      throw new AppError(
        `${message} ${finalMessage || findReportedError({ stdout, stderr })}`.trim(),
      );
    }
    taken.add(imagePath);
    return { imagePath, finalMessage };
  } finally {
    await rm(folder, { recursive: true, force: true }).catch((error: unknown) =>
      logger.error('Failed to clean temp dir:', errorMessage(error, folder)),
    );
  }
}
