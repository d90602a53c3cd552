import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { AiProviderId } from '../../../../shared/ai-providers';
import type { MarketStoryReply } from '../../../../shared/market-story';
import { apiHttp } from '../../../foundation/api';
import { useI18n, type Language } from '../../../foundation/i18n';
import { createLogger } from '../../../foundation/logger';
import type { MarketStoryContext } from './story-context';

const logger = createLogger('MarketStory');

interface MarketStoryOptions {
  /** Whether the page has the data for the automatic request. */
  isReady: boolean;
  provider: AiProviderId;
  buildContext: () => MarketStoryContext;
}

/** The AI-written story. A failed request keeps the previous one, and isn't retried. */
export function useMarketStory({ isReady, provider, buildContext }: MarketStoryOptions) {
  const { language } = useI18n();
  const [pack, setPack] = useState<MarketStoryReply | null>(null);
  const [pendingCount, setPendingCount] = useState(0);
  /** Null after unmount. */
  const pageLanguage = useRef<Language | null>(null);
  const isArmed = useRef(true);

  async function requestMarketStory(forceRefresh: boolean): Promise<void> {
    setPendingCount((count) => count + 1);
    try {
      const reply = await apiHttp.post<MarketStoryReply>('/api/ai/market-story', {
        context: buildContext(),
        provider,
        forceRefresh,
        cacheOnly: false,
        language,
      });
      if (reply.success && reply.story && pageLanguage.current === language) setPack(reply);
    } catch (error) {
      logger.error('Error loading market story:', error);
    } finally {
      setPendingCount((count) => count - 1);
    }
  }

  useEffect(() => {
    pageLanguage.current = language;
    return () => {
      pageLanguage.current = null;
      isArmed.current = true;
      setPack(null);
    };
  }, [language]);

  // A change of language alone doesn't start an agent run; it only allows the next automatic one.
  const requestIfArmed = useEffectEvent(() => {
    if (!isArmed.current) return;
    isArmed.current = false;
    void requestMarketStory(false);
  });
  useEffect(() => {
    if (isReady) requestIfArmed();
  }, [isReady]);

  return { pack, researching: pendingCount > 0, refresh: () => void requestMarketStory(true) };
}
