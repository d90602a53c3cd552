import { History, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { listConversationSummaries, type ConversationSummary } from '../../../foundation/copilot';
import { localDateString } from '../../../foundation/format';
import { useI18n, type Language } from '../../../foundation/i18n';
import { classNames, IconButton, Popover } from '../../../foundation/ui';
import { deleteConversation, openConversation } from '../state/conversation';
import { useChat, useCopilot } from '../state/copilot';

/** The time of day for today, else the day and month. */
function formatUpdateTime(updatedAt: string, language: Language): string {
  const date = new Date(updatedAt);
  if (Number.isNaN(date.getTime())) return '';
  return date.toLocaleString(
    language === 'he' ? 'he-IL' : 'en-GB',
    localDateString(date) === localDateString()
      ? { hour: '2-digit', minute: '2-digit' }
      : { day: 'numeric', month: 'short' },
  );
}

interface RowProps {
  summary: ConversationSummary;
  onOpen: () => void;
  onDelete: () => void;
}

function ConversationHistoryRow({ summary, onOpen, onDelete }: RowProps) {
  const { t, language } = useI18n();
  const isOpen = useChat((state) => state.conversationId === summary.id);
  return (
    <li
      className={classNames(
        'flex items-center rounded-xs pe-1',
        isOpen ? 'bg-accent/12' : 'hover:bg-white/6',
      )}
    >
      <button
        type="button"
        aria-current={isOpen}
        onClick={onOpen}
        className="flex h-8 min-w-0 flex-1 items-center justify-between gap-2 px-2 -outline-offset-2"
      >
        <bdi className="truncate">{summary.title || t('copilot.history.untitled')}</bdi>
        <span className="shrink-0 text-xs text-muted tabular-nums">
          {formatUpdateTime(summary.updatedAt, language)}
        </span>
      </button>
      <IconButton size="small" label={t('copilot.history.delete')} onClick={onDelete}>
        <Trash2 size={13} />
      </IconButton>
    </li>
  );
}

function HistoryList({ onClose }: { onClose: () => void }) {
  const { t } = useI18n();
  const copilot = useCopilot();
  const [summaries, setSummaries] = useState(listConversationSummaries);
  const refresh = () => setSummaries(listConversationSummaries());
  return (
    <>
      <h3 className="border-b border-line px-3 py-2 font-semibold">{t('copilot.history.title')}</h3>
      {summaries.length === 0 ? (
        <p className="p-4 text-center text-muted">{t('copilot.history.empty')}</p>
      ) : (
        <ul className="max-h-80 overflow-y-auto p-1">
          {summaries.map((summary) => (
            <ConversationHistoryRow
              key={summary.id}
              summary={summary}
              onOpen={() => (openConversation(copilot, summary.id) ? onClose() : refresh())}
              onDelete={() => {
                deleteConversation(copilot, summary.id);
                refresh();
              }}
            />
          ))}
        </ul>
      )}
    </>
  );
}

export function HistoryButton() {
  const { t } = useI18n();
  const label = t('copilot.history.title');
  return (
    <Popover
      label={label}
      className="w-72 [position-area:self-block-end_span-self-inline-start]!"
      opener={(opener) => (
        <IconButton {...opener} label={label} className="aria-expanded:bg-white/8">
          <History size={16} />
        </IconButton>
      )}
    >
      {(close) => <HistoryList onClose={close} />}
    </Popover>
  );
}
