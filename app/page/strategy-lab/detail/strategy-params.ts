import type { PythonStrategyMeta } from '../../../shared/python-strategies';

type Params = PythonStrategyMeta['params'];

/** The edited texts by parameter key. */
export type ParamEdits = ReadonlyMap<string, string>;

/** Excluded from the editor, since the session and the trade size have their own fields. */
const hiddenStrategyParams = [
  'session_start',
  'session_end',
  'position_notional',
  'initial_capital',
];

export function editableParamKeys(params: Params): string[] {
  return Object.keys(params).filter(
    (key) =>
      !hiddenStrategyParams.includes(key) &&
      ['number', 'string', 'boolean'].includes(typeof params[key]),
  );
}

/** Converts the text to the stored value's type if possible. */
function readEdit(text: string, stored: unknown): unknown {
  const word = text.trim().toLowerCase();
  if (typeof stored === 'number' && word && Number.isFinite(Number(text))) return Number(text);
  if (typeof stored === 'boolean' && ['true', 'false'].includes(word)) return word === 'true';
  return text;
}

export function editedStrategyParams(params: Params, edits: ParamEdits): Params {
  const edited = [...edits].map(([key, text]) => [key, readEdit(text, params[key])] as const);
  return { ...params, ...Object.fromEntries(edited) };
}
