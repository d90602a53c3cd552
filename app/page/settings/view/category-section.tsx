import type { AiProviderId } from '../../../shared/ai-providers';
import { BROKER_IDS } from '../../../shared/broker-records';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Badge, classNames, toneText } from '../../foundation/ui';
import { AiAgentPicker } from '../agents/agent-picker';
import { BrokerPicker } from '../brokers/broker-picker';
import { settingFieldMatches } from '../catalog/search';
import { settingsAgentIds } from '../config';
import { normalizeBrokerChoice, readAccountChoice } from '../form/account-choice';
import { editSetting, type SettingsForm } from '../form/store';
import type { FieldCounts, SettingsCategory, SettingsSubgroup } from '../types';
import { MatchCount } from './search-box';
import { Subgroup } from './subgroup';
import { sectionId } from './use-active-category';

/** Subgroups that a picker replaces, or that show only while selected. */
const pickedSubgroups: readonly string[] = ['active', ...BROKER_IDS, ...settingsAgentIds];

function narrowToMatches(subgroups: SettingsSubgroup[], query: string): SettingsSubgroup[] {
  return subgroups
    .map((subgroup) => ({
      ...subgroup,
      fields: subgroup.fields.filter((field) => settingFieldMatches(field, query)),
    }))
    .filter(({ fields }) => fields.length > 0);
}

interface SectionProps {
  form: SettingsForm;
  category: SettingsCategory;
  counts: FieldCounts;
  query: string;
  selectedAgent: AiProviderId;
  onSelectAgent: (agent: AiProviderId) => void;
}

function SectionHead({ category, counts }: Pick<SectionProps, 'category' | 'counts'>) {
  const { t } = useI18n();
  const { total, edited, matches } = counts;
  return (
    <div className="flex items-center gap-3 px-5 py-3.5">
      <span
        className={classNames(
          'grid size-8 shrink-0 place-items-center rounded-sm bg-current/12',
          toneText[category.accent],
        )}
      >
        <category.icon size={18} />
      </span>
      <div className="min-w-0 flex-1">
        <h2 className="text-lg font-semibold">{category.label}</h2>
        <p className="text-sm text-muted">{category.tagline}</p>
      </div>
      <Badge tone="closed">{`${total} ${t(total === 1 ? 'common.field' : 'common.fields')}`}</Badge>
      {edited > 0 && <Badge tone="warn">{`${edited} ${t('common.edited')}`}</Badge>}
      {matches !== null && <MatchCount matches={matches} />}
    </div>
  );
}

/** A search shows matching fields of all brokers and agents, without pickers and cards. */
export function SettingsCategorySection(props: SectionProps) {
  const { form, category, counts, query, selectedAgent, onSelectAgent } = props;
  const { fields, values, brokerStatuses } = useStore(form);
  if (counts.matches === 0) return null;

  const brokerField = category.subgroups.find(({ id }) => id === 'active')?.fields[0];
  const broker = normalizeBrokerChoice(values['BROKER_PROFILE'], brokerField);
  const subgroups = query
    ? narrowToMatches(category.subgroups, query)
    : category.subgroups.filter(
        ({ id }) => !pickedSubgroups.includes(id) || id === broker || id === selectedAgent,
      );

  return (
    <section
      id={sectionId(category.id)}
      aria-label={category.label}
      className="scroll-mt-4 divide-y divide-line overflow-clip rounded-md border border-line bg-card shadow-card transition-opacity duration-200 starting:opacity-0"
    >
      <SectionHead category={category} counts={counts} />
      {!query && category.id === 'ai' && (
        <AiAgentPicker selected={selectedAgent} onSelect={onSelectAgent} />
      )}
      {!query && brokerField && (
        <BrokerPicker
          field={brokerField}
          selected={broker}
          isSaved={readAccountChoice(fields, values) === readAccountChoice(fields)}
          providers={brokerStatuses}
          onChange={(id) => editSetting(form, brokerField.key, id)}
        />
      )}
      {subgroups.map((subgroup) => (
        <Subgroup key={subgroup.id} form={form} subgroup={subgroup} isSearching={query !== ''} />
      ))}
    </section>
  );
}
