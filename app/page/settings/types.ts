import type { LucideIcon } from 'lucide-react';
import type { BrokerHealth, BrokerId } from '../../shared/broker-records';
import type { SettingField } from '../../shared/settings';
import type { Tone } from '../foundation/ui';

/** The form's values by setting key. An empty one means the default. */
export type SettingValues = Readonly<Record<string, string>>;

export type EditSetting = (key: string, text: string) => void;

export type BrokerStatuses = Partial<Record<BrokerId, BrokerHealth>>;

export type SubgroupAction = 'xLogin' | 'simReset';

export interface SettingsSubgroup {
  id: string;
  label: string;
  description: string;
  icon: LucideIcon;
  action?: SubgroupAction | undefined;
  fields: SettingField[];
}

export interface SettingsCategory {
  id: string;
  label: string;
  tagline: string;
  icon: LucideIcon;
  accent: Tone;
  subgroups: SettingsSubgroup[];
}

/** A category's fields, including those of unselected brokers and agents. */
export interface FieldCounts {
  total: number;
  edited: number;
  /** Null without a search. */
  matches: number | null;
}
