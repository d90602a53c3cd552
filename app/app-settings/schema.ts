/** All settings that the user can change, in the order of the settings page and of the file. */
import { BROKER_IDS } from '../shared/broker-records';
import { describeSetting, type SettingKey } from '../shared/setting-texts';
import { REALTIME_NEWS_DEFAULT_X_HANDLES, type SettingDefinition } from '../shared/settings';

type Row = Omit<SettingDefinition, 'section' | 'label' | 'description'> & { key: SettingKey };

const detail = {
  type: 'select',
  options: ['low', 'medium', 'high'],
  valueLabels: { low: 'Fast', medium: 'Balanced', high: 'Detailed' },
} as const;

const claudeDetail = {
  type: 'select',
  options: [...detail.options, 'xhigh', 'max'],
  valueLabels: { ...detail.valueLabels, xhigh: 'Very Detailed', max: 'Maximum' },
} as const;

const falseOrTrue = {
  type: 'select',
  options: ['false', 'true'],
  valueLabels: { false: 'False', true: 'True' },
} as const;

const brokerConnection: Row[] = [
  { key: 'IB_PORT', type: 'number', defaultValue: '', placeholder: 'IB_PORT' },
  { key: 'IB_HOST', type: 'string', defaultValue: '127.0.0.1', placeholder: '127.0.0.1' },
  {
    key: 'BROKER_PROFILE',
    type: 'select',
    options: [...BROKER_IDS],
    valueLabels: { ib: 'Interactive Brokers', alpaca: 'Alpaca', simulation: 'Simulation Demo' },
    defaultValue: 'ib',
  },
  {
    key: 'SIM_ACCOUNT_STARTING_CASH',
    type: 'number',
    defaultValue: '100000',
    placeholder: '100000',
  },
  { key: 'SIM_BUYING_POWER_MULTIPLIER', type: 'number', defaultValue: '2', placeholder: '2' },
  { key: 'SIM_COMMISSION_PER_SHARE', type: 'number', defaultValue: '0', placeholder: '0' },
  { key: 'SIM_SLIPPAGE_BPS', type: 'number', defaultValue: '0', placeholder: '0' },
  { key: 'SIM_RESET_ON_START', ...falseOrTrue, defaultValue: 'false' },
  {
    key: 'ALPACA_TRADING_MODE',
    type: 'select',
    options: ['paper', 'live'],
    valueLabels: { paper: 'Paper', live: 'Live' },
    defaultValue: 'paper',
  },
  { key: 'ALPACA_API_KEY_ID', type: 'string', defaultValue: '', placeholder: 'APCA API key ID' },
  {
    key: 'ALPACA_API_SECRET_KEY',
    type: 'password',
    defaultValue: '',
    placeholder: 'APCA API secret',
  },
  { key: 'ALPACA_LIVE_TRADING_ACK', ...falseOrTrue, defaultValue: 'false' },
];

const aiAssistant: Row[] = [
  { key: 'AI_OVERVIEW_CODEX_MODEL', type: 'string', defaultValue: '', placeholder: '' },
  {
    key: 'AI_OVERVIEW_GEMINI_MODEL',
    type: 'string',
    defaultValue: 'gemini-3.1-pro',
    placeholder: 'gemini-3.1-pro',
  },
  { key: 'AI_OVERVIEW_REASONING_EFFORT', ...detail, defaultValue: 'high' },
  { key: 'AI_DIRECTION_OPENAI_MODEL', type: 'string', defaultValue: '', placeholder: '' },
  {
    key: 'AI_DIRECTION_CLAUDE_MODEL',
    type: 'string',
    defaultValue: 'sonnet',
    placeholder: 'sonnet',
  },
  { key: 'AI_DIRECTION_REASONING_EFFORT', ...detail, defaultValue: '' },
  { key: 'AI_DIRECTION_CLAUDE_EFFORT', ...claudeDetail, defaultValue: '' },
];

const aiNewsCatalyst: Row[] = [
  {
    key: 'AI_NEWS_CODEX_MODEL',
    type: 'string',
    defaultValue: '',
    placeholder: 'Defaults to direction model',
  },
  {
    key: 'AI_NEWS_GEMINI_MODEL',
    type: 'string',
    defaultValue: '',
    placeholder: 'Defaults to Gemini direction model',
  },
  {
    key: 'AI_NEWS_CLAUDE_MODEL',
    type: 'string',
    defaultValue: '',
    placeholder: 'Defaults to Claude direction model',
  },
  {
    key: 'AI_NEWS_CODEX_REASONING_EFFORT',
    ...detail,
    options: ['', ...detail.options],
    defaultValue: '',
  },
  {
    key: 'AI_NEWS_CLAUDE_EFFORT',
    ...claudeDetail,
    options: ['', ...claudeDetail.options],
    defaultValue: '',
  },
  {
    key: 'X_FOLLOW_USERS',
    type: 'textarea',
    defaultValue: REALTIME_NEWS_DEFAULT_X_HANDLES.join('\n'),
    placeholder: REALTIME_NEWS_DEFAULT_X_HANDLES.join('\n'),
  },
];

const desktop: Row[] = [
  { key: 'NIMBREL_IDLE_TIMEOUT_MS', type: 'number', defaultValue: '600000', placeholder: '600000' },
];

const telemetry: Row[] = [
  {
    key: 'TELEMETRY_ENABLED',
    type: 'select',
    options: ['true', 'false'],
    valueLabels: { true: 'Enabled', false: 'Disabled' },
    defaultValue: String(process.env['NODE_ENV'] === 'production'),
  },
  { key: 'TELEMETRY_ERROR_ENDPOINT', type: 'string', defaultValue: '', placeholder: 'https://...' },
];

const sections: Record<string, Row[]> = {
  'Broker Connection': brokerConnection,
  'AI Assistant': aiAssistant,
  'AI News Catalyst': aiNewsCatalyst,
  Desktop: desktop,
  Telemetry: telemetry,
};

export const SETTINGS_DEFINITIONS: readonly SettingDefinition[] = Object.entries(sections).flatMap(
  ([section, rows]) => rows.map((row) => ({ section, ...describeSetting(row.key), ...row })),
);

export const SETTING_KEYS: ReadonlySet<string> = new Set(
  SETTINGS_DEFINITIONS.map(({ key }) => key),
);

/** The settings stored in the system keychain, never in the file. */
export const SECRET_SETTING_KEYS: readonly string[] = SETTINGS_DEFINITIONS.filter(
  ({ type }) => type === 'password',
).map(({ key }) => key);
