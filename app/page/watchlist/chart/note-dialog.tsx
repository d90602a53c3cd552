/*
 * Asks for the text of a chart note in a small dialog. The input is kept as typed, while its
 * trimmed form decides whether it can be submitted and is what `onAdd` receives. Closing is left
 * to the parent.
 */
import { useEffect, useRef, useState } from 'react';
import { useI18n } from '../../foundation/i18n';
import { Button, Dialog, TextField } from '../../foundation/ui';
import { MAX_NOTE } from './drawings';

interface NoteDialogProps {
  onAdd: (text: string) => void;
  onClose: () => void;
}

export function NoteDialog({ onAdd, onClose }: NoteDialogProps) {
  const { t } = useI18n();
  const [text, setText] = useState('');
  // Spaces alone trim to an empty string, which disables the button and stops the submit handler
  // too.
  const note = text.trim();
  // By default the dialog would focus its close button.
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => field.current?.focus(), []);

  return (
    <Dialog
      title={t('watchlist.chart.note')}
      closeLabel={t('watchlist.chart.closeNote')}
      onClose={onClose}
      width="small"
    >
      <form
        className="flex gap-2"
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and reload the page.
          event.preventDefault();
          if (note) onAdd(note);
        }}
      >
        <TextField
          label={t('watchlist.chart.note')}
          labelHidden
          ref={field}
          value={text}
          onChange={setText}
          maxLength={MAX_NOTE}
          className="flex-1"
        />
        <Button type="submit" tone="primary" disabled={!note}>
          {t('watchlist.chart.addNote')}
        </Button>
      </form>
    </Dialog>
  );
}
