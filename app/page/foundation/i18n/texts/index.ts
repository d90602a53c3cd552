import { codedTexts } from '../../../../shared/coded-texts';
import { settingTexts } from '../../../../shared/setting-texts';
import { starterTexts } from '../../../../shared/starter-texts';
import { aiDirectionTexts } from './ai-direction';
import { briefingTexts } from './briefing';
import { commonTexts } from './common';
import { copilotTexts } from './copilot';
import { layoutTexts } from './layout';
import { onboardingTexts } from './onboarding';
import { onboardingSetupTexts } from './onboarding-setup';
import { portfolioTexts } from './portfolio';
import { realtimeNewsTexts } from './realtime-news';
import { settingsTexts } from './settings';
import { settingsFieldTexts } from './settings-fields';
import { stockAnalysisTexts } from './stock-analysis';
import { strategyLabTexts } from './strategy-lab';
import { strategySignalsTexts } from './strategy-signals';
import { tradingOrdersTexts } from './trading-orders';
import { watchlistTexts } from './watchlist';
import { watchlistSnapshotTexts } from './watchlist-snapshot';

/** Every text of the workspace by its key, in English and Hebrew. */
export const texts = {
  ...codedTexts,
  ...commonTexts,
  ...layoutTexts,
  ...onboardingTexts,
  ...onboardingSetupTexts,
  ...watchlistTexts,
  ...watchlistSnapshotTexts,
  ...portfolioTexts,
  ...tradingOrdersTexts,
  ...strategyLabTexts,
  ...starterTexts,
  ...strategySignalsTexts,
  ...aiDirectionTexts,
  ...stockAnalysisTexts,
  ...copilotTexts,
  ...briefingTexts,
  ...realtimeNewsTexts,
  ...settingsTexts,
  ...settingsFieldTexts,
  ...settingTexts,
};
