import { Play, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { buildSettings } from '../../foundation/build-settings';
import { useI18n } from '../../foundation/i18n';
import { endFirstVideoOffer, isFirstVideoOffered } from '../../foundation/onboarding';
import { Button, Dialog, IconButton } from '../../foundation/ui';

/** Lets the user see the workspace first. */
const OFFER_DELAY_MS = 7_000;

function Offer({ onOpen, onDismiss }: { onOpen: () => void; onDismiss: () => void }) {
  const { t } = useI18n();
  return (
    <section
      aria-label={t('watchlist.getStartedVideo.title')}
      className="fixed bottom-5 left-5 z-40 w-[min(360px,100vw-40px)] overflow-clip rounded-md border border-line-strong bg-float shadow-float transition-[opacity,translate] duration-300 ease-settle starting:translate-y-3 starting:opacity-0"
    >
      <button
        type="button"
        aria-label={t('watchlist.getStartedVideo.open')}
        onClick={onOpen}
        className="group block w-full text-start -outline-offset-2"
      >
        <span className="relative block aspect-video">
          <img
            src="/nimbrel-youtube-thumbnail.png"
            alt=""
            draggable={false}
            className="size-full object-cover"
          />
          <span className="absolute inset-0 m-auto grid size-14 place-items-center rounded-full bg-bar/75 text-accent transition-transform group-hover:scale-106">
            <Play size={22} fill="currentColor" className="ms-0.5" />
          </span>
        </span>
        <span className="block px-4 py-3">
          <span className="block text-lg font-semibold">
            {t('watchlist.getStartedVideo.title')}
          </span>
          <span className="block text-soft">{t('watchlist.getStartedVideo.promptBody')}</span>
          <span className="mt-2 inline-block rounded-full bg-accent/12 px-3 py-1 text-sm font-medium text-accent">
            {t('watchlist.getStartedVideo.open')}
          </span>
        </span>
      </button>
      <IconButton
        size="small"
        tone="plain"
        label={t('watchlist.getStartedVideo.dismissPrompt')}
        onClick={onDismiss}
        className="absolute end-2 top-2"
      >
        <X size={14} />
      </IconButton>
    </section>
  );
}

/** Offers a video about the workspace, once after the first setup. */
export function GetStartedVideo() {
  const { t } = useI18n();
  const video = buildSettings.getStartedVideo;
  const [shown, setShown] = useState<'nothing' | 'offer' | 'video'>('nothing');

  useEffect(() => {
    if (!video || !isFirstVideoOffered()) return;
    const timer = setTimeout(() => {
      endFirstVideoOffer();
      setShown('offer');
    }, OFFER_DELAY_MS);
    return () => clearTimeout(timer);
  }, [video]);

  if (shown === 'offer') {
    return <Offer onOpen={() => setShown('video')} onDismiss={() => setShown('nothing')} />;
  }
  if (shown === 'nothing') return null;
  const close = () => setShown('nothing');
  return (
    <Dialog
      title={t('watchlist.getStartedVideo.title')}
      closeLabel={t('watchlist.getStartedVideo.close')}
      onClose={close}
      closedBy="closerequest"
      width="large"
      footer={
        <Button tone="primary" onClick={close}>
          {t('watchlist.getStartedVideo.done')}
        </Button>
      }
    >
      <iframe
        src={video}
        title={t('watchlist.getStartedVideo.title')}
        allow="accelerometer; autoplay; clipboard-write; encrypted-media; gyroscope; picture-in-picture; web-share"
        allowFullScreen
        className="aspect-video w-full rounded-sm bg-bar"
      />
    </Dialog>
  );
}
