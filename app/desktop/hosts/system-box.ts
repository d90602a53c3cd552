import { runToCompletion } from '../../platform/run-to-completion';
import { buildChildProcessEnv } from '../../python-runtime';

export interface SystemBox {
  kind: 'error' | 'warning';
  title: string;
  text: string;
  button: string;
}

/** Shows a native message box, for when the app has no window. Resolves when it is closed. */
export async function showSystemBox(box: SystemBox): Promise<void> {
  const [command, ...args] = buildCommand(box);
  const { exitCode, stderr } = await runToCompletion(command, args, {
    timeoutMs: Infinity,
    env: buildChildProcessEnv({ NIMBREL_BOX_TITLE: box.title, NIMBREL_BOX_TEXT: box.text }),
  });
  // Zenity returns 1 both for a closed box and for a missing display.
  const isClosed = command === 'zenity' && exitCode === 1 && !stderr.includes('open display');
  if (exitCode !== 0 && !isClosed) throw new Error(`${command}: ${stderr.trim()}`);
}

function buildCommand({ kind, title, text, button }: SystemBox): [string, ...string[]] {
  if (process.platform === 'darwin') {
    const icon = kind === 'error' ? 'stop' : 'caution';
    const show =
      'display dialog (item 2 of argv) with title (item 1 of argv) ' +
      `buttons {item 3 of argv} default button 1 with icon ${icon}`;
    return ['osascript', '-e', 'on run argv', '-e', show, '-e', 'end run', title, text, button];
  }
  if (process.platform === 'win32') {
    // These tools label their button themselves.
    const icon = kind === 'error' ? 'Error' : 'Warning';
    const show =
      'Add-Type -AssemblyName PresentationFramework; [System.Windows.MessageBox]::' +
      `Show($env:NIMBREL_BOX_TEXT, $env:NIMBREL_BOX_TITLE, 'OK', '${icon}')`;
    return ['powershell.exe', '-NoProfile', '-Command', show];
  }
  const look = ['--no-markup', '--width=560', `--ok-label=${button}`];
  return ['zenity', `--${kind}`, `--title=${title}`, `--text=${text}`, ...look];
}
