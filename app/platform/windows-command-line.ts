import path from 'node:path';

/**
 * Returns the full path of a Windows system program: a bare name would be looked up in the working
 * directory first.
 */
export function windowsProgram(name: string): string {
  return path.win32.join(process.env['SystemRoot'] ?? 'C:\\Windows', 'System32', name);
}

/** True for a command that only cmd.exe can run. Its arguments can't hold line breaks. */
export function runsThroughCmd(
  command: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  return platform === 'win32' && /\.(cmd|bat)$/i.test(command);
}

/**
 * Quotes a command line so that cmd.exe passes it on without interpreting any of it.
 *
 * cmd.exe and the program behind the batch file count double quotes differently: `\"` is a literal
 * for the program, but toggles quoting for cmd.exe. So both states are tracked: cmd.exe must be
 * inside quotes at each metacharacter, and the program at each space. This avoids caret escapes,
 * which would depend on how often the line is parsed.
 */
export function quoteForCmd(words: readonly string[]): string {
  let line = '';
  let cmdIsInQuotes = false;
  let programIsInQuotes = false;

  function writeQuote({ asLetter }: { asLetter: boolean }): void {
    // Backslashes before a quote must be doubled for the program.
    line += /\\*$/.exec(line)?.[0] ?? '';
    line += asLetter ? '\\"' : '"';
    cmdIsInQuotes = !cmdIsInQuotes;
    if (!asLetter) programIsInQuotes = !programIsInQuotes;
  }

  for (const word of words) {
    if (/[\r\n\0]/.test(word)) {
      throw new Error(`cmd.exe can't pass on a line break, and one is in: ${word.slice(0, 80)}`);
    }
    if (line) line += ' ';
    if (/^[\w./:@+\\-]+$/.test(word)) {
      line += word;
      continue;
    }
    if (!word) line += '""';
    for (const letter of word) {
      if (letter === '"') {
        writeQuote({ asLetter: true });
        continue;
      }
      const isBlank = letter === ' ' || letter === '\t';
      if (isBlank ? !programIsInQuotes : !cmdIsInQuotes) writeQuote({ asLetter: false });
      // An empty substring of `%cd%`, which always exists, keeps `%PATH%` from being expanded.
      line += letter === '%' ? '%%cd:~,%' : letter;
    }
    if (programIsInQuotes) writeQuote({ asLetter: false });
  }
  return line;
}

/** Returns the cmd.exe arguments that run a batch file. They must be passed verbatim. */
export function buildCmdArguments(command: string, args: readonly string[]): string[] {
  return ['/d', '/e:on', '/v:off', '/s', '/c', `"${quoteForCmd([command, ...args])}"`];
}
