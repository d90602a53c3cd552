import { TriangleAlert, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { MarketStatusReply } from '../../../shared/market-status';
import { apiHttp } from '../api';
import { BidiText, useI18n } from '../i18n';
import { IconButton } from '../ui';

/** The market's date on which the user put the banner away. It lasts as long as the window. */
const dismissedKey = 'nimbrel.marketClosedBanner.dismissed';

function readDismissedDate(): string | null {
  try {
    return sessionStorage.getItem(dismissedKey);
  } catch {
    return null;
  }
}

function storeDismissedDate(date: string): void {
  try {
    sessionStorage.setItem(dismissedKey, date);
  } catch {
    // Then it comes back when the page is loaded again.
  }
}

/** Why quotes stand still or orders don't fill, on days without trading or with less of it. */
export function MarketClosedBanner() {
  const { t } = useI18n();
  const [status, setStatus] = useState<MarketStatusReply | null>(null);

  useEffect(() => {
    const unmounted = new AbortController();
    apiHttp.get<MarketStatusReply>('/api/market-status', { signal: unmounted.signal }).then(
      (reply) => {
        if (reply.date !== readDismissedDate()) setStatus(reply);
      },
      // Without an answer nothing is claimed.
      () => undefined,
    );
    return () => unmounted.abort();
  }, []);

  if (!status?.closed && !status?.earlyClose) return null;
  const { date, earlyClose } = status;
  const reason = status.reason ?? '';

  function describe(): string {
    if (earlyClose) return t('layout.marketClosed.earlyClose', { reason });
    return reason ? t('layout.marketClosed.reason', { reason }) : t('layout.marketClosed.title');
  }

  return (
    <div
      role="status"
      className="flex h-8 shrink-0 items-center justify-center gap-2.5 overflow-clip border-b border-line bg-caution/8 px-2 transition-[height] duration-300 ease-settle starting:h-0"
    >
      <TriangleAlert size={14} aria-hidden className="shrink-0 text-caution" />
      <BidiText as="span" className="truncate">
        {describe()}
      </BidiText>
      <IconButton
        size="small"
        label={t('layout.marketClosed.dismiss')}
        onClick={() => {
          storeDismissedDate(date);
          setStatus(null);
        }}
      >
        <X size={14} />
      </IconButton>
    </div>
  );
}
