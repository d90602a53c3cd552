/** Opens a terminal window in which an agent tool is installed and signed in. */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { isDemoRun } from '../../platform/demo';
import { tail } from '../../platform/process-output';
import { runToCompletion } from '../../platform/run-to-completion';
import { buildChildProcessEnv } from '../../python-runtime';
import { agentDisplayNames, type AiProviderId } from '../../shared/ai-providers';
import { InvalidInputError } from '../../shared/errors';
import type { AgentInstallReply } from '../../shared/onboarding';
import { buildMacInstaller, buildMacWrapper } from './mac-scripts';
import { buildWindowsInstaller, quotePowerShellString } from './windows-scripts';

const LAUNCH_TIMEOUT_MS = 5_000;

/** Runs a program that opens a window and exits. The window isn't its child. */
async function runShortLauncher(command: string, args: string[]): Promise<void> {
  const { exitCode, timedOut, stderr } = await runToCompletion(command, args, {
    env: buildChildProcessEnv(),
    timeoutMs: LAUNCH_TIMEOUT_MS,
  });
  if (timedOut) {
    throw new Error(`Timed out opening installer terminal after ${LAUNCH_TIMEOUT_MS}ms.`);
  }
  if (exitCode !== 0) {
    throw new Error(tail(stderr) || `Installer terminal launcher exited with code ${exitCode}.`);
  }
}

async function openMacInstallTerminal(script: string): Promise<void> {
  const folder = await mkdtemp(path.join(tmpdir(), 'nimbrel-installer-'));
  const payloadFile = path.join(folder, 'run-installer.sh');
  const wrapperFile = path.join(folder, 'install.command');
  try {
    await writeFile(payloadFile, `${script}\n`, { mode: 0o700 });
    await writeFile(wrapperFile, buildMacWrapper(payloadFile, folder), { mode: 0o700 });
    await runShortLauncher('open', ['-a', 'Terminal', wrapperFile]);
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
}

function openWindowsInstallTerminal(script: string): Promise<void> {
  const options = ['-NoProfile', '-ExecutionPolicy', 'ByPass'];
  const encoded = Buffer.from(script, 'utf16le').toString('base64');
  const windowArgs = ['-NoExit', ...options, '-EncodedCommand', encoded].map(quotePowerShellString);
  const statement = `Start-Process -FilePath powershell.exe -ArgumentList ${windowArgs.join(',')} -WindowStyle Normal`;
  return runShortLauncher('powershell.exe', [...options, '-Command', statement]);
}

const terminals = {
  darwin: { buildInstaller: buildMacInstaller, open: openMacInstallTerminal },
  win32: { buildInstaller: buildWindowsInstaller, open: openWindowsInstallTerminal },
};

/** Resolves once the window is open. The installation's result isn't reported back. */
export async function openAgentInstallTerminal(
  agent: AiProviderId,
  platform: NodeJS.Platform = process.platform,
): Promise<AgentInstallReply> {
  const label = agentDisplayNames[agent];
  if (isDemoRun()) {
    throw new InvalidInputError(
      `The demo installs nothing on this computer: it uses a stand-in for ${label}.`,
    );
  }
  if (platform !== 'darwin' && platform !== 'win32') {
    throw new InvalidInputError(
      `${label} automatic installer is only available on macOS and Windows.`,
    );
  }
  const { buildInstaller, open } = terminals[platform];
  const { command, displayCommand, shell } = buildInstaller(agent);
  await open(command);
  return { success: true, agent, label, command: displayCommand, shell };
}
