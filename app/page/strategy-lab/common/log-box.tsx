import { useLayoutEffect, useRef } from 'react';

interface LogBoxProps {
  label: string;
  text: string | null;
  /** In place of an empty text. */
  placeholder?: string;
}

/** Lines of a log, from left to right. Scrolls to the newest one, unless the user has scrolled up. */
export function LogBox({ label, text, placeholder }: LogBoxProps) {
  const box = useRef<HTMLPreElement>(null);
  const isAtEnd = useRef(true);
  useLayoutEffect(() => {
    if (isAtEnd.current) box.current?.scrollTo({ top: box.current.scrollHeight });
  }, [text]);

  return (
    <pre
      ref={box}
      role="log"
      aria-label={label}
      dir={text ? 'ltr' : undefined}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        isAtEnd.current = scrollHeight - scrollTop - clientHeight < 4;
      }}
      className="max-h-40 overflow-y-auto rounded-sm border border-line bg-page px-3 py-2 font-mono text-xs break-words whitespace-pre-wrap text-soft"
    >
      {text || placeholder}
    </pre>
  );
}
