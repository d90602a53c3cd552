import { useEffect, useMemo, useState } from 'react';
import type { AiProviderId } from '../../shared/ai-providers';
import { useI18n } from '../foundation/i18n';
import { useStore } from '../foundation/store';
import { EmptyState, Spinner } from '../foundation/ui';
import { buildCategories } from './catalog/categories';
import { prepareFields } from './catalog/prepare-fields';
import { countFields } from './catalog/search';
import { openSettingsForm } from './form/load-and-save';
import { createSettingsForm } from './form/store';
import { SettingsCategoryNav } from './view/category-nav';
import { SettingsCategorySection } from './view/category-section';
import { SettingsHeader } from './view/header';
import { SearchBox } from './view/search-box';
import { useActiveCategory } from './view/use-active-category';

/** The page for all user settings. Unlike the workspace, it is mirrored in Hebrew. */
export function SettingsPage() {
  const { t } = useI18n();
  const [form] = useState(createSettingsForm);
  const { fields, values, providerConfig, loading, isUnreadable } = useStore(form);
  const [searchText, setSearchText] = useState('');
  const [selectedAgent, setSelectedAgent] = useState<AiProviderId>('claude');
  const { activeCategory, goToCategory } = useActiveCategory(loading);

  useEffect(() => openSettingsForm(form), [form]);

  const categories = useMemo(
    () => buildCategories(prepareFields(fields, providerConfig, t), t),
    [fields, providerConfig, t],
  );
  const query = searchText.trim();
  const sections = categories.map((category) => ({
    category,
    counts: countFields(category, values, query),
  }));
  const totalMatches = sections.reduce((sum, { counts }) => sum + (counts.matches ?? 0), 0);

  return (
    <div className="flex h-full flex-col">
      <SettingsHeader form={form} />
      <div className="relative min-h-0 flex-1 [scrollbar-gutter:stable] overflow-y-auto px-6">
        {loading ? (
          <div className="grid h-64 place-items-center">
            <Spinner label={t('settings.loadingSettings')} />
          </div>
        ) : sections.length === 0 ? (
          <EmptyState
            title={t(isUnreadable ? 'settings.unreadable' : 'settings.noSettings')}
            className="h-64"
          >
            {isUnreadable && t('settings.unreadableHint')}
          </EmptyState>
        ) : (
          <div className="mx-auto flex max-w-7xl items-start gap-5 py-5">
            <SettingsCategoryNav
              sections={sections}
              active={activeCategory}
              onSelect={goToCategory}
            />
            <div className="min-w-0 flex-1 space-y-4">
              <SearchBox
                text={searchText}
                matches={query ? totalMatches : null}
                onChange={setSearchText}
              />
              {sections.map(({ category, counts }) => (
                <SettingsCategorySection
                  key={category.id}
                  form={form}
                  category={category}
                  counts={counts}
                  query={query}
                  selectedAgent={selectedAgent}
                  onSelectAgent={setSelectedAgent}
                />
              ))}
            </div>
          </div>
        )}
      </div>
    </div>
  );
}
