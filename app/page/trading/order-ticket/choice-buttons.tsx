import { useId } from 'react';
import { classNames } from '../../foundation/ui';

interface Choice<Value extends string> {
  value: Value;
  label: string;
  /** Applied to the selected button. */
  className: string;
}

interface ChoiceButtonsProps<Value extends string> {
  label: string;
  choices: Choice<Value>[];
  chosen: Value;
  onChoose: (value: Value) => void;
  disabled: boolean;
}

export function ChoiceButtons<Value extends string>({
  label,
  choices,
  chosen,
  onChoose,
  disabled,
}: ChoiceButtonsProps<Value>) {
  const labelId = useId();
  return (
    <div role="group" aria-labelledby={labelId} className="min-w-0">
      <div id={labelId} className="mb-1.5 text-sm font-medium text-soft">
        {label}
      </div>
      <div className="flex gap-0.5 rounded-sm border border-line-strong bg-page p-0.5">
        {choices.map(({ value, label: words, className }) => (
          <button
            key={value}
            type="button"
            aria-pressed={value === chosen}
            disabled={disabled}
            onClick={() => onChoose(value)}
            className={classNames(
              'h-7 min-w-0 flex-1 rounded-xs px-1 font-medium transition-colors disabled:cursor-not-allowed',
              value === chosen
                ? className
                : 'text-muted not-disabled:hover:bg-white/6 not-disabled:hover:text-ink disabled:opacity-40',
            )}
          >
            {words}
          </button>
        ))}
      </div>
    </div>
  );
}
