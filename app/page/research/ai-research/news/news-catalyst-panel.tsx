/*
 * Shows a symbol's news catalysts, with a choice of AI provider and a refresh button. The result,
 * loading and error come from the news store, the provider from the stored choices. Refresh passes
 * both the provider and the company name to the store, whose update renders the panel again. Above
 * the news stands a setup card for the X session as long as its state is known and not connected.
 */
import { Newspaper } from 'lucide-react';
import { useNavigate } from 'react-router';
import type { NewsCatalystReply } from '../../../../shared/news-catalysts';
import { RealtimeNewsSetupCard } from '../../../ai-panels';
import { useI18n } from '../../../foundation/i18n';
import { useStore } from '../../../foundation/store';
import { Notice } from '../../../foundation/ui';
import { joinFacts } from '../parts/formatters';
import { Placeholder, RefreshButton, TabPanel, Tags } from '../parts/tab-panel';
import { AiProviderToggle } from '../parts/toggles';
import { choosePreference, type ResearchChoices } from '../state/choices';
import { newsProviders } from '../state/preferences';
import { NewsCatalystItem } from './news-catalyst-item';
import type { News } from './news-store';
import type { XSetup } from './use-x-setup';

/**
 * A reply without items is still a valid result: the summary, the risk flags and the footer stay,
 * and only the list gives way to a placeholder.
 */
function Catalysts({ result }: { result: NewsCatalystReply }) {
  return (
    <>
      {result.primaryCatalystSummary && <p className="text-lg">{result.primaryCatalystSummary}</p>}
      <Tags tags={result.riskFlags.map((flag) => `⚠ ${flag}`)} className="text-warn" />
      {result.items.length > 0 ? (
        <ul className="flex flex-col gap-2">
          {result.items.map((item) => (
            <NewsCatalystItem key={item.id} item={item} />
          ))}
        </ul>
      ) : (
        <Placeholder>No high-confidence catalysts found.</Placeholder>
      )}
      <footer className="text-sm text-muted">
        {joinFacts(result.tool, result.model, `fetched ${result.fetchedAtEt}`)}
        {result.cache.fromCache && ' (cache)'}
      </footer>
    </>
  );
}

interface NewsCatalystPanelProps {
  news: News;
  /**
   * Undefined until the snapshot has loaded; the news request then goes out without a name.
   */
  companyName: string | undefined;
  choices: ResearchChoices;
  /**
   * Its `setup` is null until the status has been loaded, and the card stays hidden until then, so
   * it doesn't flash up for users who are already connected.
   */
  xSetup: XSetup;
}

export function NewsCatalystPanel({ news, companyName, choices, xSetup }: NewsCatalystPanelProps) {
  const navigate = useNavigate();
  const { language, textDir } = useI18n();
  // The store keeps the last result when a refresh fails, so an error notice and older news can
  // appear together. The placeholder needs both to be absent.
  const { result, loading, error } = useStore(news.store);
  // Selects just the provider from the choices. The toggle writes it back through
  // `choosePreference` and is disabled during a load, so the provider shown stays the one being
  // asked.
  const provider = useStore(choices, (state) => state.newsProvider);
  return (
    <TabPanel
      icon={Newspaper}
      title="News & Catalysts"
      actions={
        <div className="flex gap-2">
          <AiProviderToggle
            options={newsProviders}
            value={provider}
            disabled={loading}
            onChange={(newsProvider) => choosePreference(choices, { newsProvider })}
          />
          <RefreshButton
            loading={loading}
            onRefresh={() => void news.loadNewsCatalysts(true, provider, companyName)}
          />
        </div>
      }
    >
      {xSetup.setup && xSetup.setup.state !== 'connected' && (
        // The only part of the page that uses the app's language.
        <div lang={language} dir={textDir}>
          <RealtimeNewsSetupCard
            compact
            setup={xSetup.setup}
            busy={xSetup.busy}
            error={xSetup.error}
            onConnect={(handles) => void xSetup.connectXNews(handles)}
            onOpenSettings={() => void navigate('/settings#news')}
          />
        </div>
      )}
      <Notice>{error}</Notice>
      {result && <Catalysts result={result} />}
      {!result && !error && (
        <Placeholder loading={loading}>
          {loading ? 'Searching for catalysts…' : 'Click Refresh to fetch recent catalysts.'}
        </Placeholder>
      )}
    </TabPanel>
  );
}
