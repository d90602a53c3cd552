/*
 * Lists the workspace's screens as plain data, from which `WorkspaceFrame` builds its navigation
 * links. The order of the array is the order on screen.
 */
import {
  CandlestickChart,
  ChartNoAxesCombined,
  FileSearch,
  List,
  Radar,
  Settings,
} from 'lucide-react';
import type { ReactNode } from 'react';

/**
 * The id is also part of a translation key: `WorkspaceFrame` shows `nav.chart` for `chart`. A new
 * id therefore needs a text in each language too.
 */
export type ScreenId =
  'watchList' | 'chart' | 'stockScanner' | 'aiResearch' | 'tradingMonitor' | 'settings';

export interface ScreenLink {
  id: ScreenId;
  path: string;
  icon: ReactNode;
}

/** The screens of the workspace, in the order of the navigation. */
export const screenLinks: ScreenLink[] = [
  { id: 'watchList', path: '/watchlist', icon: <List size={16} /> },
  { id: 'chart', path: '/chart', icon: <CandlestickChart size={16} /> },
  { id: 'stockScanner', path: '/stock-scanner', icon: <Radar size={16} /> },
  { id: 'aiResearch', path: '/ai-research', icon: <FileSearch size={16} /> },
  { id: 'tradingMonitor', path: '/trading-monitor', icon: <ChartNoAxesCombined size={16} /> },
  { id: 'settings', path: '/settings', icon: <Settings size={16} /> },
];
