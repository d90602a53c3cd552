/*
 * Tells how many scan results are ready and offers the button that leads on to the scanner. A
 * positive count decides the text by itself; loading matters just while the count is 0, where it
 * chooses between the waiting text and the invitation to open the scanner. The button stays usable
 * in all these states.
 */
import { Sparkles } from 'lucide-react';
import { localeForLanguage } from '../../../foundation/i18n';
import { useMarketTexts } from '../texts/localize';
import { ForwardButton } from './forward-button';

interface ScannerHandoffBannerProps {
  count: number;
  loading: boolean;
  onContinue: () => void;
}

export function ScannerHandoffBanner({ count, loading, onContinue }: ScannerHandoffBannerProps) {
  const { strings, language } = useMarketTexts();
  // The number is formatted for the page's language and the suffix follows it. A count of 1 has
  // its own sentence, since the suffix is worded for several.
  const several = `${count.toLocaleString(localeForLanguage(language))} ${strings.handoffReadySuffix}`;
  const ready = count === 1 ? strings.handoffOneReady : several;
  const waiting = loading ? strings.handoffLoading : strings.handoffOpenScanner;
  return (
    <div className="flex items-center gap-4 rounded-md border border-accent/20 bg-accent/6 p-4">
      <Sparkles size={20} aria-hidden className="shrink-0 text-accent" />
      <div className="flex-1">
        <p className="font-semibold">{count > 0 ? ready : waiting}</p>
        <p className="text-sm text-soft">
          {count > 0 ? strings.handoffRefine : strings.handoffFallback}
        </p>
      </div>
      <ForwardButton tone="primary" onClick={onContinue}>
        {strings.continueToScanner}
      </ForwardButton>
    </div>
  );
}
