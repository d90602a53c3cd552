/*
 * Checks the quoting against small models of the two parsers that read a line: `replaceVariables`
 * expands it like cmd.exe, and `splitLikeProgram` then splits it into words. `expectPassedOn`
 * chains them and demands the original words back, for chosen cases and for an exhaustive run. No
 * cmd.exe is started, so the tests run on any platform.
 */
import { expect, test } from 'vitest';
import { buildCmdArguments, quoteForCmd, runsThroughCmd } from './windows-command-line';

/** cmd.exe's first step: replaces names between percent signs. */
function replaceVariables(line: string): string {
  let result = '';
  for (let at = 0; at < line.length; at++) {
    const end = line[at] === '%' ? line.indexOf('%', at + 1) : -1;
    // For `%%cd:~,%PATH%`, the first two signs enclose an empty name, so one sign stays. The
    // second begins `%cd:~,%`, which becomes nothing, and `PATH` has lost its opening sign.
    const name = end < 0 ? null : line.slice(at + 1, end);
    // An unknown name stays, and the search continues after its first percent sign.
    const value = name === 'PATH' ? 'C:\\secret' : name === 'cd:~,' ? '' : null;
    result += value ?? line[at]!;
    // Continues after the closing sign, which must not open another name.
    if (value !== null) at = end;
  }
  return result;
}

/** cmd.exe's special characters, however often the line is parsed again. */
const outsideQuotes = (line: string) => line.replace(/"[^"]*("|$)/g, '');

/**
 * Splits a line like the C runtime. Implementations differ only on a doubled quote within quotes:
 * it is a literal quote, after which some stay inside the quotes and others don't.
 */
function splitLikeProgram(line: string, staysInQuotes: boolean): string[] {
  const words: string[] = [];
  let word: string | null = null;
  let inQuotes = false;
  for (let at = 0; at < line.length; at++) {
    const backslashes = /^\\*/.exec(line.slice(at))![0].length;
    // Backslashes are special only before a quote. Elsewhere the last branch copies them one by
    // one.
    if (line[at + backslashes] === '"' && backslashes > 0) {
      // `repeat` drops the fraction: three backslashes and a quote give one backslash and a
      // literal quote, while two give one backslash and a quote that toggles.
      word = (word ?? '') + '\\'.repeat(backslashes / 2);
      // Stops on the last backslash, so that the loop's own step reaches the quote. An odd count
      // has used up the quote and skips it as well.
      at += backslashes - 1;
      if (backslashes % 2 === 1) {
        word += '"';
        at++;
      }
    } else if (line[at] === '"') {
      // Starts a word even if nothing follows, so that `""` yields an empty argument.
      word ??= '';
      if (inQuotes && line[at + 1] === '"') {
        word += '"';
        at++;
        inQuotes = staysInQuotes;
      } else inQuotes = !inQuotes;
    } else if (!inQuotes && /[ \t]/.test(line[at]!)) {
      if (word !== null) words.push(word);
      word = null;
    } else word = (word ?? '') + line[at]!;
  }
  return word === null ? words : [...words, word];
}

function expectPassedOn(words: string[]): void {
  const line = replaceVariables(quoteForCmd(words));
  // What cmd.exe sees outside quotes may hold harmless characters only. A percent sign or `&`
  // there fails, even if the program would still get the right words.
  expect(outsideQuotes(line), line).toMatch(/^[\w./:@+\\ \t-]*$/);
  expect(splitLikeProgram(line, true), line).toEqual(words);
  expect(splitLikeProgram(line, false), line).toEqual(words);
}

test.each([
  ['an empty argument', ['', 'next', '']],
  ['a second command', ['a&calc.exe', 'a" & calc.exe & "', '"&calc.exe', '|more', '^&whoami']],
  ['a redirected file', ['a>C:\\out.txt', '"<in', '2>&1']],
  ['variables', ['%PATH%', '100%', '%%PATH%%', '"%PATH%"', '!PATH!', '%cd:~,%']],
  ['backslashes before quotes', ['C:\\folder name\\', 'a\\"b', '\\\\"', '\\']],
  ['JSON with blanks and quotes', ['{"type": "object", "title": "5\\" & more"}', '{"a":[]}']],
  ['an odd number of quotes before other arguments', ['a 5" screen', 'b & c', '(d) e"f', '=,;']],
])('%s reaches the program behind a batch file unchanged', (_, args) => {
  expectPassedOn(['C:\\Program Files\\Jo & Co\\agent.cmd', ...args]);
});

test('every mix of quotes, backslashes, spaces and special characters stays unchanged', () => {
  // Six letters in lengths of one to five make 9,330 words. Each stands both before and after `b
  // c`, so a quote state that is left wrong at the end of a word spoils a later one.
  const letters = ['"', '\\', ' ', '&', '%', 'a'];
  let words = [''];
  for (let length = 1; length <= 5; length++) {
    words = words.flatMap((word) => letters.map((letter) => word + letter));
    for (const word of words) expectPassedOn(['agent.cmd', word, 'b c', word]);
  }
});

test('plain words stay unquoted, for batch files that compare them', () => {
  // With `/s`, cmd.exe strips just the outer pair of quotes, so the pair around `a b` survives.
  expect(buildCmdArguments('C:\\npm\\codex.cmd', ['--version', '-m', 'a b'])).toEqual([
    '/d',
    '/e:on',
    '/v:off',
    '/s',
    '/c',
    '"C:\\npm\\codex.cmd --version -m "a b""',
  ]);
});

test('rejects a line break, because cmd.exe would end the command there', () => {
  for (const text of ['a\nb', 'a\rb']) expect(() => quoteForCmd([text])).toThrow(/line break/);
});

test('only batch files on Windows need cmd.exe', () => {
  expect(runsThroughCmd('C:\\npm\\codex.CMD', 'win32')).toBe(true);
  expect(runsThroughCmd('C:\\tools\\codex.exe', 'win32')).toBe(false);
  expect(runsThroughCmd('/usr/bin/codex.cmd', 'linux')).toBe(false);
});
