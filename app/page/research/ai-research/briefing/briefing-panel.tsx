/*
 * Shows one symbol's briefing together with the controls that produce it. Two stores drive it: the
 * briefing's own store holds the record, progress and error, while the choices store holds the
 * provider, language and focus text. Controls write to the choices or call the briefing's methods,
 * and the results come back through the store subscriptions.
 */
import { History, Sparkles } from 'lucide-react';
import { AI_PROVIDER_IDS } from '../../../../shared/ai-providers';
import { useStore } from '../../../foundation/store';
import { Button, Notice, TextAreaField } from '../../../foundation/ui';
import { Placeholder, TabPanel } from '../parts/tab-panel';
import { AiProviderToggle, LanguageToggle } from '../parts/toggles';
import { choosePreference, type ResearchChoices } from '../state/choices';
import { BriefingProgress } from './briefing-progress';
import type { Briefing } from './briefing-store';
import { BriefingText } from './briefing-text';
import { BriefingHistoryDrawer } from './history-drawer';

/**
 * The count ignores surrounding spaces, so ' hi ' counts as 2, but the field keeps the text as
 * typed; trimming the value itself would swallow a space typed at the end.
 */
function FocusField(props: { text: string; disabled: boolean; onChange: (text: string) => void }) {
  return (
    <TextAreaField
      label={
        <span className="flex justify-between">
          Custom Focus
          <span className="font-normal text-muted tabular-nums">
            {props.text.trim().length} chars
          </span>
        </span>
      }
      rows={2}
      value={props.text}
      disabled={props.disabled}
      onChange={props.onChange}
      placeholder='Optional: focus the briefing (e.g., "lean on guidance vs consensus", "compare against TSM and SMH")'
      className="[&_textarea]:resize-y"
    />
  );
}

interface ResearchBriefingPanelProps {
  symbol: string;
  briefing: Briefing;
  choices: ResearchChoices;
}

export function ResearchBriefingPanel({ symbol, briefing, choices }: ResearchBriefingPanelProps) {
  const state = useStore(briefing.store);
  // The progress display prefers jobProvider to the chosen provider, because the toggle stays
  // usable during a job and may by then point to another one.
  const { record, citations, phase, jobProvider, error, historyOpen } = state;
  // Either state disables the focus field and the generate button and shows the progress; the
  // toggles and the history remain available.
  const loading = state.isWriting || state.isOpening;
  const { provider, language, focusText } = useStore(choices);
  // A record whose text is missing or blank counts as no briefing, so the button offers to
  // generate rather than regenerate.
  const shown = record?.briefingMarkdown?.trim() ? record : null;
  const generateLabel = shown ? 'Regenerate' : 'Generate Briefing';
  // A briefing already shown stays below the progress for as long as the store keeps its record.
  // The placeholder appears only when there is no briefing, no work under way and no error, so it
  // never competes with an error notice. The click handlers do not wait for the briefing's
  // methods; what those change is read from the store.
  return (
    <TabPanel
      icon={Sparkles}
      title="AI Research Briefing"
      subtitle={`Long-form, sourced briefing for ${symbol}`}
      actions={
        <div className="flex gap-2">
          <AiProviderToggle
            options={AI_PROVIDER_IDS}
            value={provider}
            onChange={(provider) => choosePreference(choices, { provider })}
          />
          <LanguageToggle
            value={language}
            onChange={(language) => choosePreference(choices, { language })}
          />
          <Button icon={<History size={14} />} onClick={() => void briefing.loadBriefingHistory()}>
            History
          </Button>
          <Button
            tone="primary"
            disabled={loading}
            onClick={() => void briefing.generateResearchBriefing()}
          >
            {loading ? 'Generating…' : generateLabel}
          </Button>
        </div>
      }
    >
      <FocusField
        text={focusText}
        disabled={loading}
        onChange={(focusText) => choices.set({ focusText })}
      />
      <Notice>{error}</Notice>
      <Notice tone="neutral">
        {state.isNewInHistory && 'The new briefing is finished. Open it from the history.'}
      </Notice>
      {!shown && !loading && !error && (
        <Placeholder>
          Generate a deep, sourced briefing combining recent web search with the live market
          context.
        </Placeholder>
      )}
      {loading && <BriefingProgress provider={jobProvider ?? provider} phase={phase} />}
      {shown && <BriefingText record={shown} citations={citations} />}
      {historyOpen && <BriefingHistoryDrawer symbol={symbol} briefing={briefing} />}
    </TabPanel>
  );
}
