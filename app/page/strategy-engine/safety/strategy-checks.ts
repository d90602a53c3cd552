import { normalizeSymbolList } from '../../../shared/symbols';
import { blocker, isBlank, pass, warning, type CheckList } from './checks';

export const strategyChecks: CheckList = function* ({ strategy, context, run }) {
  const { definition, summary, code, status } = strategy;
  if (definition) {
    const { trigger } = definition;
    yield pass(
      'strategy-definition-ready',
      'Structured definition present',
      trigger?.summary || summary || 'Trigger and action metadata are available.',
    );
    if (isBlank(trigger?.summary) && isBlank(trigger?.expression)) {
      yield warning(
        'strategy-trigger-unclear',
        'Trigger is not clearly described',
        'The trader-facing trigger summary is empty or vague.',
        'Add a plain-English trigger before using LIVE.',
      );
    }
  } else {
    yield blocker(
      'strategy-no-definition',
      'The strategy has no structured trigger, entry, exit, or risk definition.',
      'Open Strategy Lab and regenerate or repair the strategy.',
    );
  }
  if (isBlank(code)) {
    yield blocker(
      'strategy-no-code',
      'LIVE mode requires compiled strategy code that can produce actions.',
      'Generate or repair the strategy code in Strategy Lab.',
    );
  }
  if (run?.compilationError) {
    yield blocker(
      'strategy-compile-error',
      run.compilationError,
      'Fix the strategy code before enabling LIVE.',
    );
  } else if (run) {
    yield pass(
      'strategy-compile-ready',
      'Latest evaluation compiled',
      run.lastEvaluatedAt
        ? `Last evaluated at ${run.lastEvaluatedAt}.`
        : 'Strategy compiled without a reported error.',
    );
  }
  const symbols = normalizeSymbolList(strategy.symbols);
  const symbol = context?.symbol;
  if (symbol && symbols.length > 0 && !symbols.includes(symbol.toUpperCase())) {
    yield blocker(
      'strategy-symbol-mismatch',
      `This strategy is saved for ${symbols.join(', ')}, but the active Watch List symbol is ${symbol}.`,
      'Select the matching symbol or edit the strategy symbols.',
    );
  }
  if (status !== 'active') {
    yield warning(
      'strategy-not-active',
      'Strategy is not active',
      `Current status: ${status ?? 'unknown'}. LIVE mode will not evaluate until the strategy is active.`,
      'Resume or activate the strategy after safety checks pass.',
    );
  }
};
