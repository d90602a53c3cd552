import { classNames, toneText, type Tone } from '../../foundation/ui';
import { Prose } from './prose';

/** A bullet list in the language's direction. The tone colours the bullets. */
export function BulletList({ lines, tone }: { lines: readonly string[]; tone: Tone }) {
  if (lines.length === 0) return null;
  return (
    <ul className={classNames('flex list-disc flex-col gap-1 ps-4 text-sm', toneText[tone])}>
      {lines.map((line, index) => (
        <li key={index}>
          <Prose text={line} className="text-soft" />
        </li>
      ))}
    </ul>
  );
}
