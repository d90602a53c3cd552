/*
 * Finds, starts and stops IB Gateway on Windows. Opening goes through the existing programs in the
 * order from `orderInstallations`, and falls back to a PowerShell script that looks for shortcuts
 * when none of them opens. Stopping is left to a second script that ends matching processes. Both
 * scripts pass through `runPowerShell`, each with its own time limit.
 */
import path from 'node:path';
import { createLogger } from '../../platform/logger';
import { errorMessage } from '../../shared/errors';
import { orderInstallations } from './installations';
import type { GatewaySystem } from './system';

const logger = createLogger('IB Gateway');
/**
 * Joins with backslashes even when the code runs on another platform, as the tests may do.
 */
const windows = path.win32;

/**
 * Covers recursive searches through the desktop and start menu folders, hence longer than the
 * limit for stopping.
 */
const SEARCH_TIMEOUT_MS = 15_000;
const STOP_TIMEOUT_MS = 10_000;

/** Starts the first shortcut on the desktop or in the start menu, else the newest program. */
const startFromShortcut = String.raw`
$ErrorActionPreference = 'Stop'
$folders = @('DesktopDirectory', 'CommonDesktopDirectory', 'StartMenu', 'CommonStartMenu' |
  ForEach-Object { [Environment]::GetFolderPath($_) } |
  Where-Object { $_ -and (Test-Path -LiteralPath $_) })
foreach ($folder in $folders) {
  $shortcut = Get-ChildItem -LiteralPath $folder -Filter '*IB Gateway*.lnk' -Recurse -File -ErrorAction SilentlyContinue |
    Where-Object { $_.Name -notmatch 'uninstall' } | Select-Object -First 1
  if ($shortcut) {
    Start-Process -FilePath $shortcut.FullName
    exit 0
  }
}
function Get-GatewayVersion($file) {
  if ($file.FullName -match '\\ibgateway\\(\d+(\.\d+){1,3})\\') { return [version]$Matches[1] }
  if ($file.FullName -match '\\ibgateway\\(\d+)\\') { return [version]($Matches[1] + '.0') }
  return [version]'0.0'
}
$program = Get-ChildItem -LiteralPath 'C:\Jts\ibgateway' -Filter 'ibgateway.exe' -Recurse -File -ErrorAction SilentlyContinue |
  Sort-Object -Property { Get-GatewayVersion $_ }, LastWriteTime -Descending | Select-Object -First 1
if (-not $program) { throw 'IB Gateway executable or shortcut was not found.' }
Start-Process -FilePath $program.FullName
`;

/**
 * IB Gateway can run inside a Java process. A name like `java.exe` alone would also match
 * unrelated programs, so the command line has to mention IB Gateway as well.
 */
const stopAll = `
$ErrorActionPreference = 'SilentlyContinue'
Get-CimInstance Win32_Process |
  Where-Object { @('ibgateway.exe', 'java.exe', 'javaw.exe') -contains $_.Name } |
  Where-Object { $_.CommandLine -match 'ibgateway|IB Gateway' } |
  ForEach-Object { Stop-Process -Id $_.ProcessId -Force }
`;

function runPowerShell(system: GatewaySystem, script: string, timeoutMs: number): Promise<void> {
  // The bypass applies to this one PowerShell process, and no profile is loaded that could change
  // how the script behaves.
  const args = ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-Command', script];
  return system.run('powershell.exe', args, timeoutMs);
}

async function findPrograms(system: GatewaySystem): Promise<string[]> {
  const { env } = system;
  const programName = 'ibgateway.exe';
  // `||` rather than `??`, so an empty variable also falls back to the default.
  const root = windows.join(env['SystemDrive'] || 'C:', 'Jts', 'ibgateway');
  // These are guesses: a folder `1030` yields `C:\Jts\ibgateway\1030\ibgateway.exe` whether or not
  // that file exists. `orderInstallations` drops the missing ones.
  const found = (await system.listFolders(root)).map((folder) =>
    windows.join(root, folder, programName),
  );
  const programFolders = [
    env['ProgramFiles'] || 'C:\\Program Files',
    env['ProgramFiles(x86)'] || 'C:\\Program Files (x86)',
  ];
  // The usual places rank after the versioned folders, in the order given here.
  return orderInstallations(system, found, [
    windows.join(root, programName),
    ...programFolders.map((folder) =>
      windows.join(folder, 'Interactive Brokers', 'IB Gateway', programName),
    ),
  ]);
}

export async function openOnWindows(system: GatewaySystem): Promise<string> {
  for (const program of await findPrograms(system)) {
    try {
      await system.openPath(program);
      // Returns after the first success, so that no second installation is started.
      return program;
    } catch (error) {
      logger.warn('Failed to open executable:', program, errorMessage(error, String(error)));
    }
  }
  try {
    await runPowerShell(system, startFromShortcut, SEARCH_TIMEOUT_MS);
    // The script doesn't report which file it started, so the result carries this fixed label
    // instead of a path.
    return 'Windows shortcut search';
  } catch (error) {
    const reason = errorMessage(error, String(error));
    logger.warn('Failed to open from Windows shortcut search:', reason);
  }
  throw new Error(
    'IB Gateway was not found. Install IB Gateway, or set IB_GATEWAY_EXE to ibgateway.exe.',
  );
}

/** Fails if IB Gateway isn't running, which doesn't matter. */
export async function stopOnWindows(system: GatewaySystem): Promise<void> {
  await runPowerShell(system, stopAll, STOP_TIMEOUT_MS).catch(() => {});
}
