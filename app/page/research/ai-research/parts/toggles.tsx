/*
 * Renders a choice as a row of buttons in which the one equal to `value` is pressed. The choice is
 * controlled by the caller: a click only reports the option through `onChange`, and the pressed
 * button moves once a new `value` comes in. The agent and language toggles just supply the label,
 * options and texts.
 */
import type { AiProviderId } from '../../../../shared/ai-providers';
import { agentShortNames } from '../../../foundation/agents';
import type { Language } from '../../../foundation/i18n';
import { Button } from '../../../foundation/ui';

interface ChoiceProps<Value> {
  value: Value;
  onChange: (value: Value) => void;
  disabled?: boolean;
}

interface ToggleProps<Value> extends ChoiceProps<Value> {
  label: string;
  options: readonly Value[];
  labelOf: (value: Value) => string;
}

/** A segmented control. */
export function Toggle<Value extends string>(props: ToggleProps<Value>) {
  return (
    <div
      role="group"
      aria-label={props.label}
      className="flex h-8 items-center gap-0.5 rounded-sm border border-line bg-page px-0.75"
    >
      {props.options.map((option) => (
        <Button
          key={option}
          size="small"
          tone="quiet"
          aria-pressed={option === props.value}
          disabled={props.disabled}
          onClick={() => props.onChange(option)}
        >
          {props.labelOf(option)}
        </Button>
      ))}
    </div>
  );
}

/**
 * `Id` follows from the caller's options and value, so a list without some agents also narrows
 * what `onChange` receives.
 */
export function AiProviderToggle<Id extends AiProviderId>(
  props: ChoiceProps<Id> & { options: readonly Id[] },
) {
  return <Toggle {...props} label="AI provider" labelOf={(id) => agentShortNames[id]} />;
}

export function LanguageToggle(props: ChoiceProps<Language>) {
  return (
    <Toggle<Language>
      {...props}
      label="Written in"
      options={['en', 'he']}
      labelOf={(language) => language.toUpperCase()}
    />
  );
}
