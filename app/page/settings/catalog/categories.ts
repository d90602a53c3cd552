/** The layout of the settings page. The texts are `settings.category.*` and `.subgroup.*`. */
import {
  Bot,
  ChartCandlestick,
  FlaskConical,
  Newspaper,
  Plug,
  Server,
  Settings,
  Sparkles,
  User,
  Wallet,
  type LucideIcon,
} from 'lucide-react';
import { BROKER_IDS } from '../../../shared/broker-records';
import type { SettingField } from '../../../shared/settings';
import type { Translate } from '../../foundation/i18n';
import type { SettingsCategory, SettingsSubgroup, SubgroupAction } from '../types';

/**
 * The order here is the display order. `as const` keeps the ids as literal types, from which
 * SubgroupId is derived, and spreading BROKER_IDS gives each broker its own subgroup.
 */
const settingsCategories = [
  {
    id: 'trading',
    icon: ChartCandlestick,
    accent: 'accent',
    subgroups: ['active', ...BROKER_IDS],
  },
  { id: 'ai', icon: Sparkles, accent: 'violet', subgroups: ['claude', 'codex', 'gemini', 'news'] },
  { id: 'preferences', icon: User, accent: 'warn', subgroups: ['desktop'] },
] as const;

/**
 * Kept out of the list above because its subgroups aren't fixed: they are built from the fields
 * that have no place in a layout.
 */
const otherSettingsCategory = { id: 'other', icon: Settings, accent: 'neutral' } as const;

/**
 * Ties the list to subgroupLayouts: an id added above without a layout fails to compile.
 */
type SubgroupId = (typeof settingsCategories)[number]['subgroups'][number];

interface SubgroupLayout {
  icon: LucideIcon;
  action?: SubgroupAction;
  /**
   * Setting keys in display order. A key for which no field arrives is skipped.
   */
  keys: string[];
}

/**
 * A key removed from here doesn't vanish from the page: its field moves to the 'other' category. A
 * key listed in two subgroups would show in both.
 */
const subgroupLayouts: Record<SubgroupId, SubgroupLayout> = {
  active: { icon: Plug, keys: ['BROKER_PROFILE'] },
  ib: { icon: Server, keys: ['IB_PORT', 'IB_HOST'] },
  alpaca: {
    icon: Wallet,
    keys: [
      'ALPACA_TRADING_MODE',
      'ALPACA_API_KEY_ID',
      'ALPACA_API_SECRET_KEY',
      'ALPACA_LIVE_TRADING_ACK',
    ],
  },
  simulation: {
    icon: FlaskConical,
    action: 'simReset',
    keys: [
      'SIM_ACCOUNT_STARTING_CASH',
      'SIM_BUYING_POWER_MULTIPLIER',
      'SIM_COMMISSION_PER_SHARE',
      'SIM_SLIPPAGE_BPS',
      'SIM_RESET_ON_START',
    ],
  },
  claude: {
    icon: Bot,
    keys: [
      'AI_DIRECTION_CLAUDE_MODEL',
      'AI_DIRECTION_CLAUDE_EFFORT',
      'AI_NEWS_CLAUDE_MODEL',
      'AI_NEWS_CLAUDE_EFFORT',
    ],
  },
  codex: {
    icon: Bot,
    keys: [
      'AI_OVERVIEW_CODEX_MODEL',
      'AI_OVERVIEW_REASONING_EFFORT',
      'AI_DIRECTION_OPENAI_MODEL',
      'AI_DIRECTION_REASONING_EFFORT',
      'AI_NEWS_CODEX_MODEL',
      'AI_NEWS_CODEX_REASONING_EFFORT',
    ],
  },
  gemini: { icon: Bot, keys: ['AI_OVERVIEW_GEMINI_MODEL'] },
  news: { icon: Newspaper, action: 'xLogin', keys: ['X_FOLLOW_USERS'] },
  desktop: { icon: Settings, keys: ['NIMBREL_IDLE_TIMEOUT_MS'] },
};

/**
 * All keys that have a fixed place, gathered once when the module loads.
 */
const placedKeys = new Set(Object.values(subgroupLayouts).flatMap(({ keys }) => keys));

function buildSubgroup(id: SubgroupId, fields: SettingField[], t: Translate): SettingsSubgroup {
  // Takes `keys` out, so that only the icon and the optional action are copied into the subgroup.
  const { keys, ...layout } = subgroupLayouts[id];
  return {
    id,
    ...layout,
    label: t(`settings.subgroup.${id}.label`),
    description: t(`settings.subgroup.${id}.description`),
    fields: keys.flatMap((key) => fields.filter((field) => field.key === key)),
  };
}

/** Groups the remaining settings by the server's sections. */
function buildOtherSubgroups(fields: SettingField[]): SettingsSubgroup[] {
  // Any field without a layout lands here. That includes the hidden settings, unless prepareFields
  // has removed them before.
  const unplaced = fields.filter(({ key }) => !placedKeys.has(key));
  // Used for both the grouping and the filter below. They must agree, or fields with an empty
  // section would get a 'Misc' heading but be missing under it.
  const sectionOf = ({ section }: SettingField) => section || 'Misc';
  // The Set keeps one entry per section, in order of first appearance. The id is a simplified form
  // of the name: 'Data & Feeds' becomes 'data-feeds'.
  return [...new Set(unplaced.map(sectionOf))].map((section) => ({
    id: section.toLowerCase().replace(/[^a-z0-9]+/g, '-'),
    label: section,
    description: '',
    icon: otherSettingsCategory.icon,
    fields: unplaced.filter((field) => sectionOf(field) === section),
  }));
}

/** Returns the translated categories with their fields, omitting empty ones. */
export function buildCategories(fields: SettingField[], t: Translate): SettingsCategory[] {
  // Empty subgroups are dropped first, so that a category left without any can be recognized and
  // dropped below.
  const placed = settingsCategories.map((category) => ({
    ...category,
    subgroups: category.subgroups
      .map((id) => buildSubgroup(id, fields, t))
      .filter((subgroup) => subgroup.fields.length > 0),
  }));
  // The 'other' category comes last and disappears if every field has a fixed place. Labels are
  // added after the filter, so only categories that are shown get translated.
  return [...placed, { ...otherSettingsCategory, subgroups: buildOtherSubgroups(fields) }]
    .filter(({ subgroups }) => subgroups.length > 0)
    .map((category) => ({
      ...category,
      label: t(`settings.category.${category.id}.label`),
      tagline: t(`settings.category.${category.id}.tagline`),
    }));
}
