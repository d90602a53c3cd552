import type { ResearchBriefingSummary } from '../../../../shared/research-briefings';
import { detectTextDirection } from '../../../foundation/i18n';
import { useStore } from '../../../foundation/store';
import { Badge, Dialog, Notice } from '../../../foundation/ui';
import { joinFacts } from '../parts/formatters';
import { Placeholder } from '../parts/tab-panel';
import { formatBriefingTime, formatWordCount } from './briefing-facts';
import type { Briefing } from './briefing-store';

interface HistoryItemProps {
  item: ResearchBriefingSummary;
  isSelected: boolean;
  onOpen: () => void;
}

function HistoryItem({ item, isSelected, onOpen }: HistoryItemProps) {
  return (
    <button
      type="button"
      aria-current={isSelected}
      onClick={onOpen}
      className="mb-2 grid w-full grid-cols-1 gap-1 rounded-sm border border-line bg-raised px-3 py-2.5 text-start transition-colors hover:bg-track aria-[current=true]:border-accent/40"
    >
      <span className="flex justify-between font-medium tabular-nums">
        {formatBriefingTime(item.generatedAt)}
        {item.provider && <Badge>{item.provider.toUpperCase()}</Badge>}
      </span>
      <span className="text-sm text-muted">
        {joinFacts(item.model, item.language?.toUpperCase(), formatWordCount(item.wordCount))}
      </span>
      {item.customText && (
        <span dir={detectTextDirection(item.customText)} className="truncate text-sm text-soft">
          “{item.customText}”
        </span>
      )}
    </button>
  );
}

export function BriefingHistoryDrawer(props: { symbol: string; briefing: Briefing }) {
  const { symbol, briefing } = props;
  const { historyItems, historyLoading, historyError, selectedId } = useStore(briefing.store);

  function renderBody() {
    if (historyLoading) return <Placeholder loading>Loading history…</Placeholder>;
    if (historyError) return <Notice>{historyError}</Notice>;
    if (historyItems.length === 0) {
      return <Placeholder>No saved briefings yet. Generate one to start a history.</Placeholder>;
    }
    return historyItems.map((item) => (
      <HistoryItem
        key={item.id}
        item={item}
        isSelected={item.id === selectedId}
        onOpen={() => void briefing.openSavedBriefing(item.id)}
      />
    ));
  }

  return (
    <Dialog
      width="drawer"
      title={joinFacts('Briefing History', symbol)}
      closeLabel="Close"
      onClose={briefing.closeHistory}
    >
      {renderBody()}
    </Dialog>
  );
}
