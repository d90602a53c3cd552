import type { CodedText } from '../../../shared/coded-texts';
import { detectTextDirection, translateCodedText, useI18n } from '../../foundation/i18n';
import { Notice } from '../../foundation/ui';

/** Renders nothing without a text. Messages from Python are in English. */
export function ErrorBox({ text }: { text: string | CodedText | null }) {
  const { t } = useI18n();
  const message = text && translateCodedText(t, text);
  return (
    message && (
      <Notice>
        <p dir={detectTextDirection(message)} className="whitespace-pre-wrap">
          {message}
        </p>
      </Notice>
    )
  );
}
