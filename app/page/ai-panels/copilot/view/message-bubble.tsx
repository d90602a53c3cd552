import { memo, type ReactNode } from 'react';
import type { AiProviderId } from '../../../../shared/ai-providers';
import { detectTextDirection } from '../../../foundation/copilot';
import { useI18n } from '../../../foundation/i18n';
import { MarkdownMessage } from '../../../foundation/markdown';
import { classNames } from '../../../foundation/ui';
import { PriceActionChart } from '../../price-chart/price-action-chart';
import { AgentInstallCard } from '../agent/agent-install-card';
import { AlertDraftCard } from '../cards/alert-cards';
import { ImportOptions } from '../cards/import-options';
import {
  PortfolioCashDraftCard,
  PortfolioImportDraftCard,
  PortfolioRemoveDraftCard,
} from '../cards/portfolio-cards';
import { StrategyLabCard } from '../cards/strategy-lab-card';
import { useCopilot, useIsSending } from '../state/copilot';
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

function AssistantMessage({ content, chartRequest, ...cards }: CopilotChatMessage) {
  return (
    <AssistantFrame>
      <MarkdownMessage markdown={content} direction={detectTextDirection(content)} enableGlossary />
      {cards.strategyLabResult && <StrategyLabCard result={cards.strategyLabResult} />}
      {cards.importOptions && <ImportOptions />}
      {chartRequest && (
        <PriceActionChart
          symbol={chartRequest.symbol}
          initialTimeframe={chartRequest.timeframe}
          title={`${chartRequest.symbol} Price Action`}
          height={CHART_HEIGHT_PX}
          compact
        />
      )}
      {cards.portfolioImportDraft && (
        <PortfolioImportDraftCard draft={cards.portfolioImportDraft} />
      )}
      {cards.portfolioRemoveDraft && (
        <PortfolioRemoveDraftCard draft={cards.portfolioRemoveDraft} />
      )}
      {cards.portfolioCashDraft && <PortfolioCashDraftCard draft={cards.portfolioCashDraft} />}
      {cards.alertDraft && <AlertDraftCard draft={cards.alertDraft} />}
      {cards.installAgent && <InstallOffer agent={cards.installAgent} />}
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
