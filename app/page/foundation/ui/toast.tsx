import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react';
import { useEffect, useEffectEvent, useState, type ReactNode } from 'react';
import { classNames } from './class-names';
import { IconButton } from './icon-button';
import { toneText } from './tones';

const icons = { gain: CircleCheck, info: Info, warn: TriangleAlert, loss: CircleAlert };

interface ToastProps {
  tone?: keyof typeof icons;
  title: string;
  dismissLabel: string;
  onDismiss: () => void;
  /** Auto-dismisses after this time, except while hovered or focused. */
  durationMs?: number;
}

export function Toast({ tone = 'info', title, dismissLabel, onDismiss, durationMs }: ToastProps) {
  const [isPaused, setIsPaused] = useState(false);
  const Icon = icons[tone];

  // A new callback on each render of the owner must not restart the timer.
  const dismiss = useEffectEvent(onDismiss);
  useEffect(() => {
    if (!durationMs || isPaused) return;
    const timer = setTimeout(() => dismiss(), durationMs);
    return () => clearTimeout(timer);
  }, [durationMs, isPaused]);

  return (
    <div
      role={tone === 'loss' ? 'alert' : 'status'}
      onPointerEnter={() => setIsPaused(true)}
      onPointerLeave={() => setIsPaused(false)}
      onFocus={() => setIsPaused(true)}
      onBlur={() => setIsPaused(false)}
      className="pointer-events-auto lang-text flex gap-3 rounded-md border border-line-strong bg-float p-3 shadow-float transition-[opacity,translate] duration-200 ease-settle starting:translate-y-2 starting:opacity-0"
    >
      <Icon size={16} aria-hidden className={classNames('mt-0.5 shrink-0', toneText[tone])} />
      <p className="min-w-0 flex-1 font-medium">{title}</p>
      <IconButton size="small" label={dismissLabel} onClick={onDismiss}>
        <X size={14} />
      </IconButton>
    </div>
  );
}

/** The toast container. Always mounted, so that screen readers announce new toasts. */
export function ToastStack({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div
      role="region"
      aria-label={label}
      aria-live="polite"
      className="pointer-events-none fixed end-6 bottom-6 z-50 flex w-[360px] max-w-[calc(100vw-2rem)] flex-col gap-3"
    >
      {children}
    </div>
  );
}
