import type { CodedText } from '../../../shared/coded-texts';
import { translateCodedText, useI18n } from '../../foundation/i18n';

/** Renders nothing without a text. Messages from Python are in English. */
export function ErrorBox({ text }: { text: string | CodedText | null }) {
  const { t } = useI18n();
  if (!text) return null;
  return (
    <p
      role="alert"
      dir="auto"
      className="rounded-sm bg-loss/10 px-3 py-2 text-sm break-words whitespace-pre-wrap text-loss"
    >
      {translateCodedText(t, text)}
    </p>
  );
}
