import type { CodedText } from '../../../shared/coded-texts';
import { translateCodedText, useI18n } from '../../foundation/i18n';
import { Notice } from '../../foundation/ui';

/** Renders nothing without a text. Messages from Python are in English. */
export function ErrorBox({ text }: { text: string | CodedText | null }) {
  const { t } = useI18n();
  return (
    text && (
      <Notice>
        <p dir="auto" className="whitespace-pre-wrap">
          {translateCodedText(t, text)}
        </p>
      </Notice>
    )
  );
}
