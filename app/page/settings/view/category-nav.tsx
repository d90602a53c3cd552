import { useI18n } from '../../foundation/i18n';
import { classNames, toneText } from '../../foundation/ui';
import type { FieldCounts, SettingsCategory } from '../types';

interface Section {
  category: SettingsCategory;
  counts: FieldCounts;
}

function describeCounts({ total, edited, matches }: FieldCounts) {
  if (matches !== null) {
    return { text: `${matches}/${total}`, color: matches > 0 ? 'text-accent' : 'text-muted' };
  }
  if (edited > 0) return { text: `${edited}/${total}`, color: 'text-warn' };
  return { text: String(total), color: 'text-muted' };
}

interface NavItemProps extends Section {
  isActive: boolean;
  onClick: () => void;
}

function SettingsCategoryNavItem({ category, counts, isActive, onClick }: NavItemProps) {
  const counter = describeCounts(counts);
  return (
    <button
      type="button"
      aria-current={isActive || undefined}
      onClick={onClick}
      className={classNames(
        'flex h-9 w-full items-center gap-2.5 rounded-sm px-2.5 font-medium transition',
        isActive ? 'bg-raised text-ink' : 'text-soft hover:bg-white/4',
        counts.matches === 0 && 'opacity-45',
      )}
    >
      <category.icon size={16} className={toneText[category.accent]} />
      <span className="flex-1 text-start">{category.label}</span>
      <span className={classNames('figure text-xs', counter.color)}>{counter.text}</span>
    </button>
  );
}

interface NavProps {
  sections: Section[];
  active: string;
  onSelect: (category: string) => void;
}

export function SettingsCategoryNav({ sections, active, onSelect }: NavProps) {
  const { t } = useI18n();
  return (
    <nav aria-label={t('settings.categories')} className="sticky top-5 w-44 shrink-0 space-y-0.5">
      <p className="px-2.5 py-1.5 text-sm font-medium text-muted">{t('settings.categories')}</p>
      {sections.map(({ category, counts }) => (
        <SettingsCategoryNavItem
          key={category.id}
          category={category}
          counts={counts}
          isActive={category.id === active}
          onClick={() => onSelect(category.id)}
        />
      ))}
    </nav>
  );
}
