import { TriangleAlert } from 'lucide-react';

/** Why the last scan failed, in the language of the page. */
export const ScanError = ({ text }: { text: string }) => (
  <p
    role="alert"
    className="flex items-center gap-2 rounded-sm border border-loss/25 bg-loss/8 px-3 py-2 text-loss"
  >
    <TriangleAlert size={14} aria-hidden className="shrink-0" />
    <span>{text}</span>
  </p>
);
