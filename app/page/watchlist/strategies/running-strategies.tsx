import { barSizeToSeconds } from '../../../shared/bar-sizes';
import type {
  ClientStrategyEvaluation,
  StrategyTiming,
} from '../../../shared/strategy-evaluations';
import { useI18n, type Language } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Badge, Panel } from '../../foundation/ui';
import { useDesk } from '../desk/desk';
import { listSymbols } from './strategy-waits';

const units = [
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
  ['second', 1],
] as const;

/** Returns "15 minutes", or "minute" for one. */
function writeInterval(barSize: string, language: Language): string {
  const seconds = barSizeToSeconds(barSize) ?? 60;
  const [unit, length] = units.find(([, length]) => seconds % length === 0)!;
  const format = new Intl.NumberFormat(language, { style: 'unit', unit, unitDisplay: 'long' });
  return format.format(seconds / length).replace(/^1 /, '');
}

function Timing({ timing: { cadence, barSize, triggerTimes } }: { timing: StrategyTiming }) {
  const { t, language } = useI18n();
  switch (cadence) {
    case 'scheduled':
      return t('runningStrategies.atTimes', { times: triggerTimes.join(', ') });
    case 'bar_close':
      return t('runningStrategies.everyInterval', { interval: writeInterval(barSize, language) });
    default:
      return t('runningStrategies.everyPrice');
  }
}

/** One strategy, with its evaluation on each symbol. */
function Row({ runs }: { runs: readonly ClientStrategyEvaluation[] }) {
  const { t } = useI18n();
  const { strategy, timing } = runs[0]!;
  const isLive = strategy.definition?.executionMode === 'live';
  const held = isLive ? runs.filter(({ context }) => context.position?.position) : [];
  return (
    <li className="px-4 py-2">
      <p className="flex flex-wrap items-center gap-x-3 gap-y-1">
        <span dir="auto" className="font-medium">
          {strategy.name || strategy.id}
        </span>
        <span className="figure">{listSymbols(runs.map(({ context }) => context.symbol))}</span>
        <span className="text-sm text-muted">
          <Timing timing={timing} />
        </span>
        {isLive && <Badge tone="warn">{t('runningStrategies.live')}</Badge>}
      </p>
      {held.map(({ context: { symbol, position } }) => (
        <p key={symbol} className="mt-0.5 text-sm text-warn">
          {t(position!.position > 0 ? 'runningStrategies.holds' : 'runningStrategies.isShort', {
            shares: Math.abs(position!.position).toLocaleString('en-US'),
            symbol,
          })}
        </p>
      ))}
    </li>
  );
}

/**
 * Lists the strategies that run in this window: when each is checked, and which shares a live one
 * may sell.
 */
export function RunningStrategies() {
  const { t } = useI18n();
  const { strategies } = useDesk();
  const runs = useStore(strategies, (state) => state.runs);
  if (runs.length === 0) return null;
  const ids = [...new Set(runs.map(({ strategy }) => strategy.id))];
  return (
    <Panel flush title={t('runningStrategies.title')}>
      <ul className="divide-y divide-line">
        {ids.map((id) => (
          <Row key={id} runs={runs.filter(({ strategy }) => strategy.id === id)} />
        ))}
      </ul>
    </Panel>
  );
}
