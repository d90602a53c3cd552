import { findSymbolProblem } from '../../../shared/client-strategy-symbols';
import type {
  ClientStrategyEvaluation,
  StrategyTiming,
} from '../../../shared/strategy-evaluations';
import { formatBarLength } from '../../foundation/format';
import { BidiText, detectTextDirection, translateCodedText, useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Badge, Panel } from '../../foundation/ui';
import { useDesk } from '../desk/desk';
import { findProblem, type StrategyPlan } from '../../strategy-engine';
import { listSymbols } from './strategy-notices';
import { useStrategyPlans } from './use-strategy-plans';

function Timing({ timing: { cadence, barSize, triggerTimes } }: { timing: StrategyTiming }) {
  const { t, language } = useI18n();
  switch (cadence) {
    case 'scheduled':
      return t('runningStrategies.atTimes', { times: triggerTimes.join(', ') });
    case 'bar_close': {
      const interval = formatBarLength(barSize, language).replace(/^1 /, '');
      return t('runningStrategies.everyInterval', { interval });
    }
    default:
      return t('runningStrategies.everyPrice');
  }
}

/** Names the shares that the strategy may close although others have opened them. */
const nameOthersShares = (runs: readonly ClientStrategyEvaluation[], sign: 1 | -1) =>
  runs
    .flatMap(({ context: { symbol, position, ownPosition }, isExitOnly }) => {
      const shares = position?.position ?? 0;
      const isOthers = !isExitOnly && shares * sign > 0 && shares !== ownPosition?.position;
      return isOthers ? `${Math.abs(shares).toLocaleString('en-US')} ${symbol}` : [];
    })
    .join(', ');

interface RowProps {
  plan: StrategyPlan;
  /** Its evaluation on each symbol. */
  runs: readonly ClientStrategyEvaluation[];
  isHere: boolean;
}

function Row({ plan: { strategy, symbols, awaitsConsent }, runs, isHere }: RowProps) {
  const { t } = useI18n();
  const isLive = strategy.definition?.executionMode === 'live';
  const [held, short] = isLive ? [nameOthersShares(runs, 1), nameOthersShares(runs, -1)] : [];
  const problems = runs.map(findProblem);
  const problem =
    findSymbolProblem(strategy) ?? problems.find((one) => one?.kind === 'failed')?.reason;
  const wait = problems.find((one) => one?.kind === 'waiting')?.reason;
  return (
    <li className="px-4 py-2">
      <p className="flex flex-wrap items-center gap-x-3 gap-y-1">
        <span dir={detectTextDirection(strategy.name ?? '')} className="font-medium">
          {strategy.name || strategy.id}
        </span>
        {runs.length > 0 && (
          <span className="figure">{listSymbols(runs.map(({ context }) => context.symbol))}</span>
        )}
        {isHere && !problem && (
          <span className="text-sm text-muted">
            {wait
              ? t('runningStrategies.waits', { reason: translateCodedText(t, wait) })
              : awaitsConsent
                ? t('runningStrategies.awaitsConsent')
                : symbols.length === 0
                  ? t('runningStrategies.nowhere')
                  : runs[0] && <Timing timing={runs[0].timing} />}
          </span>
        )}
        {isLive && <Badge tone="warn">{t('runningStrategies.live')}</Badge>}
      </p>
      {problem && (
        <BidiText as="p" className="mt-0.5 text-sm break-words text-loss">
          {translateCodedText(t, problem)}
        </BidiText>
      )}
      {held && (
        <p className="mt-0.5 text-sm text-warn">{t('runningStrategies.holds', { shares: held })}</p>
      )}
      {short && (
        <p className="mt-0.5 text-sm text-warn">
          {t('runningStrategies.isShort', { shares: short })}
        </p>
      )}
    </li>
  );
}

/**
 * Lists the active strategies: when each is checked in this window, what is wrong with it, and which
 * shares a live one may sell. Other windows only say where they run.
 */
export function RunningStrategies() {
  const { t } = useI18n();
  const desk = useDesk();
  const runs = useStore(desk.strategies, (state) => state.runs);
  const error = useStore(desk.strategies, (state) => state.documentsError);
  const place = useStore(desk.strategies, (state) => state.place) ?? 'here';
  const active = useStrategyPlans(desk).filter(({ strategy }) => strategy.status === 'active');
  if (active.length === 0 && !error) return null;
  return (
    <Panel flush title={t('runningStrategies.title')} note={t(`runningStrategies.${place}`)}>
      {error && (
        <div className="border-b border-line px-4 py-2 text-sm break-words text-loss">
          <p>{t('runningStrategies.unreadable')}</p>
          <BidiText as="p">{translateCodedText(t, error)}</BidiText>
        </div>
      )}
      <ul className="divide-y divide-line">
        {active.map((plan) => (
          <Row
            key={plan.strategy.id}
            plan={plan}
            isHere={place === 'here'}
            runs={runs.filter((run) => run.strategy.id === plan.strategy.id)}
          />
        ))}
      </ul>
    </Panel>
  );
}
