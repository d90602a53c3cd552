import { Check, Plus } from 'lucide-react';
import { useState } from 'react';
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { formatBarSize } from '../../foundation/format';
import { useI18n } from '../../foundation/i18n';
import { Badge, Button, TextField } from '../../foundation/ui';
import { sanitizeStarterSymbol } from '../common/strategy-settings';
import { findAddedStarter, starterStrategies, type StarterStrategy } from './starter-strategies';

interface StarterStrategiesGridProps {
  strategies: PythonStrategyMeta[];
  /** The starter that is being added. */
  busyKey: StarterStrategy['key'] | null;
  /** The workspace's symbol; may be empty. */
  defaultSymbol: string;
  onAdd: (template: StarterStrategy, symbol: string) => void;
}

/** A card's symbol follows the workspace until the user enters another. */
function useCardSymbol(template: StarterStrategy, workspaceSymbol: string) {
  const [symbol, setSymbol] = useState(workspaceSymbol || template.symbol);
  const [followed, setFollowed] = useState(workspaceSymbol);
  if (workspaceSymbol && workspaceSymbol !== followed) {
    setFollowed(workspaceSymbol);
    if ([followed, template.symbol, ''].includes(symbol)) setSymbol(workspaceSymbol);
  }
  return [symbol, setSymbol] as const;
}

function StarterCard({
  template,
  strategies,
  busyKey,
  defaultSymbol,
  onAdd,
}: StarterStrategiesGridProps & { template: StarterStrategy }) {
  const { t, language } = useI18n();
  const { key, barSize } = template;
  const [symbol, setSymbol] = useCardSymbol(template, sanitizeStarterSymbol(defaultSymbol));
  const isAdding = busyKey === key;
  const name = t(`strategyLab.starters.${key}.name`);
  return (
    <article
      aria-label={name}
      className="flex flex-col gap-2.5 rounded-md border border-line bg-raised p-4"
    >
      <header>
        <div className="flex items-start justify-between gap-2">
          <h3 className="font-semibold">{name}</h3>
          <Badge tone="info">{t('strategyLab.starters.badge')}</Badge>
        </div>
        <span className="figure text-sm text-muted">{formatBarSize(barSize, language)}</span>
      </header>
      <p>{t(`strategyLab.starters.${key}.tagline`)}</p>
      <ul className="flex list-disc flex-col gap-1 ps-4 text-sm text-soft marker:text-dim">
        {([1, 2, 3] as const).map((step) => (
          <li key={step}>{t(`strategyLab.starters.${key}.how.${step}`)}</li>
        ))}
      </ul>
      <div className="mt-auto flex items-end gap-2 pt-2">
        <TextField
          className="w-24"
          style={{ direction: 'ltr' }}
          label={t('strategyLab.symbolLabel')}
          value={symbol}
          disabled={isAdding}
          onChange={(text) => setSymbol(sanitizeStarterSymbol(text))}
        />
        {symbol && findAddedStarter(strategies, template, symbol) ? (
          <Button className="flex-1" disabled icon={<Check size={14} />}>
            {t('strategyLab.starters.added')}
          </Button>
        ) : (
          <Button
            className="flex-1"
            tone="primary"
            disabled={isAdding || !symbol}
            icon={<Plus size={14} />}
            onClick={() => onAdd(template, symbol)}
          >
            {t(isAdding ? 'strategyLab.starters.adding' : 'strategyLab.starters.add')}
          </Button>
        )}
      </div>
    </article>
  );
}

export function StarterStrategiesGrid(props: StarterStrategiesGridProps) {
  const { t } = useI18n();
  return (
    <>
      <p className="text-sm text-soft">{t('strategyLab.starters.intro')}</p>
      <div className="grid gap-3 sm:grid-cols-2 lg:grid-cols-3">
        {starterStrategies.map((template) => (
          <StarterCard key={template.key} template={template} {...props} />
        ))}
      </div>
    </>
  );
}
