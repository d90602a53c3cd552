import { Search, X } from 'lucide-react';
import { useI18n } from '../../foundation/i18n';
import { Badge, Button } from '../../foundation/ui';

export function MatchCount({ matches }: { matches: number }) {
  const { t } = useI18n();
  return (
    <Badge tone={matches > 0 ? 'accent' : 'closed'}>
      {`${matches} ${t(matches === 1 ? 'common.match' : 'common.matches')}`}
    </Badge>
  );
}

interface SearchBoxProps {
  text: string;
  /** Null without a search. */
  matches: number | null;
  onChange: (text: string) => void;
}

export function SearchBox({ text, matches, onChange }: SearchBoxProps) {
  const { t } = useI18n();
  return (
    <search className="flex h-10 items-center gap-2.5 rounded-md border border-line-strong bg-card ps-3.5 pe-2 transition-colors focus-within:border-info">
      <Search size={14} className="shrink-0 text-muted" />
      <input
        value={text}
        aria-label={t('settings.searchPlaceholder')}
        placeholder={t('settings.searchPlaceholder')}
        spellCheck={false}
        onChange={(event) => onChange(event.target.value)}
        className="h-full min-w-0 flex-1 outline-none placeholder:text-muted"
      />
      {matches !== null && (
        <>
          <MatchCount matches={matches} />
          <Button
            tone="quiet"
            size="small"
            icon={<X size={12} />}
            title={t('common.clear')}
            onClick={() => onChange('')}
          >
            {t('common.clear')}
          </Button>
        </>
      )}
    </search>
  );
}
