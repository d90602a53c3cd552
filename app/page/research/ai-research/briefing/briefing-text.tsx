import { Copy } from 'lucide-react';
import type {
  BriefingCitation,
  ResearchBriefingRecord,
} from '../../../../shared/research-briefings';
import { Button, copyText, ExternalLink, Notice } from '../../../foundation/ui';
import { joinFacts } from '../parts/formatters';
import { Section } from '../parts/tab-panel';
import { formatBriefingTime, formatWordCount } from './briefing-facts';
import { MarkdownView } from './markdown-view';

interface BriefingTextProps {
  /** Fields may be missing in a saved briefing. */
  record: Partial<ResearchBriefingRecord>;
  citations: BriefingCitation[];
}

/** A finished briefing with its sources and footer. */
export function BriefingText({ record, citations }: BriefingTextProps) {
  const { briefingMarkdown = '', generatedAt = null, provider, language, missingData } = record;
  return (
    <>
      <Notice tone="warn">
        {missingData?.length ? `Written without ${missingData.join(', ')}.` : null}
      </Notice>
      <MarkdownView text={briefingMarkdown} rtl={language === 'he'} />
      {citations.length > 0 && (
        <Section caption={`Sources (${citations.length})`}>
          <div className="flex flex-wrap gap-1.5">
            {citations.map(({ url, host, title }, index) => (
              <ExternalLink
                key={index}
                href={url}
                title={title}
                className="max-w-80 truncate rounded-sm bg-raised px-2 py-1 text-sm text-soft"
              >
                <span className="me-1.5 text-info">{host || 'source'}</span> {title}
              </ExternalLink>
            ))}
          </div>
        </Section>
      )}
      <footer className="flex items-center justify-between gap-3 border-t border-line pt-3 text-sm text-muted">
        {joinFacts(
          `Generated ${formatBriefingTime(generatedAt, 'numeric')} ET`,
          record.model,
          provider,
          language?.toUpperCase(),
          formatWordCount(record.wordCount ?? null),
        )}
        <Button
          size="small"
          icon={<Copy size={12} />}
          onClick={(event) => void copyText(briefingMarkdown, event.currentTarget)}
        >
          Copy markdown
        </Button>
      </footer>
    </>
  );
}
