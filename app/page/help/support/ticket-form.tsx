/*
 * Collects a support ticket and sends it. All fields live in one state object, which is sent
 * together with the route once title and description have text. A successful send hands the new ID
 * to the parent, which then replaces the form; a failed one shows the error and leaves the fields
 * as they were, ready for another try.
 */
import { useState } from 'react';
import { errorMessage } from '../../../shared/errors';
import { supportCategoryOptions, supportSeverityOptions } from '../../foundation/support';
import { Button, Notice, SelectField, TextAreaField, TextField } from '../../foundation/ui';
import {
  createSupportTicket,
  MAX_DESCRIPTION_LENGTH,
  MAX_TITLE_LENGTH,
  type SupportUser,
} from './tickets';

/** The form is in English, but a report may be written in Hebrew. */
const DIRECTION_FROM_TEXT = { unicodeBidi: 'plaintext' } as const;

/**
 * Diagnostics are included unless the user clears the box. Category and severity are inferred as
 * plain strings, so `edit` accepts the value of any option.
 */
const emptyForm = {
  category: 'bug',
  severity: 'warning',
  title: '',
  description: '',
  diagnosticConsent: true,
};

interface TicketFormProps {
  /**
   * Not shown in the form, but sent with the ticket.
   */
  route: string;
  /**
   * While this is missing, the form shows a request to sign in and can't be sent.
   */
  user: SupportUser;
  /**
   * Expected to remove the form, which stays locked after a successful send.
   */
  onCreated: (shortId: string) => void;
  /**
   * Cancel lies outside the inert area, so it also works during a send.
   */
  onCancel: () => void;
}

export function TicketForm({ route, user, onCreated, onCancel }: TicketFormProps) {
  const [form, setForm] = useState(emptyForm);
  const [isSending, setSending] = useState(false);
  const [error, setError] = useState('');
  // Merges into the form of the current render. Fields that change together must be passed in one
  // call, since a second call in the same event would undo the first.
  const edit = (fields: Partial<typeof form>) => setForm({ ...form, ...fields });
  // Trimming serves this check only: a title of spaces doesn't count, but the text is sent as
  // typed. The result may be a string or another value instead of a boolean, so use it only as a
  // condition.
  const canSend = user && form.title.trim() && form.description.trim() && !isSending;

  async function send() {
    // Set before the first `await`, so that the button is disabled while the request runs and one
    // report doesn't become two tickets.
    setSending(true);
    // Removes the message of an earlier attempt.
    setError('');
    try {
      // `isSending` isn't reset here, because the receipt takes the form's place. Resetting it
      // would allow the same report to be sent again.
      onCreated((await createSupportTicket({ ...form, route }, user)).shortId);
    } catch (failure) {
      // The second argument is the text for failures without a usable message.
      setError(errorMessage(failure, 'Could not create a support ticket.'));
      // Unlocks the fields and the button for the next try.
      setSending(false);
    }
  }

  return (
    <form
      className="flex min-h-0 flex-col"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault();
        // `send` catches its own failures, so its promise can be dropped.
        if (canSend) void send();
      }}
    >
      {/* What is typed while it is being sent would be lost. */}
      <div inert={isSending} className="space-y-4 overflow-y-auto p-5 inert:opacity-60">
        {!user && <p className="text-warn">Sign in before creating a support ticket.</p>}
        <div className="grid grid-cols-2 gap-4">
          <SelectField
            label="Category"
            value={form.category}
            onChange={(category) => edit({ category })}
            options={[...supportCategoryOptions]}
          />
          <SelectField
            label="Severity"
            hint={supportSeverityOptions.find(({ value }) => value === form.severity)?.hint}
            value={form.severity}
            onChange={(severity) => edit({ severity })}
            options={[...supportSeverityOptions]}
          />
        </div>
        <TextField
          label="Title"
          placeholder="What broke?"
          maxLength={MAX_TITLE_LENGTH}
          style={DIRECTION_FROM_TEXT}
          value={form.title}
          onChange={(title) => edit({ title })}
        />
        <TextAreaField
          label="Description"
          placeholder="What were you trying to do, what happened, and what did you expect?"
          rows={7}
          maxLength={MAX_DESCRIPTION_LENGTH}
          style={DIRECTION_FROM_TEXT}
          value={form.description}
          onChange={(description) => edit({ description })}
        />
        <label className="flex items-start gap-2.5">
          <input
            type="checkbox"
            checked={form.diagnosticConsent}
            onChange={(event) => edit({ diagnosticConsent: event.target.checked })}
            className="mt-1"
          />
          <span>
            Include sanitized diagnostics
            <span className="block text-sm text-muted">
              Shares app version, platform, onboarding progress, watchlist symbols, and strategy
              metadata. It does not include broker credentials, prompts, balances, prices,
              quantities, or logs.
            </span>
          </span>
        </label>
      </div>
      <Notice className="mx-5 mb-4">{error}</Notice>
      <footer className="flex justify-end gap-2 border-t border-line bg-page/40 px-5 py-3">
        <Button onClick={onCancel}>Cancel</Button>
        <Button type="submit" tone="primary" disabled={!canSend}>
          {isSending ? 'Sending…' : 'Create ticket'}
        </Button>
      </footer>
    </form>
  );
}
