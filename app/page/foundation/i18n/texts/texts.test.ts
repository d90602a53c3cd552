import { expect, it } from 'vitest';
import type { Entry } from '../../../../shared/define-texts';
import { texts } from './index';

/**
 * Words that stay in Latin letters in Hebrew texts: names, and what users type or read that way.
 */
const names = new Set(
  `Nimbrel Strategy Lab Copilot Agent Paper Live
  Alpaca Markets Interactive Brokers IB Gateway Trader Workstation API Key Keys Secret
  Configure Settings Read Only
  Claude Code Codex Gemini Anthropic OpenAI ChatGPT Google Chrome Chromium Microsoft Edge Mac iPhone Ctrl WebP
  Python python org print debug alpaca gateway cash remove sudo env bps client v`.split(/\s+/),
);

const placeholder = /\{\{\w+(\|[^{|}]+\|[^{|}]+)?\}\}/g;

function faultIn(entry: Entry): string | undefined {
  const { en, he } = typeof entry === 'string' ? { en: entry, he: null } : entry;
  const words = `${en} ${he ?? ''}`.replace(placeholder, '');
  if (!en.trim()) return 'no English text';
  if (/[{}]/.test(words)) return 'a placeholder that is never filled';
  if (he === null) return;
  // Only marks may join what is filled in.
  if (/\w/.test(words) && !/[א-ת]/.test(he)) return 'no Hebrew text';
  const foreign = he.replace(placeholder, '').match(/[A-Za-z]\w*/g) ?? [];
  return foreign.find((word) => !names.has(word) && word !== word.toUpperCase());
}

it('every key has a complete text in both languages', () => {
  const faults = Object.entries<Entry>(texts).map(([key, entry]) => [key, faultIn(entry)]);
  expect(faults.filter(([, fault]) => fault)).toEqual([]);
});
