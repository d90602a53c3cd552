/** The suggestions of an empty chat. */
import {
  Activity,
  ArrowRight,
  FlaskConical,
  History,
  Lightbulb,
  Newspaper,
  Rocket,
  Search,
  ShieldAlert,
  SlidersHorizontal,
  Sparkles,
  Target,
  TrendingUp,
  X,
  type LucideIcon,
} from 'lucide-react';
import { useI18n } from '../../../foundation/i18n';
import { IconButton } from '../../../foundation/ui';
import { useCopilot, useIsSending, useSymbolScope } from '../state/copilot';
import { postDailyBriefToChat } from '../state/post-daily-brief';
import { sendCopilotMessage } from '../state/send-message';

const copilotSuggestions = [
  ['dailyBriefing', Newspaper],
  ['opportunities', Target],
  ['momentum', Activity],
  ['portfolioRisk', ShieldAlert],
  ['strategy', FlaskConical],
] as const;

const strategyIntroSteps = [
  ['research', Search],
  ['backtest', History],
  ['tune', SlidersHorizontal],
  ['deploy', Rocket],
] as const;

const strategyIntroStarters = [
  ['breakout', TrendingUp],
  ['vwap', Activity],
  ['ownIdea', Lightbulb],
] as const;

interface SuggestionProps {
  Icon: LucideIcon;
  label: string;
  onChoose: () => Promise<void>;
}

function Suggestion({ Icon, label, onChoose }: SuggestionProps) {
  const isSending = useIsSending();
  return (
    <button
      type="button"
      disabled={isSending}
      onClick={() => void onChoose()}
      className="flex w-full items-center gap-2.5 rounded-sm border border-line bg-raised px-3 py-1.5 text-start text-soft transition-colors hover:border-line-strong hover:bg-track hover:text-ink disabled:opacity-40"
    >
      <Icon size={15} className="shrink-0 text-violet" />
      <span className="flex-1">{label}</span>
      <ArrowRight size={14} className="shrink-0 text-dim rtl:-scale-x-100" />
    </button>
  );
}

export function Welcome() {
  const { t } = useI18n();
  const copilot = useCopilot();
  const symbol = useSymbolScope();
  return (
    <div className="m-auto w-full max-w-md text-center">
      <div className="mx-auto mb-3 grid size-11 place-items-center rounded-lg bg-violet/15 text-violet shadow-[0_0_32px] shadow-violet/25">
        <Sparkles size={22} />
      </div>
      <h3 className="text-lg font-semibold">{t('copilot.welcome.greeting')}</h3>
      <p className="mt-1 mb-4 text-muted">{t('copilot.welcome.subtitle', { symbol })}</p>
      <div className="space-y-1.5">
        {copilotSuggestions.map(([key, Icon]) => (
          <Suggestion
            key={key}
            Icon={Icon}
            label={t(`copilot.suggest.${key}.label`, { symbol })}
            onChoose={() =>
              key === 'dailyBriefing'
                ? postDailyBriefToChat(copilot)
                : sendCopilotMessage(copilot, t(`copilot.suggest.${key}.prompt`, { symbol }))
            }
          />
        ))}
      </div>
    </div>
  );
}

export function StrategyIntro() {
  const { t } = useI18n();
  const copilot = useCopilot();
  const symbol = useSymbolScope();
  return (
    <section className="@container space-y-3 rounded-md border border-violet/25 bg-violet/6 p-3">
      <header className="flex items-center gap-2">
        <FlaskConical size={16} className="text-violet" />
        <h3 className="flex-1 text-lg font-semibold">{t('copilot.strategyIntro.title')}</h3>
        <IconButton
          size="small"
          label={t('copilot.strategyIntro.dismiss')}
          onClick={() => copilot.chat.set({ strategyIntroVisible: false })}
        >
          <X size={14} />
        </IconButton>
      </header>
      <p className="text-soft">{t('copilot.strategyIntro.subtitle')}</p>
      <ol className="grid gap-1.5 @2xs:grid-cols-2">
        {strategyIntroSteps.map(([key, Icon], index) => (
          <li key={key} className="rounded-sm bg-card p-2">
            <p className="flex items-center gap-1.5 font-medium">
              <Icon size={14} className="text-muted" />
              <span className="text-accent">{index + 1}.</span>
              {t(`copilot.strategyIntro.${key}.title`)}
            </p>
            <p className="text-sm text-muted">{t(`copilot.strategyIntro.${key}.desc`)}</p>
          </li>
        ))}
      </ol>
      <div className="space-y-1.5">
        <h4 className="text-xs font-medium text-muted">
          {t('copilot.strategyIntro.startersTitle')}
        </h4>
        {strategyIntroStarters.map(([key, Icon]) => (
          <Suggestion
            key={key}
            Icon={Icon}
            label={t(`copilot.strategyIntro.${key}.label`, { symbol })}
            onChoose={() =>
              sendCopilotMessage(copilot, t(`copilot.strategyIntro.${key}.prompt`, { symbol }))
            }
          />
        ))}
      </div>
      <button
        type="button"
        onClick={() => copilot.host.get().onOpenStrategyLab()}
        className="flex items-center gap-1.5 text-start text-sm text-info hover:underline"
      >
        <FlaskConical size={13} className="shrink-0" />
        {t('copilot.strategyIntro.openLab')}
      </button>
    </section>
  );
}
