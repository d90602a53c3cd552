/*
 * Renders a text field that holds a typed draft, with a transparent native date input laid over it
 * whose picker the calendar button opens. Blurring the field and picking a day both end in commit,
 * which parses the text, bounds the date and reports it. The parent owns the date: while there is
 * no draft the field shows the value prop, and only unfinished typing and the last rejected text
 * are kept here.
 */
import { Calendar } from 'lucide-react';
import { useRef, useState, type KeyboardEvent } from 'react';
import { flushSync } from 'react-dom';
import { formatCalendarDate } from '../../../foundation/format';
import { IconButton, TextField } from '../../../foundation/ui';
import {
  clampStartToEnd,
  isCalendarDate,
  isoToDisplayDate,
  parseDisplayDate,
} from '../state/date-range';

/** Dates are YYYY-MM-DD. */
interface DateInputProps {
  /** Such as "Start". */
  label: string;
  value: string;
  onChange: (date: string) => void;
  min?: string;
  max: string;
}

/**
 * A date typed as day/month/year or picked from a calendar. The month's name beside it shows how it was
 * read. An invalid entry is discarded with a message.
 */
export function DateInput({ label, value, onChange, min = '', max }: DateInputProps) {
  // Null means nobody is typing. An empty string is a field the user has cleared, which must stay
  // blank until blur.
  const [draft, setDraft] = useState<string | null>(null);
  const [rejected, setRejected] = useState<string | null>(null);
  const picker = useRef<HTMLInputElement>(null);

  // The field sends day/month/year text and the picker sends YYYY-MM-DD, so parseDisplayDate has
  // to read both. Null comes from a blur without typing and clears an earlier message.
  function commit(text: string | null) {
    setDraft(null);
    const date = parseDisplayDate(text ?? '');
    setRejected(text?.trim() && !date ? text : null);
    // YYYY-MM-DD strings sort by date, so they compare as text. With min 2025-03-01, an entry of
    // 2025-02-05 becomes 2025-03-01 before max is applied. A min that is no calendar date is
    // ignored.
    if (date) onChange(clampStartToEnd(isCalendarDate(min) && date < min ? min : date, max));
  }

  // Enter and Escape both leave through blur. Without flushSync the onBlur closure would still
  // hold the old draft, and Escape would commit it.
  function onKeyDown({ key, currentTarget }: KeyboardEvent<HTMLInputElement>) {
    // Blur commits the draft, so it must be cleared first.
    if (key === 'Escape') flushSync(() => setDraft(null));
    if (key === 'Escape' || key === 'Enter') currentTarget.blur();
  }

  return (
    <div className="flex items-center gap-1.5">
      <span className="text-sm text-muted">{label}</span>
      <div className="relative w-30">
        <TextField
          label={`${label} date`}
          labelHidden
          inputMode="numeric"
          placeholder="dd/MM/yyyy"
          value={draft ?? isoToDisplayDate(value)}
          onChange={setDraft}
          onBlur={() => commit(draft)}
          onKeyDown={onKeyDown}
        />
        <IconButton
          label={`Open ${label} date picker`}
          size="small"
          className="absolute top-1 right-1"
          onClick={() => picker.current?.showPicker()}
        >
          <Calendar size={13} />
        </IconButton>
        <input
          ref={picker}
          type="date"
          aria-hidden
          tabIndex={-1}
          value={isCalendarDate(value) ? value : ''}
          min={min}
          max={max}
          onChange={(event) => commit(event.target.value)}
          className="pointer-events-none absolute inset-0 w-full opacity-0"
        />
      </div>
      {rejected && (
        <span role="alert" className="text-sm text-loss">
          {rejected} isn't a date. Type day/month/year.
        </span>
      )}
      {!rejected && isCalendarDate(value) && (
        <span className="text-sm whitespace-nowrap text-muted">
          {formatCalendarDate(value, { month: 'short', day: 'numeric' })}
        </span>
      )}
    </div>
  );
}
