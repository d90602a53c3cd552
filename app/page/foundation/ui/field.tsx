import {
  useId,
  useState,
  type ChangeEvent,
  type ComponentProps,
  type InputEvent,
  type ReactNode,
} from 'react';
import { classNames } from './class-names';

interface FieldTexts {
  label: ReactNode;
  /** Hides the label visually, where the context is enough; screen readers still get it. */
  labelHidden?: boolean;
  hint?: ReactNode;
  /** The validation error; turns the field red. */
  error?: ReactNode;
  className?: string;
}

/** The look of an input, for a form that lays out its own labels. */
export const controlClasses =
  'h-8 w-full min-w-0 rounded-sm border border-line-strong bg-page px-2.5 text-base text-ink transition-colors ' +
  'placeholder:text-muted hover:border-white/16 focus:border-info focus:outline-none ' +
  'disabled:opacity-40 aria-invalid:border-loss';

type Control = 'input' | 'textarea' | 'select';

type FieldProps<Name extends Control> = Omit<
  ComponentProps<Name>,
  'value' | 'onChange' | 'type' | 'id' | 'className'
> &
  FieldTexts & { value: string; onChange: (text: string) => void };

/** Adds the texts around a control. `render` gets the attributes of the control itself. */
function renderField<Name extends Control>(
  { label, labelHidden, hint, error, className, onChange, ...control }: FieldProps<Name>,
  id: string,
  render: (attributes: object) => ReactNode,
) {
  const notes = error || hint;
  return (
    <div className={classNames('flex min-w-0 flex-col gap-1.5', className)}>
      <label
        htmlFor={id}
        className={labelHidden ? 'sr-only' : 'lang-text text-sm font-medium text-soft'}
      >
        {label}
      </label>
      {render({
        ...control,
        id,
        'aria-invalid': error ? true : undefined,
        'aria-describedby': notes ? `${id}-notes` : undefined,
        onChange: (event: ChangeEvent<HTMLInputElement>) => onChange(event.target.value),
      })}
      {notes && (
        <p
          id={`${id}-notes`}
          role={error ? 'alert' : undefined}
          className={classNames('lang-text text-sm', error ? 'text-loss' : 'text-muted')}
        >
          {notes}
        </p>
      )}
    </div>
  );
}

type TextType = 'text' | 'search' | 'password' | 'email' | 'url' | 'time';

export function TextField({ type = 'text', ...props }: FieldProps<'input'> & { type?: TextType }) {
  return renderField(props, useId(), (attributes) => (
    <input {...attributes} type={type} className={classNames(controlClasses, 'lang-text')} />
  ));
}

export function TextAreaField(props: FieldProps<'textarea'>) {
  return renderField(props, useId(), (attributes) => (
    <textarea
      {...attributes}
      className={classNames(controlClasses, 'lang-text h-auto resize-none py-1.5')}
    />
  ));
}

/** Commas before three digits group thousands; any other is a decimal point. */
function replaceCommas(text: string): string {
  const isEuropean = text.includes('.') && text.lastIndexOf('.') < text.lastIndexOf(',');
  return (isEuropean ? text.replaceAll('.', '') : text)
    .replace(/(?<!\b0),(?=\d{3}(?!\d))/g, '')
    .replace(',', '.');
}

/** The value stays as typed: the caller validates empty or incomplete numbers. */
export function NumberField({ onChange, ...props }: FieldProps<'input'>) {
  const [hasTypedComma, setHasTypedComma] = useState(false);

  /** The browser would drop a comma, and make 18750 of 187,50. */
  function insertCommas(event: InputEvent<HTMLInputElement>) {
    const { data } = event;
    if (!data.includes(',')) return;
    event.preventDefault();
    setHasTypedComma(data === ',');
    document.execCommand('insertText', false, replaceCommas(data));
  }

  function change(text: string) {
    // Typed as 1,250, and shown as 1.25 until the last digit.
    const isGrouped = hasTypedComma && /^[1-9]\d{0,2}\.\d{3}$/.test(text);
    if (isGrouped || !text.includes('.')) setHasTypedComma(false);
    onChange(isGrouped ? text.replace('.', '') : text);
  }
  return renderField({ ...props, onChange: change }, useId(), (attributes) => (
    <input
      {...attributes}
      type="number"
      onBeforeInput={insertCommas}
      // Scrolling over a focused field would change the number, which is dangerous in an order.
      onWheel={(event) => event.currentTarget.blur()}
      className={classNames(
        controlClasses,
        'figure [&::-webkit-inner-spin-button]:appearance-none',
      )}
    />
  ));
}

export interface SelectOption {
  value: string;
  label: string;
  disabled?: boolean;
}

interface SelectGroup {
  label: string;
  options: SelectOption[];
}

function renderChoice(choice: SelectOption | SelectGroup): ReactNode {
  return 'options' in choice ? (
    <optgroup key={choice.label} label={choice.label}>
      {choice.options.map(renderChoice)}
    </optgroup>
  ) : (
    <option key={choice.value} value={choice.value} disabled={choice.disabled}>
      {choice.label}
    </option>
  );
}

export function SelectField({
  options,
  ...props
}: FieldProps<'select'> & { options: (SelectOption | SelectGroup)[] }) {
  return renderField(props, useId(), (attributes) => (
    <select {...attributes} className={classNames(controlClasses, 'select lang-text')}>
      {options.map(renderChoice)}
    </select>
  ));
}
