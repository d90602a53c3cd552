/*
 * Defines the navigation links as constant data, which `NavigationList` renders from top to
 * bottom. Each path also serves as the React key there, so no two entries may share one.
 */
import {
  CandlestickChart,
  ChartNoAxesCombined,
  FileSearch,
  List,
  Radar,
  Settings,
  type LucideIcon,
} from 'lucide-react';
import type { TextKey } from '../i18n';

interface NavigationEntry {
  path: string;
  /**
   * Must be an existing text key that also starts with `nav.`, so a mistyped or unrelated key
   * fails to compile.
   */
  name: TextKey & `nav.${string}`;
  icon: LucideIcon;
}

/** The screens of the workspace, in the order of the navigation. */
export const navigationEntries = [
  { path: '/watchlist', name: 'nav.watchList', icon: List },
  { path: '/ai-research', name: 'nav.aiResearch', icon: FileSearch },
  { path: '/stock-scanner', name: 'nav.stockScanner', icon: Radar },
  { path: '/trading-monitor', name: 'nav.tradingMonitor', icon: ChartNoAxesCombined },
  { path: '/chart', name: 'nav.chart', icon: CandlestickChart },
  { path: '/settings', name: 'nav.settings', icon: Settings },
] as const satisfies NavigationEntry[];
