/*
 * Shows the store's notices as a stack of toasts, all with the same duration. A toast reports its
 * own dismissal, and the notice is then removed from the store by its id.
 */
import { useStore } from '../../foundation/store';
import { Toast, ToastStack } from '../../foundation/ui';
import { NOTICE_DURATION_MS } from './config';
import type { ScannerStore } from './scanner-store';
import { useScannerStrings } from './strings';

export function Notices({ store }: { store: ScannerStore }) {
  const strings = useScannerStrings();
  const notices = useStore(store, (state) => state.notices);
  // Filters the list as it is at the moment of the call, so notices added since the last render
  // aren't lost.
  const dismiss = (id: number) =>
    store.set((state) => ({ notices: state.notices.filter((notice) => notice.id !== id) }));
  return (
    <ToastStack label={strings.notices}>
      {notices.map(({ id, message, tone }) => (
        <Toast
          key={id}
          tone={tone}
          title={message}
          durationMs={NOTICE_DURATION_MS}
          dismissLabel={strings.dismiss}
          onDismiss={() => dismiss(id)}
        />
      ))}
    </ToastStack>
  );
}
