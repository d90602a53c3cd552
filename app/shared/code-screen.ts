/**
 * Screens strategy and alert code for APIs that it must not use. This catches mistakes by an author
 * or an agent. It isn't a security boundary: deliberate code can get around it.
 */

export type CodeKind = 'client strategy' | 'alert';

/** Page globals that are shadowed by undefined parameters inside a module. */
export const HIDDEN_GLOBALS = [
  'window',
  'document',
  'fetch',
  'localStorage',
  'sessionStorage',
  'XMLHttpRequest',
  'WebSocket',
  'globalThis',
];

/** In the order in which they are checked. */
const forbidden: [pattern: RegExp, what: string, onlyIn?: CodeKind][] = [
  [/\bimport[\s(]/i, 'ES module imports are'],
  [/\brequire\s*\(/i, 'require() is'],
  [/\bfetch\s*\(/i, 'Network access is'],
  [/\bXMLHttpRequest\b/i, 'XHR is'],
  [/\bWebSocket\b/i, 'WebSocket access is'],
  [/\blocalStorage\b/i, 'Direct localStorage access is'],
  [/\bsessionStorage\b/i, 'Direct sessionStorage access is'],
  [/\bdocument\b/i, 'DOM access is'],
  [/\bwindow\b/i, 'window access is'],
  [/\bglobalThis\b/i, 'globalThis access is', 'alert'],
  [/\b(?:set|clear)(?:Timeout|Interval)\s*\(/, 'Timers are', 'alert'],
  [/\beval\s*\(/i, 'eval() is'],
  // Case-sensitive, since `function` is an ordinary keyword.
  [/\bFunction\s*\(/, 'Dynamic Function() creation is'],
];

export const describeForbidden = (what: string, kind: CodeKind) =>
  `${what} not allowed inside ${kind} code.`;

/** Finds the first forbidden facility outside strings and comments. */
export function findForbiddenCode(
  code: string,
  kind: CodeKind,
): { message: string; line: number } | null {
  const text = blankStringsAndComments(code);
  for (const [pattern, what, onlyIn = kind] of forbidden) {
    const index = onlyIn === kind ? text.search(pattern) : -1;
    if (index < 0) continue;
    return {
      message: describeForbidden(what, kind),
      line: text.slice(0, index).split('\n').length,
    };
  }
  return null;
}

const blank = (text: string) => text.replace(/[^\n]/g, ' ');

// Unterminated ones extend to the end of the text.
const stringOrComment =
  /'(?:[^'\\]|\\[^])*'?|"(?:[^"\\]|\\[^])*"?|\/\/[^\n]*|\/\*[^]*?(?:\*\/|$)|[`{}]/g;
const templateText = /(?:[^`\\$]|\\[^]|\$(?!\{))*(?:`|\$\{|$)/y;

/**
 * Replaces the content of strings, templates and comments with spaces. Template expressions,
 * between `${` and `}`, are code and stay.
 */
export function blankStringsAndComments(code: string): string {
  let result = '';
  let position = 0;
  /** The braces open in each template expression around the position. */
  const openBraces: number[] = [];

  function skipTemplateText(): void {
    templateText.lastIndex = position;
    const text = templateText.exec(code)?.[0] ?? '';
    if (text.endsWith('${')) openBraces.push(0);
    result += blank(text);
    position += text.length;
  }

  while (position < code.length) {
    stringOrComment.lastIndex = position;
    const match = stringOrComment.exec(code);
    if (!match) break;
    const [found] = match;
    result += code.slice(position, match.index);
    position = match.index + found.length;
    const inTemplate = openBraces.length - 1;
    if (found === '`') {
      result += ' ';
      skipTemplateText();
    } else if (found === '}' && openBraces[inTemplate] === 0) {
      openBraces.pop();
      result += ' ';
      skipTemplateText();
    } else if (found === '{' || found === '}') {
      if (inTemplate >= 0) openBraces[inTemplate]! += found === '{' ? 1 : -1;
      result += found;
    } else {
      result += blank(found);
    }
  }
  return result + code.slice(position);
}
