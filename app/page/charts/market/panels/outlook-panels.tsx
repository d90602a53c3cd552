/** The story's outlook: risks and upcoming events. */
import { CalendarDays, TriangleAlert } from 'lucide-react';
import type { MarketCalendarItem, MarketRiskItem } from '../../../../shared/market-story';
import { BidiText } from '../../../foundation/i18n';
import { Badge, Panel, type Tone } from '../../../foundation/ui';
import { calendarTypeLabel, useMarketTexts } from '../texts/localize';

/**
 * Types outside this map, including ones added later, get the 'warn' tone from the fallback in
 * CalendarPanel.
 */
const calendarTones = new Map<string, Tone>([
  ['earnings', 'gain'],
  ['economic', 'info'],
]);

/**
 * Returns nothing for an empty list, so no heading stands over a blank panel. The index is the key
 * because titles may repeat; the rows hold no state, so reordering them does no harm.
 */
export function WhatToWatchPanel({ items }: { items: MarketRiskItem[] }) {
  const { label } = useMarketTexts();
  if (items.length === 0) return null;
  return (
    <Panel
      title={label('What to Watch')}
      actions={<TriangleAlert size={14} aria-hidden className="mx-2 text-warn" />}
      className="[&_h2]:text-warn"
    >
      <ul className="space-y-3">
        {items.map(({ title, detail }, index) => (
          <li key={index}>
            <BidiText as="p" className="font-semibold">
              {title}
            </BidiText>
            {detail && (
              <BidiText as="p" className="text-sm text-soft">
                {detail}
              </BidiText>
            )}
          </li>
        ))}
      </ul>
    </Panel>
  );
}

/**
 * Lists the events in the order received. The badge takes its tone from the raw item.type and its
 * text from calendarTypeLabel, so translating the label doesn't affect the colour. The timing line
 * is dropped when there is none.
 */
export function CalendarPanel({ items }: { items: MarketCalendarItem[] }) {
  // Must stay above the early return: React needs the same hooks on each render, and items can go
  // from empty to filled.
  const { strings, label, language } = useMarketTexts();
  if (items.length === 0) return null;
  return (
    <Panel
      title={label('On the Calendar')}
      actions={<CalendarDays size={14} aria-hidden className="mx-2 text-muted" />}
    >
      <ul className="space-y-3">
        {items.map((item, index) => (
          <li key={index} className="flex gap-2.5">
            <Badge tone={calendarTones.get(item.type) ?? 'warn'}>
              {calendarTypeLabel(item.type, language)}
            </Badge>
            <div>
              <BidiText as="p">{item.label}</BidiText>
              {item.timing && (
                <BidiText as="p" className="text-sm text-muted">
                  {item.timing}
                </BidiText>
              )}
            </div>
          </li>
        ))}
      </ul>
      <p className="mt-3 text-xs text-muted">{strings.inferredCalendar}</p>
    </Panel>
  );
}
