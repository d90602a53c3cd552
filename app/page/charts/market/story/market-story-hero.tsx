/*
 * Renders the headline card of the market page, with the story's text in front of an animated
 * backdrop. The hero is localized once, and the visible words and the confidence box use that
 * copy, while the backdrop takes the regime from the untranslated hero. A status row above the
 * headline says when the story dates from, how it was written and whether the market has moved on
 * since. The two buttons only call back to the parent, which holds the state.
 */
import { RefreshCw, Sparkles } from 'lucide-react';
import { BidiText } from '../../../foundation/i18n';
import { Badge, Button, classNames } from '../../../foundation/ui';
import { CONFIDENCE_SEGMENTS } from '../model/hero';
import { ForwardButton } from '../panels/forward-button';
import { localizeHero, useMarketTexts } from '../texts/localize';
import type { MarketHero } from '../types';
import { RegimeBackdrop } from './regime-backdrop';

/**
 * The lower bounds are inclusive: 80 is 'text-gain', 65 a lighter green, 50 is 'text-warn', and 49
 * is 'text-loss'.
 */
function confidenceColor(confidence: number): string {
  if (confidence >= 80) return 'text-gain';
  if (confidence >= 65) return 'text-[#34e8a4]';
  return confidence >= 50 ? 'text-warn' : 'text-loss';
}

/**
 * Expects the localized hero, since confidenceLabel is printed as it stands. The bar lights the
 * segments whose index is below confidenceSegments, so 3 lights the first three. It is hidden from
 * screen readers because the number above already says the same.
 */
function Confidence({ hero }: { hero: MarketHero }) {
  const { strings } = useMarketTexts();
  return (
    <div className="w-44 shrink-0 rounded-md border border-line bg-page/60 p-4 text-center">
      <p className="text-sm text-muted">{strings.marketConfidence}</p>
      <p
        className={classNames(
          'figure mt-2 text-4xl font-semibold',
          confidenceColor(hero.confidence),
        )}
      >
        {hero.confidence}
      </p>
      <p className="mt-1 font-medium">{hero.confidenceLabel}</p>
      <div aria-hidden className="mt-3 flex gap-1">
        {Array.from({ length: CONFIDENCE_SEGMENTS }, (_, index) => (
          <span
            key={index}
            className={classNames(
              'h-1 flex-1 rounded-full',
              index < hero.confidenceSegments ? 'bg-gain' : 'bg-white/10',
            )}
          />
        ))}
      </div>
    </div>
  );
}

interface MarketStoryHeroProps {
  hero: MarketHero;
  asOfLabel: string | null;
  /** Whether the market has turned since the story was written. */
  isOutdated: boolean;
  /**
   * While 'researching', the text is marked as preliminary and the refresh button is hidden, so a
   * second refresh can't be started from here. 'ai' marks the text as written by AI, and 'none'
   * shows no badge.
   */
  aiStatus: 'researching' | 'ai' | 'none';
  /** Absent while a refresh isn't allowed. */
  onRefreshAi?: () => void;
  onExplore: () => void;
}

/**
 * The order of the layers matters: the backdrop comes first, then a gradient in the page's colour
 * that keeps the text legible, then the content. All are positioned, so later ones paint over
 * earlier ones. The gradient is mirrored for right-to-left pages, where the text starts on the
 * other side.
 */
export function MarketStoryHero({
  hero,
  asOfLabel,
  isOutdated,
  aiStatus,
  onRefreshAi,
  onExplore,
}: MarketStoryHeroProps) {
  const { strings, language } = useMarketTexts();
  // Each headline line is a block of its own, and the aria-label joins them with spaces so that
  // they are read as one heading. A confidence of 0 hides the confidence box altogether.
  const shown = localizeHero(hero, language);
  return (
    <section
      aria-label={strings.marketStory}
      className="relative overflow-clip rounded-md border border-line bg-card shadow-card"
    >
      <RegimeBackdrop regime={hero.regime} />
      <div className="absolute inset-0 bg-linear-to-r from-page/85 via-page/40 to-transparent rtl:bg-linear-to-l" />
      <div className="relative px-6 pt-4 pb-6">
        <div className="flex min-h-6 flex-wrap items-center gap-2 text-sm text-muted">
          <span className="font-medium text-soft">{strings.marketStory}</span>
          {asOfLabel && (
            <>
              •{' '}
              <BidiText as="span" className="tabular-nums">
                {asOfLabel}
              </BidiText>
            </>
          )}
          {aiStatus === 'researching' && (
            <Badge tone="info">
              <Sparkles size={11} aria-hidden className="me-1.5 inline animate-pulse" />
              {strings.aiPreliminary}
            </Badge>
          )}
          {aiStatus === 'ai' && <Badge tone="gain">{strings.aiWritten}</Badge>}
          {isOutdated && <Badge tone="warn">{strings.marketTurned}</Badge>}
          {onRefreshAi && aiStatus !== 'researching' && (
            <Button
              size="small"
              className="ms-auto"
              icon={<RefreshCw size={12} aria-hidden />}
              title={strings.refreshTitle}
              onClick={onRefreshAi}
            >
              {strings.refresh}
            </Button>
          )}
        </div>
        <div className="mt-3 flex flex-col gap-6 @xl:flex-row @xl:items-center">
          <div className="min-w-0 flex-1">
            <h2
              aria-label={shown.headline.join(' ')}
              className="text-2xl font-semibold tracking-tight @3xl:text-3xl"
            >
              {shown.headline.map((line, index) => (
                <BidiText as="span" key={index} className="block first:text-accent">
                  {line}
                </BidiText>
              ))}
            </h2>
            <div className="mt-3 mb-5 max-w-xl space-y-0.5 text-soft">
              {shown.narrative.map((sentence, index) => (
                <BidiText as="p" key={index}>
                  {sentence}
                </BidiText>
              ))}
            </div>
            <ForwardButton tone="primary" onClick={onExplore}>
              {strings.explore}
            </ForwardButton>
          </div>
          {shown.confidence > 0 && <Confidence hero={shown} />}
        </div>
      </div>
    </section>
  );
}
