import { Sparkles } from 'lucide-react';
import type {
  DirectionPredictionRequest,
  DirectionProvider,
} from '../../../shared/direction-predictions';
import { agentDisplayNames, AgentLogo } from '../../foundation/agents';
import { detectTextDirection, useI18n } from '../../foundation/i18n';
import { Badge, Button, Notice, NumberField, Panel, SkeletonBar } from '../../foundation/ui';
import { DirectionPredictionCard, type TrackedPrediction } from './prediction-card';

type ProviderChoice = DirectionProvider | 'both';
type Horizon = DirectionPredictionRequest['horizonMinutes'];

const horizons: readonly Horizon[] = [5, 10, 15, 30];

const providerChoices = [
  { id: 'codex', agents: ['codex'], label: 'aiDirection.switchCodex' },
  { id: 'claude', agents: ['claude'], label: 'aiDirection.switchClaude' },
  { id: 'both', agents: ['codex', 'claude'], label: 'aiDirection.switchBoth' },
] as const;

interface AiDirectionPanelProps {
  symbol: string;
  loading: boolean;
  failure: { message: string; httpStatus: number | null; details: string | null } | null;
  provider: ProviderChoice;
  onProviderChange: (choice: ProviderChoice) => void;
  horizonMinutes: Horizon;
  onHorizonChange: (minutes: Horizon) => void;
  /** As typed; the host validates it. */
  targetPercent: string;
  onTargetPercentChange: (text: string) => void;
  predictions: readonly TrackedPrediction[];
  onGenerate: () => void;
}

function Choices(props: AiDirectionPanelProps) {
  const { t } = useI18n();
  return (
    <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
      <div className="flex gap-1">
        {providerChoices.map(({ id, agents, label }) => (
          <Button
            key={id}
            size="small"
            aria-label={t(label)}
            aria-pressed={id === props.provider}
            onClick={() => props.onProviderChange(id)}
            icon={
              <span className="flex -space-x-1">
                {agents.map((agent) => (
                  <AgentLogo key={agent} agent={agent} size={14} />
                ))}
              </span>
            }
          >
            {id === 'both' ? t('aiDirection.providerBoth') : agentDisplayNames[id]}
          </Button>
        ))}
      </div>
      <div className="flex items-center gap-0.5">
        <span className="me-1.5 text-sm text-muted">{t('aiDirection.horizon')}</span>
        {horizons.map((minutes) => (
          <Button
            key={minutes}
            size="small"
            tone="quiet"
            aria-label={t('aiDirection.horizonAria', { minutes })}
            aria-pressed={minutes === props.horizonMinutes}
            onClick={() => props.onHorizonChange(minutes)}
          >
            {t('common.minutes', { count: minutes })}
          </Button>
        ))}
      </div>
      <div className="flex items-center gap-2">
        <span className="text-sm text-muted">{t('aiDirection.targetPercent')}</span>
        <NumberField
          label={t('aiDirection.targetAria')}
          labelHidden
          min={0.1}
          step={0.1}
          inputMode="decimal"
          value={props.targetPercent}
          onChange={props.onTargetPercentChange}
          className="relative w-16"
        />
      </div>
    </div>
  );
}

function Failure({ message, httpStatus, details }: NonNullable<AiDirectionPanelProps['failure']>) {
  const status = `HTTP ${httpStatus}`;
  const needsStatus = httpStatus !== null && !details?.includes(status);
  const reason = [needsStatus && status, details].filter(Boolean).join('\n');
  return (
    <Notice>
      <p className="font-medium">{message}</p>
      <p dir={detectTextDirection(reason)} className="text-xs whitespace-pre-wrap opacity-80">
        {reason}
      </p>
    </Notice>
  );
}

const placeholder = (
  <div className="grid grid-cols-3 gap-2 rounded-md border border-line p-3">
    <SkeletonBar className="col-span-3 w-20" />
    <SkeletonBar className="col-span-3 h-6 w-48" />
    <SkeletonBar className="h-12" />
    <SkeletonBar className="h-12" />
    <SkeletonBar className="h-12" />
    <SkeletonBar className="col-span-3 h-10" />
  </div>
);

/** Short-horizon estimates of which target the price touches first. The host owns all state. */
export function AiDirectionPanel(props: AiDirectionPanelProps) {
  const { t } = useI18n();
  const { symbol, loading, failure, predictions } = props;
  const hasCards = predictions.length > 0;
  const emptyText =
    `aiDirection.${props.provider === 'both' ? 'emptyParallel' : 'emptySingle'}` as const;
  const idleLabel = hasCards ? 'aiDirection.refreshPrediction' : 'aiDirection.generate';
  return (
    <Panel
      title={t('aiDirection.title')}
      note={<Badge tone="violet">{t('aiDirection.badge')}</Badge>}
    >
      <div className="flex flex-col gap-3">
        <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
          <p className="flex-1 basis-64 text-sm text-muted">{t('aiDirection.description')}</p>
          <Button
            tone="primary"
            icon={<Sparkles size={14} />}
            busy={loading}
            onClick={props.onGenerate}
          >
            {t(loading ? 'aiDirection.generating' : idleLabel)}
          </Button>
        </div>
        <Choices {...props} />
        {failure && <Failure {...failure} />}
        {loading && placeholder}
        {hasCards && (
          <div className="flex max-h-[52rem] flex-col gap-3 overflow-y-auto">
            {predictions.map((prediction) => (
              <DirectionPredictionCard key={prediction.provider} prediction={prediction} />
            ))}
          </div>
        )}
        {!hasCards && !loading && (
          <p className="rounded-sm border border-dashed border-line-strong p-3 text-center text-sm text-muted">
            {t(emptyText, { minutes: props.horizonMinutes, symbol, target: props.targetPercent })}
          </p>
        )}
      </div>
    </Panel>
  );
}
