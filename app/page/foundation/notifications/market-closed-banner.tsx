import { TriangleAlert, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { MarketStatusReply } from '../../../shared/market-status';
import { etDateOf } from '../../../shared/market-time';
import { isTradingDay, marketEarlyClose } from '../../../shared/trading-calendar';
import { apiHttp } from '../api';
import { BidiText, useI18n } from '../i18n';
import { readStoredText, writeStoredText } from '../store';
import { IconButton } from '../ui';

/** The ET date on which the user dismissed the banner. Kept in session storage. */
const dismissedKey = 'nimbrel.marketClosedBanner.dismissed';

const readDismissedDate = () => readStoredText(dismissedKey, 'session');
const storeDismissedDate = (date: string) => writeStoredText(dismissedKey, date, 'session');

/** The calendar's prediction until the server replies, which also knows unscheduled closures. */
function expectsBanner(): boolean {
  const today = etDateOf(new Date()) ?? '';
  return (
    today !== readDismissedDate() && (!isTradingDay(today) || marketEarlyClose(today) !== null)
  );
}

/** Explains frozen quotes and unfilled orders on market holidays and early closes. */
export function MarketClosedBanner() {
  const { t } = useI18n();
  const [status, setStatus] = useState<MarketStatusReply | null>(null);
  /** Reserves the space until the reply arrives, so that the screen below doesn't jump. */
  const [expected, setExpected] = useState(expectsBanner);

  useEffect(() => {
    const unmounted = new AbortController();
    const { signal } = unmounted;
    apiHttp.get<MarketStatusReply>('/api/market-status', { signal }).then(
      (reply) => {
        if (reply.date !== readDismissedDate()) setStatus(reply);
        setExpected(false);
      },
      // Without a reply, no banner is shown.
      () => {
        if (!signal.aborted) setExpected(false);
      },
    );
    return () => unmounted.abort();
  }, []);

  function describe(): string | null {
    if (!status?.closed && !status?.earlyClose) return null;
    const reason =
      status.reason === 'Weekend' ? t('layout.marketClosed.weekend') : (status.reason ?? '');
    if (status.earlyClose) return t('layout.marketClosed.earlyClose', { reason });
    return reason ? t('layout.marketClosed.reason', { reason }) : t('layout.marketClosed.title');
  }
  function dismiss() {
    if (status) storeDismissedDate(status.date);
    setStatus(null);
  }

  const text = describe();
  if (!text && !expected) return null;
  return (
    <div
      role="status"
      className="flex h-8 shrink-0 items-center justify-center gap-2.5 border-b border-line bg-caution/8 px-2"
    >
      {text && (
        <>
          <TriangleAlert size={14} aria-hidden className="shrink-0 text-caution" />
          <BidiText as="span" className="truncate">
            {text}
          </BidiText>
          <IconButton size="small" label={t('common.dismiss')} onClick={dismiss}>
            <X size={14} />
          </IconButton>
        </>
      )}
    </div>
  );
}
