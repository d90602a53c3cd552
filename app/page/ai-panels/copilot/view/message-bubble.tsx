import { memo, type ReactNode } from 'react';
import type { AiProviderId } from '../../../../shared/ai-providers';
import type { CopilotCard } from '../../../../shared/copilot-messages';
import { detectTextDirection, useI18n } from '../../../foundation/i18n';
import { MarkdownMessage } from '../../../foundation/markdown';
import { classNames } from '../../../foundation/ui';
import { PriceActionChart } from '../../price-chart/price-action-chart';
import { AgentInstallCard } from '../agent/agent-install-card';
import { AlertDraftCard } from '../cards/alert-cards';
import { CardBoundary } from '../cards/card-boundary';
import { ImportOptions } from '../cards/import-options';
import {
  PortfolioCashDraftCard,
  PortfolioImportDraftCard,
  PortfolioRemoveDraftCard,
} from '../cards/portfolio-cards';
import { StrategyLabCard } from '../cards/strategy-lab-card';
import { StrategyRunCard } from '../cards/strategy-run-card';
import { useCopilot, useIsSending } from '../state/copilot';
import { dropDraft, isDraftCard } from '../state/drafts';
import { retryLastUserMessage } from '../state/send-message';
import type { CopilotChatMessage } from '../types';
import { CopyMessageButton } from './copy-message-button';

const CHART_HEIGHT_PX = 300;

export const AssistantFrame = ({ children }: { children: ReactNode }) => (
  <div className="w-[92%] space-y-2.5 rounded-md rounded-tl-xs bg-raised px-3 py-2.5">
    {children}
  </div>
);

function InstallOffer({ agent }: { agent: AiProviderId }) {
  const copilot = useCopilot();
  return (
    <AgentInstallCard
      agent={agent}
      onRetry={() => void retryLastUserMessage(copilot)}
      retryDisabled={useIsSending()}
    />
  );
}

function AnswerCard({ card }: { card: CopilotCard }) {
  switch (card.type) {
    case 'alertDraft':
      return <AlertDraftCard draft={card.draft} />;
    case 'portfolioImportDraft':
      return <PortfolioImportDraftCard draft={card.draft} />;
    case 'portfolioRemoveDraft':
      return <PortfolioRemoveDraftCard draft={card.draft} />;
    case 'portfolioCashDraft':
      return <PortfolioCashDraftCard draft={card.draft} />;
    case 'strategyRunDraft':
      return <StrategyRunCard draft={card.draft} />;
    case 'strategyLabResult':
      return <StrategyLabCard result={card.result} />;
    case 'chartRequest':
      return (
        <PriceActionChart
          symbol={card.request.symbol}
          initialTimeframe={card.request.timeframe}
          title={`${card.request.symbol} Price Action`}
          height={CHART_HEIGHT_PX}
          compact
        />
      );
  }
}

function AssistantMessage({ content, cards, importOptions, installAgent }: CopilotChatMessage) {
  const copilot = useCopilot();
  return (
    <AssistantFrame>
      <MarkdownMessage markdown={content} direction={detectTextDirection(content)} />
      {importOptions && <ImportOptions />}
      {cards?.map((card, index) => (
        <CardBoundary
          key={index}
          onFailure={() => isDraftCard(card) && dropDraft(copilot, card.draft)}
        >
          <AnswerCard card={card} />
        </CardBoundary>
      ))}
      {installAgent && <InstallOffer agent={installAgent} />}
    </AssistantFrame>
  );
}

function UserMessage({ content, imagePreviewUrl }: CopilotChatMessage) {
  const { t } = useI18n();
  return (
    <div className="max-w-[92%] space-y-2 rounded-md rounded-tr-xs border border-accent/20 bg-accent/10 px-3 py-2">
      {imagePreviewUrl && (
        <img
          src={imagePreviewUrl}
          alt={t('copilot.import.imageMessage')}
          draggable={false}
          className="max-h-48 rounded-sm"
        />
      )}
      <p dir={detectTextDirection(content)} className="wrap-anywhere whitespace-pre-wrap">
        {content}
      </p>
    </div>
  );
}

/** Memoized: a streaming answer must not re-render the messages before it. */
export const CopilotMessageBubble = memo(function CopilotMessageBubble({
  message,
}: {
  message: CopilotChatMessage;
}) {
  const isUser = message.role === 'user';
  return (
    <article className={classNames('group flex flex-col', isUser ? 'items-end' : 'items-start')}>
      {isUser ? <UserMessage {...message} /> : <AssistantMessage {...message} />}
      <CopyMessageButton content={message.content} />
    </article>
  );
});
