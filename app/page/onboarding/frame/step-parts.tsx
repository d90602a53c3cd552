/** Layout components of the wizard's steps. */
import { ArrowRight, type LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { useI18n } from '../../foundation/i18n';
import { Button, classNames } from '../../foundation/ui';

/** A centred column in the language's direction. */
export function StepColumn({ className, children }: { className: string; children: ReactNode }) {
  const { textDir } = useI18n();
  return (
    <div
      dir={textDir}
      className={classNames(
        'rise-in m-auto flex w-full flex-col items-center px-7 py-4 text-center',
        'gap-7 [@media(max-height:900px)]:gap-4',
        className,
      )}
    >
      {children}
    </div>
  );
}

/** Takes focus, so that screen readers announce the new step and Tab reaches its first control. */
const takeFocus = (heading: HTMLElement | null) => heading?.focus({ preventScroll: true });

export function AccentText({ children }: { children: ReactNode }) {
  return (
    <bdi className="bg-linear-to-b from-[color-mix(in_oklab,var(--color-accent),white_35%)] to-accent bg-clip-text text-transparent">
      {children}
    </bdi>
  );
}

interface StepHeadingProps {
  lead: string;
  accent: string;
  /** Shown below the headline, one per line. */
  lines?: string[];
}

export function StepHeading({ lead, accent, lines = [] }: StepHeadingProps) {
  return (
    <div>
      <h1 ref={takeFocus} tabIndex={-1} className="text-3xl font-bold tracking-tight outline-none">
        {lead} <AccentText>{accent}</AccentText>
      </h1>
      {lines.map((line) => (
        <p key={line} className="text-lg text-soft first-of-type:mt-2">
          {line}
        </p>
      ))}
    </div>
  );
}

export const ForwardArrow = () => <ArrowRight size={16} className="shrink-0 rtl:-scale-x-100" />;

/** The step's primary button. */
export function ForwardButton(props: ComponentProps<typeof Button>) {
  return (
    <Button
      tone="primary"
      size="large"
      icon={<ForwardArrow />}
      className="min-w-48 flex-row-reverse"
      {...props}
    />
  );
}

interface TrustNoteProps {
  icon: LucideIcon;
  title: string;
  body: string;
}

export function TrustNote({ icon: Icon, title, body }: TrustNoteProps) {
  return (
    <div className="flex items-center gap-3 rounded-md border border-line bg-card/70 px-4 py-2.5 text-start">
      <Icon size={22} strokeWidth={1.5} className="shrink-0 text-accent" />
      <div>
        <p className="font-medium">{title}</p>
        <p className="text-sm text-muted">{body}</p>
      </div>
    </div>
  );
}

export function Footnote({ icon: Icon, children }: { icon: LucideIcon; children: ReactNode }) {
  return (
    <p className="flex items-center gap-2 text-sm text-muted">
      <Icon size={14} className="shrink-0" />
      {children}
    </p>
  );
}
