/*
 * Lays out the research page from the state held by two hooks. The header and the welcome view get
 * the same select callback, so picking a ticker in either takes one path into useResearch. While
 * there is no research, the welcome view stands where the symbol view would be.
 */
import { ResearchHeader } from './frame/research-header';
import { SymbolView } from './frame/symbol-view';
import { WelcomeView } from './frame/welcome-view';
import { useXSetup } from './news/use-x-setup';
import { useResearch } from './state/use-research';

/** Everything about one stock: quote, AI briefing, news, SEC figures and analyst targets. */
export function AiResearchPage() {
  const { research, choices, recentTickers, tab, setTab, selectResearchSymbol } = useResearch();
  // Called at page level, so it also runs while no symbol is open; its result reaches the symbol
  // view as a prop.
  const xSetup = useXSetup();
  return (
    <div
      lang="en"
      // Keeps English text left-to-right in a Hebrew workspace.
      dir="ltr"
      className="mx-auto flex min-h-full max-w-[1400px] flex-col gap-4 px-6 py-5"
    >
      <ResearchHeader
        symbol={research?.symbol ?? null}
        recentTickers={recentTickers}
        onSelect={selectResearchSymbol}
      />
      {research ? (
        <SymbolView
          research={research}
          choices={choices}
          xSetup={xSetup}
          tab={tab}
          onSelectTab={setTab}
        />
      ) : (
        <WelcomeView recentTickers={recentTickers} onSelect={selectResearchSymbol} />
      )}
    </div>
  );
}
