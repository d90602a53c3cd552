/*
 * Keeps the open state of the help center and shares it through a context, while the modal's code
 * arrives by dynamic import. The navigation state lives here rather than in the modal, so closing
 * the modal doesn't lose the reader's place.
 */
import { useCallback, useEffect, useMemo, useState, type ReactNode } from 'react';
import { HelpCenterContext } from '../foundation/help';
import { lazyPanel } from '../foundation/ui';
import { createHelpNavigation } from './center/navigation';

const HelpCenterModal = lazyPanel(
  async () => (await import('./center/help-center-modal')).HelpCenterModal,
);

/**
 * Shift isn't checked, because many keyboard layouts need it to type "?". In a text field the key
 * must still type its character.
 */
function isHelpKey({ key, defaultPrevented, metaKey, ctrlKey, altKey, target }: KeyboardEvent) {
  if (key !== '?' || defaultPrevented || metaKey || ctrlKey || altKey) return false;
  if (!(target instanceof HTMLElement)) return true;
  return !target.isContentEditable && !target.matches('input, textarea, select');
}

/** Provides the help center, also through the "?" key. Nothing is loaded before it first opens. */
export function HelpCenterProvider({ children }: { children: ReactNode }) {
  const [isOpen, setOpen] = useState(false);
  const [navigation] = useState(createHelpNavigation);

  const close = useCallback(() => setOpen(false), []);
  const open = useCallback(
    (articleId?: string) => {
      // Without an ID the last view stays.
      if (articleId) navigation.openArticle(articleId);
      setOpen(true);
    },
    [navigation],
  );

  useEffect(() => {
    const toggle = (event: KeyboardEvent) => {
      if (!isHelpKey(event)) return;
      event.preventDefault();
      // The listener is registered once, so it must not read `isOpen` directly: it would see the
      // first render's value forever.
      setOpen((wasOpen) => !wasOpen);
    };
    window.addEventListener('keydown', toggle);
    return () => window.removeEventListener('keydown', toggle);
  }, []);

  const helpCenter = useMemo(() => ({ isOpen, open, close }), [isOpen, open, close]);
  return (
    <HelpCenterContext value={helpCenter}>
      {children}
      {isOpen && <HelpCenterModal navigation={navigation} onClose={close} />}
    </HelpCenterContext>
  );
}
