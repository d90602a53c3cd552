/*
 * Shows a placeholder while help content loads or after loading has failed. Neither component
 * fetches or keeps state: the caller supplies the texts and the retry callback.
 */
import { RefreshCw, TriangleAlert } from 'lucide-react';
import { Button, EmptyState, Spinner } from '../../foundation/ui';
import type { HelpStrings } from '../strings';

// Both fill the modal's body, and keep their own height inside an article's pane.

export function HelpLoadingState({ label }: { label: string }) {
  return <Spinner label={label} className="w-full flex-1 flex-col justify-center py-12" />;
}

interface HelpErrorStateProps {
  strings: HelpStrings;
  message: string;
  onRetry: () => void;
}

/**
 * The message stays left to right even between Hebrew texts. It may wrap at any character, since a
 * load error can contain a long URL.
 */
export function HelpErrorState({ strings, message, onRetry }: HelpErrorStateProps) {
  return (
    <div role="alert" className="grid flex-1 place-content-center">
      <EmptyState
        icon={<TriangleAlert size={18} className="text-warn" />}
        title={strings.errorTitle}
        action={
          <Button icon={<RefreshCw size={14} />} onClick={onRetry}>
            {strings.retry}
          </Button>
        }
      >
        {strings.errorBody}
        <span dir="ltr" className="mt-2 block font-mono text-xs wrap-anywhere">
          {message}
        </span>
      </EmptyState>
    </div>
  );
}
