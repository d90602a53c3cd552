import { CornerDownRight } from 'lucide-react';
import type { StockAnalysis } from '../../../shared/stock-analysis';
import { useI18n } from '../../foundation/i18n';
import { Prose } from '../parts/prose';
import { AnalysisCard } from './analysis-card';

export function MarketContextCard({ summary, factors }: StockAnalysis['marketContext']) {
  const { t } = useI18n();
  return (
    <AnalysisCard section="marketContext" tone="violet">
      <p>
        <Prose text={summary || t('stockAnalysis.marketContext.empty')} />
      </p>
      <ul className="flex flex-wrap gap-1.5 empty:hidden">
        {factors.map((factor, index) => (
          <li key={index} className="rounded-sm bg-white/5 px-2 py-1 text-sm text-soft">
            <Prose text={factor} />{' '}
          </li>
        ))}
      </ul>
    </AnalysisCard>
  );
}

interface FollowUpsCardProps {
  questions: readonly string[];
  onAsk: (question: string) => void;
}

export function FollowUpsCard({ questions, onAsk }: FollowUpsCardProps) {
  if (questions.length === 0) return null;
  return (
    <AnalysisCard section="followUps" tone="violet">
      {questions.map((question, index) => (
        <button
          key={index}
          type="button"
          onClick={() => onAsk(question)}
          className="flex gap-2 rounded-sm bg-white/3 px-3 py-2 text-start text-sm text-soft transition-colors hover:bg-white/6 hover:text-ink"
        >
          <CornerDownRight
            size={13}
            aria-hidden
            className="mt-0.5 shrink-0 text-muted rtl:-scale-x-100"
          />
          <Prose text={question} />{' '}
        </button>
      ))}
    </AnalysisCard>
  );
}
