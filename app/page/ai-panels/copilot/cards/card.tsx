/** Building blocks of the cards in the chat. */
import type { ReactNode } from 'react';
import { detectTextDirection, useI18n } from '../../../foundation/i18n';
import { classNames } from '../../../foundation/ui';

export interface CardProps {
  title: string;
  icon?: ReactNode;
  subtitle: ReactNode;
  badge: ReactNode;
  /** Text written by the agent, whose direction the card gets instead of the page's. */
  texts?: (string | null)[];
  borderColor?: string;
  actions?: ReactNode;
  children: ReactNode;
}

export function Card(props: CardProps) {
  const { title, icon, subtitle, badge, texts, borderColor, actions, children } = props;
  const { textDir } = useI18n();
  return (
    <section
      aria-label={title}
      dir={texts ? detectTextDirection(texts.join('\n')) : textDir}
      className={classNames(
        'space-y-2.5 rounded-md border bg-card p-3 wrap-anywhere',
        borderColor ?? 'border-line-strong',
      )}
    >
      <header className="flex items-start gap-2">
        {icon && <span className="mt-0.5 shrink-0">{icon}</span>}
        <div className="min-w-0 flex-1">
          <h3 className="font-semibold">
            <bdi dir={detectTextDirection(title)}>{title}</bdi>
          </h3>
          <p className="text-sm text-muted">{subtitle}</p>
        </div>
        {badge}
      </header>
      {children}
      {actions && <footer className="flex flex-wrap justify-end gap-2 pt-0.5">{actions}</footer>}
    </section>
  );
}

export function LabelledBox({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="rounded-sm bg-white/4 px-2.5 py-2">
      <h4 className="text-xs font-medium text-muted">{label}</h4>
      {children}
    </div>
  );
}

export function Chips({ texts }: { texts: string[] }) {
  return (
    <span className="flex flex-wrap gap-1.5">
      {texts.map((text, index) => (
        <span
          key={index}
          dir={detectTextDirection(text)}
          className="rounded-xs bg-white/7 px-1.5 py-0.5 text-sm"
        >
          {text}
        </span>
      ))}
    </span>
  );
}

/** Problems block the confirmation; warnings don't. */
export function Findings({ problems, warnings }: { problems: string[]; warnings: string[] }) {
  const lines = [...problems, ...warnings];
  if (lines.length === 0) return null;
  return (
    <ul className="space-y-1 text-sm">
      {lines.map((line, index) => (
        // A Hebrew line may begin with a ticker.
        <li
          key={index}
          dir={detectTextDirection(line)}
          className={index < problems.length ? 'text-warn' : 'text-muted'}
        >
          {line}
        </li>
      ))}
    </ul>
  );
}
