/*
 * Shows the AI Read section of the detail window from the state and callback that `useAiRead`
 * returns. It keeps no state of its own: the button and the retry call the same `onRun`, and the
 * result comes back as new props. An error, an older analysis and a running request can overlap,
 * so each part has its own condition.
 */
import { Sparkles } from 'lucide-react';
import { WrittenText } from '../../../foundation/i18n';
import { Button, Panel, Spinner } from '../../../foundation/ui';
import { useScannerStrings } from '../strings';
import type { AiRead } from './ai-reads';
import { AnalysisView } from './analysis-view';

export function AiReadPanel({ loading, error, analysis, cachedAtLabel, onRun }: AiRead) {
  const strings = useScannerStrings();
  // One button serves the first run and later refreshes. It's primary until there's an analysis,
  // then plain, and the loading label wins over both.
  const button = (
    <Button
      size="small"
      tone={analysis ? 'plain' : 'primary'}
      busy={loading}
      icon={<Sparkles size={12} aria-hidden />}
      onClick={onRun}
    >
      {loading ? strings.analyzing : analysis ? strings.refresh : strings.analyze}
    </Button>
  );
  // The spinner and the hint need a missing analysis, so a refresh keeps the old text readable
  // while it runs.
  return (
    <Panel title={strings.aiRead} note={cachedAtLabel && `· ${cachedAtLabel}`} actions={button}>
      {/* Also shown above an older analysis, so that it isn't mistaken for the new one. */}
      {error && (
        <div
          role="alert"
          className="flex items-center justify-between gap-3 text-loss not-last:mb-4"
        >
          <WrittenText>{error}</WrittenText>
          <Button size="small" onClick={onRun}>
            {strings.retry}
          </Button>
        </div>
      )}
      {analysis && <AnalysisView analysis={analysis} />}
      {!analysis && loading && <Spinner label={strings.aiLoading} />}
      {!analysis && !loading && !error && (
        <p className="text-muted">
          {strings.clickAnalyze} <strong className="font-medium text-ink">{strings.analyze}</strong>{' '}
          {strings.clickAnalyzeTail}
        </p>
      )}
    </Panel>
  );
}
