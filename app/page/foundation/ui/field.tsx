import { useId, type ComponentProps, type ReactNode } from 'react';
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

interface ControlAttributes {
  id: string;
  'aria-invalid': true | undefined;
  'aria-describedby': string | undefined;
}

interface FrameProps extends FieldTexts {
  children: (attributes: ControlAttributes) => ReactNode;
}

/** The look of an input, for a form that lays out its own labels. */
export const controlClasses =
  'h-8 w-full min-w-0 rounded-sm border border-line-strong bg-page px-2.5 text-base text-ink transition-colors ' +
  'placeholder:text-muted hover:border-white/16 focus:border-info focus:outline-none ' +
  'disabled:opacity-40 aria-invalid:border-loss';

function FieldFrame({ label, labelHidden, hint, error, className, children }: FrameProps) {
  const id = useId();
  const notes = error || hint;
  return (
    <div className={classNames('flex min-w-0 flex-col gap-1.5', className)}>
      <label
        htmlFor={id}
        className={labelHidden ? 'sr-only' : 'lang-text text-sm font-medium text-soft'}
      >
        {label}
      </label>
      {children({
        id,
        'aria-invalid': error ? true : undefined,
        'aria-describedby': notes ? `${id}-notes` : undefined,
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

/** Tells the texts around a control from its own properties. */
function splitProps<Props extends FieldTexts>({
  label,
  labelHidden,
  hint,
  error,
  className,
  ...control
}: Props) {
  return { texts: { label, labelHidden, hint, error, className }, control };
}

type InputProps = Omit<
  ComponentProps<'input'>,
  'value' | 'onChange' | 'type' | 'id' | 'className'
> &
  FieldTexts & { value: string; onChange: (text: string) => void };

export function TextField({
  type = 'text',
  onChange,
  ...props
}: InputProps & { type?: 'text' | 'search' | 'password' | 'email' | 'url' | 'time' }) {
  const { texts, control } = splitProps(props);
  return (
    <FieldFrame {...texts}>
      {(attributes) => (
        <input
          {...control}
          {...attributes}
          type={type}
          onChange={(event) => onChange(event.target.value)}
          className={classNames(controlClasses, 'lang-text')}
        />
      )}
    </FieldFrame>
  );
}

type TextAreaProps = Omit<ComponentProps<'textarea'>, 'value' | 'onChange' | 'id' | 'className'> &
  FieldTexts & { value: string; onChange: (text: string) => void };

export function TextAreaField({ onChange, ...props }: TextAreaProps) {
  const { texts, control } = splitProps(props);
  return (
    <FieldFrame {...texts}>
      {(attributes) => (
        <textarea
          {...control}
          {...attributes}
          onChange={(event) => onChange(event.target.value)}
          className={classNames(controlClasses, 'lang-text h-auto resize-none py-1.5')}
        />
      )}
    </FieldFrame>
  );
}

/** The value stays as typed: the caller validates empty or incomplete numbers. */
export function NumberField({ onChange, ...props }: InputProps) {
  const { texts, control } = splitProps(props);
  return (
    <FieldFrame {...texts}>
      {(attributes) => (
        <input
          {...control}
          {...attributes}
          type="number"
          onChange={(event) => onChange(event.target.value)}
          // Scrolling over a focused field would change the number, which is dangerous in an order.
          onWheel={(event) => event.currentTarget.blur()}
          className={classNames(
            controlClasses,
            'figure [&::-webkit-inner-spin-button]:appearance-none',
          )}
        />
      )}
    </FieldFrame>
  );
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

type SelectProps = Omit<ComponentProps<'select'>, 'value' | 'onChange' | 'id' | 'className'> &
  FieldTexts & {
    value: string;
    onChange: (value: string) => void;
    options: (SelectOption | SelectGroup)[];
  };

export function SelectField({ options, onChange, ...props }: SelectProps) {
  const { texts, control } = splitProps(props);
  return (
    <FieldFrame {...texts}>
      {(attributes) => (
        <select
          {...control}
          {...attributes}
          onChange={(event) => onChange(event.target.value)}
          className={classNames(controlClasses, 'select lang-text')}
        >
          {options.map(renderChoice)}
        </select>
      )}
    </FieldFrame>
  );
}
