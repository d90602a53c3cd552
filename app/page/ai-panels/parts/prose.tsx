import { BidiText, detectTextDirection } from '../../foundation/i18n';

/** Text from an agent or a feed, in its own direction. Keeps signed numbers readable in Hebrew. */
export function Prose({ text, className }: { text: string; className?: string }) {
  return (
    <BidiText as="span" dir={detectTextDirection(text)} className={className}>
      {text}
    </BidiText>
  );
}
