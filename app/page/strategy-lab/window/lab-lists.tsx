import { FlaskConical } from 'lucide-react';
import type { ReactNode } from 'react';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Badge, EmptyState, Tabs } from '../../foundation/ui';
import { ErrorBox } from '../common/error-box';
import { StarterStrategiesGrid } from '../starters/starter-strategies-grid';
import { GettingStarted } from './getting-started';
import type { Lab } from './lab-store';
import { MyStrategiesGrid } from './my-strategies-grid';

/** The lab's two tabs: saved strategies and starters. */
export function LabLists({ lab, defaultSymbol }: { lab: Lab; defaultSymbol: string }) {
  const { t } = useI18n();
  const { store } = lab;
  const { strategies, loading, errorText, tab, addingKey, gettingStartedDismissed } =
    useStore(store);
  const isEmpty = strategies.length === 0;

  const frame = (content: ReactNode) => (
    <div className="flex flex-col gap-4 p-5">
      <ErrorBox text={errorText} />
      {(isEmpty || !gettingStartedDismissed) && (
        <GettingStarted
          onDismiss={isEmpty ? undefined : lab.dismissGettingStarted}
          onBrowse={tab === 'starters' ? undefined : () => store.set({ tab: 'starters' })}
        />
      )}
      {content}
    </div>
  );
  const mine =
    isEmpty && !loading ? (
      <EmptyState icon={<FlaskConical size={18} />} title={t('strategyLab.empty')}>
        {t('strategyLab.emptyHint')}
      </EmptyState>
    ) : (
      <MyStrategiesGrid
        strategies={strategies}
        onSelect={(selectedId) => store.set({ selectedId })}
      />
    );
  const starters = (
    <StarterStrategiesGrid
      strategies={strategies}
      busyKey={addingKey}
      defaultSymbol={defaultSymbol}
      onAdd={(template, symbol) => void lab.addStarter(template, symbol)}
    />
  );

  return (
    <Tabs
      // Extends over the dialog's padding, so that the tabs stay sticky while the list scrolls.
      className="-m-5 h-[calc(100%+2.5rem)]"
      label={t('strategyLab.title')}
      selected={tab}
      onSelect={(chosen) => store.set({ tab: chosen })}
      tabs={[
        {
          id: 'mine',
          label: (
            <>
              {t('strategyLab.tabs.mine')} <Badge>{strategies.length}</Badge>
            </>
          ),
          content: frame(mine),
        },
        { id: 'starters', label: t('strategyLab.tabs.starters'), content: frame(starters) },
      ]}
    />
  );
}
