/** The allowed field values of support tickets. */

export const supportCategoryOptions = [
  { value: 'onboarding', label: 'Onboarding' },
  { value: 'broker_data', label: 'Broker / data connection' },
  { value: 'market_data', label: 'Market data' },
  { value: 'strategy_studio', label: 'Strategy Lab' },
  { value: 'billing', label: 'Billing' },
  { value: 'account', label: 'Account' },
  { value: 'bug', label: 'Bug or crash' },
  { value: 'other', label: 'Other' },
] as const;

/**
 * `as const` keeps the literal values, from which the two types below are derived, so a severity
 * added here extends both.
 */
export const supportSeverityOptions = [
  {
    value: 'info',
    label: 'Question',
    hint: 'Something is unclear or needs help.',
    priority: 'normal',
  },
  { value: 'warning', label: 'Blocked', hint: 'A workflow is not working.', priority: 'high' },
  {
    value: 'critical',
    label: 'Critical',
    hint: 'Trading, billing, or sign-in is blocked.',
    priority: 'urgent',
  },
] as const;

export type SupportSeverity = (typeof supportSeverityOptions)[number]['value'];
export type SupportPriority = (typeof supportSeverityOptions)[number]['priority'];

/**
 * Looks the severity up in the options above: `warning` finds the second one and gives `high`. The
 * fallback `normal` is reached only by a value that got past the type, such as one cast from
 * stored data.
 */
export function severityToPriority(severity: SupportSeverity): SupportPriority {
  return supportSeverityOptions.find(({ value }) => value === severity)?.priority ?? 'normal';
}
