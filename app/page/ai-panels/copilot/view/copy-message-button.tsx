import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useI18n } from '../../../foundation/i18n';
import { classNames, copyText, IconButton } from '../../../foundation/ui';

const COPIED_MARK_MS = 1600;

/** Faint until its message, a `group`, is hovered. */
export function CopyMessageButton({ content }: { content: string }) {
  const { t } = useI18n();
  const [copies, setCopies] = useState(0);
  const isCopied = copies > 0;

  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), COPIED_MARK_MS);
    return () => clearTimeout(timer);
  }, [copies]);

  async function copy(button: HTMLElement) {
    if (await copyText(content.trim(), button)) setCopies((count) => count + 1);
  }

  return (
    <IconButton
      size="small"
      label={t(isCopied ? 'copilot.copied' : 'copilot.copy')}
      onClick={(event) => void copy(event.currentTarget)}
      className={classNames(!isCopied && 'opacity-30 group-hover:opacity-100 focus:opacity-100')}
    >
      {isCopied ? <Check size={13} className="text-gain" /> : <Copy size={13} />}
    </IconButton>
  );
}
