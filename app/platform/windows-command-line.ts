import path from 'node:path';

/** A program of Windows itself, by its full path: a bare name is first looked for in the working folder. */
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
 * Writes a command line that cmd.exe hands on without reading anything in it as a command.
 *
 * Both cmd.exe and the program behind the batch file look at double quotes, and count them
 * differently: for the program `\"` is a letter, for cmd.exe it opens or closes a quotation. So we
 * follow both: cmd.exe must be inside quotes at each character that could mean something to it, the
 * program at each blank. No caret is needed, which would depend on how often the line is read again.
 */
export function quoteForCmd(words: readonly string[]): string {
  let line = '';
  let cmdIsInQuotes = false;
  let programIsInQuotes = false;

  function writeQuote({ asLetter }: { asLetter: boolean }): void {
    // Backslashes before a quote count double for the program.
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
      // An empty piece of a variable that always exists keeps `%PATH%` from being replaced.
      line += letter === '%' ? '%%cd:~,%' : letter;
    }
    if (programIsInQuotes) writeQuote({ asLetter: false });
  }
  return line;
}

/** The arguments of cmd.exe that run a batch file; they must reach it as they are. */
export function buildCmdArguments(command: string, args: readonly string[]): string[] {
  return ['/d', '/e:on', '/v:off', '/s', '/c', `"${quoteForCmd([command, ...args])}"`];
}
