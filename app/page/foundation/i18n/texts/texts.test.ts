import { expect, it } from 'vitest';
import type { Entry } from '../define-texts';
import { texts } from './index';

/** What stays in Latin letters in a Hebrew text: names, and what users type or find so written. */
const names = new Set(
  `Nimbrel Strategy Lab Copilot Agent Paper Live
  Alpaca Markets Interactive Brokers IB Gateway Trader Workstation API Key Keys Secret
  Claude Code Codex Gemini Anthropic OpenAI ChatGPT Google Chrome Mac iPhone Ctrl WebP
  Python python org alpaca gateway cash remove sudo env bps client v`.split(/\s+/),
);

const placeholder = /\{\{\w+(\|[^{|}]+\|[^{|}]+)?\}\}/g;

function faultIn(entry: Entry): string | undefined {
  const { en, he } = typeof entry === 'string' ? { en: entry, he: null } : entry;
  const words = `${en} ${he ?? ''}`.replace(placeholder, '');
  if (!en.trim()) return 'no English text';
  if (/[{}]/.test(words)) return 'a placeholder that is never filled';
  if (he === null) return;
  if (!/[א-ת]/.test(he)) return 'no Hebrew text';
  const foreign = he.replace(placeholder, '').match(/[A-Za-z]\w*/g) ?? [];
  return foreign.find((word) => !names.has(word) && word !== word.toUpperCase());
}

it('has a finished text in both languages for every key', () => {
  const faults = Object.entries<Entry>(texts).map(([key, entry]) => [key, faultIn(entry)]);
  expect(faults.filter(([, fault]) => fault)).toEqual([]);
});
