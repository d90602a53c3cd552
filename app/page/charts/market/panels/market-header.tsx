/*
 * Renders the page's title row: heading, market status and, while research runs, a pill with a
 * spinner. The caller works out both the status and the researching flag; here they are only
 * mapped to looks and texts.
 */
import { Badge, Spinner, StatusDot } from '../../../foundation/ui';
import { useMarketTexts } from '../texts/localize';

/**
 * Each text is a key of the translated strings, not the wording itself. "as const" keeps these
 * keys literal, so that strings[text] can be type-checked.
 */
const statusLooks = {
  live: { tone: 'gain', text: 'statusLive' },
  lastSession: { tone: 'neutral', text: 'statusLastSession' },
  scanning: { tone: 'warn', text: 'statusScanning' },
  waiting: { tone: 'neutral', text: 'statusWaiting' },
} as const;

/**
 * Derived from the table, so a new status is added there and cannot lack a look.
 */
type MarketStatus = keyof typeof statusLooks;

function LiveStatusBeacon({ status }: { status: MarketStatus }) {
  const { strings } = useMarketTexts();
  const { tone, text } = statusLooks[status];
  return (
    <Badge tone={tone}>
      <span role="status" className="flex items-center gap-2 ps-0.5">
        <StatusDot tone={tone} live={status === 'live' || status === 'scanning'} />
        {strings[text]}
      </span>
    </Badge>
  );
}

function AiResearchingPill({ label }: { label: string }) {
  return (
    <Badge tone="info">
      <span className="flex items-center gap-1.5">
        <Spinner />
        {label}
      </span>
    </Badge>
  );
}

export function MarketHeader({
  status,
  researching,
}: {
  status: MarketStatus;
  researching: boolean;
}) {
  const { strings } = useMarketTexts();
  return (
    <header>
      <div className="flex items-center gap-3">
        <h1 className="text-xl font-semibold">{strings.pageTitle}</h1>
        <LiveStatusBeacon status={status} />
        {researching && <AiResearchingPill label={strings.aiResearching} />}
      </div>
      <p className="text-sm text-muted">{strings.subtitle}</p>
    </header>
  );
}
