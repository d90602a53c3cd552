/** All settings that the user can change, in the order of the settings page and of the file. */
import { BROKER_IDS } from '../shared/broker-records';
import { DEFAULT_X_ACCOUNTS, type SettingDefinition } from '../shared/settings';

type Row = Omit<SettingDefinition, 'section'>;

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
  {
    key: 'IB_PORT',
    label: 'IB API Port',
    type: 'number',
    defaultValue: '',
    placeholder: 'IB_PORT',
    description: 'Interactive Brokers API port read from IB_PORT in .env or saved settings.',
  },
  {
    key: 'IB_HOST',
    label: 'Gateway Computer Address',
    type: 'string',
    defaultValue: '127.0.0.1',
    placeholder: '127.0.0.1',
    description: 'Use the default when IB Gateway or TWS is running on this computer.',
  },
  {
    key: 'BROKER_PROFILE',
    label: 'Active Broker',
    type: 'select',
    options: [...BROKER_IDS],
    valueLabels: {
      ib: 'Interactive Brokers',
      alpaca: 'Alpaca',
      simulation: 'Simulation Demo',
    },
    defaultValue: 'ib',
    description:
      'Selects which broker handles account, positions, orders, cancel, and modify requests.',
  },
  {
    key: 'SIM_ACCOUNT_STARTING_CASH',
    label: 'Simulation Starting Cash',
    type: 'number',
    defaultValue: '100000',
    placeholder: '100000',
    description: 'Starting cash used when the local simulation broker account is reset.',
  },
  {
    key: 'SIM_BUYING_POWER_MULTIPLIER',
    label: 'Simulation Buying Power Multiplier',
    type: 'number',
    defaultValue: '2',
    placeholder: '2',
    description: 'Multiplier applied to equity for simulation buying-power checks.',
  },
  {
    key: 'SIM_COMMISSION_PER_SHARE',
    label: 'Simulation Commission Per Share',
    type: 'number',
    defaultValue: '0',
    placeholder: '0',
    description: 'Commission charged per simulated share or unit filled.',
  },
  {
    key: 'SIM_SLIPPAGE_BPS',
    label: 'Simulation Slippage Bps',
    type: 'number',
    defaultValue: '0',
    placeholder: '0',
    description: 'Adverse slippage, in basis points, applied to simulated fills.',
  },
  {
    key: 'SIM_RESET_ON_START',
    label: 'Reset Simulation On Start',
    ...falseOrTrue,
    defaultValue: 'false',
    description:
      'When true, the simulation broker starts a fresh local demo account on server startup.',
  },
  {
    key: 'ALPACA_TRADING_MODE',
    label: 'Alpaca Trading Mode',
    type: 'select',
    options: ['paper', 'live'],
    valueLabels: { paper: 'Paper', live: 'Live' },
    defaultValue: 'paper',
    description:
      'Use paper mode for Alpaca by default. Live mode requires an explicit live trading acknowledgement.',
  },
  {
    key: 'ALPACA_API_KEY_ID',
    label: 'Alpaca API Key ID',
    type: 'string',
    defaultValue: '',
    placeholder: 'APCA API key ID',
    description: 'Alpaca Trading API key ID for the selected paper or live account.',
  },
  {
    key: 'ALPACA_API_SECRET_KEY',
    label: 'Alpaca API Secret Key',
    type: 'password',
    defaultValue: '',
    placeholder: 'APCA API secret',
    description: "Alpaca Trading API secret key. It is stored in the system's keychain.",
  },
  {
    key: 'ALPACA_LIVE_TRADING_ACK',
    label: 'Alpaca Live Trading Acknowledgement',
    ...falseOrTrue,
    defaultValue: 'false',
    description: 'Must be true before the server will submit live Alpaca orders.',
  },
];

const aiAssistant: Row[] = [
  {
    key: 'AI_OVERVIEW_CODEX_MODEL',
    label: 'Trade Assistant Codex Model',
    type: 'string',
    defaultValue: '',
    placeholder: '',
    description: 'Model used when the trade assistant runs through Codex.',
  },
  {
    key: 'AI_OVERVIEW_GEMINI_MODEL',
    label: 'Trade Assistant Gemini Model',
    type: 'string',
    defaultValue: 'gemini-3.1-pro',
    placeholder: 'gemini-3.1-pro',
    description: 'Model used when the trade assistant runs through Gemini.',
  },
  {
    key: 'AI_OVERVIEW_REASONING_EFFORT',
    label: 'Trade Assistant Detail',
    ...detail,
    defaultValue: 'high',
    description: 'Controls how deeply the AI trade assistant thinks before answering.',
  },
  {
    key: 'AI_DIRECTION_OPENAI_MODEL',
    label: 'Direction Prediction Codex Model',
    type: 'string',
    defaultValue: '',
    placeholder: '',
    description: 'Model used for AI direction prediction when routed through Codex.',
  },
  {
    key: 'AI_DIRECTION_CLAUDE_MODEL',
    label: 'Direction Prediction Claude Model',
    type: 'string',
    defaultValue: 'sonnet',
    placeholder: 'sonnet',
    description: 'Model used for AI direction prediction when routed through Claude Code.',
  },
  {
    key: 'AI_DIRECTION_REASONING_EFFORT',
    label: 'Direction Prediction Codex Detail',
    ...detail,
    defaultValue: '',
    description: 'Controls how deeply Codex analyzes the direction prediction setup.',
  },
  {
    key: 'AI_DIRECTION_CLAUDE_EFFORT',
    label: 'Direction Prediction Claude Detail',
    ...claudeDetail,
    defaultValue: '',
    description: 'Controls how deeply Claude Code analyzes the direction prediction setup.',
  },
];

const aiNewsCatalyst: Row[] = [
  {
    key: 'AI_NEWS_CODEX_MODEL',
    label: 'News Catalyst Codex Model',
    type: 'string',
    defaultValue: '',
    placeholder: 'Defaults to direction model',
    description: 'Model used when news catalyst analysis runs through Codex.',
  },
  {
    key: 'AI_NEWS_GEMINI_MODEL',
    label: 'News Catalyst Gemini Model',
    type: 'string',
    defaultValue: '',
    placeholder: 'Defaults to Gemini direction model',
    description: 'Model used when news catalyst analysis runs through Gemini.',
  },
  {
    key: 'AI_NEWS_CLAUDE_MODEL',
    label: 'News Catalyst Claude Model',
    type: 'string',
    defaultValue: '',
    placeholder: 'Defaults to Claude direction model',
    description: 'Model used when news catalyst analysis runs through Claude Code.',
  },
  {
    key: 'AI_NEWS_CODEX_REASONING_EFFORT',
    label: 'News Catalyst Detail',
    ...detail,
    options: ['', ...detail.options],
    defaultValue: '',
    description: 'Controls how deeply Codex analyzes news catalysts.',
  },
  {
    key: 'AI_NEWS_CLAUDE_EFFORT',
    label: 'News Catalyst Claude Detail',
    ...claudeDetail,
    options: ['', ...claudeDetail.options],
    defaultValue: '',
    description: 'Controls how deeply Claude Code analyzes news catalysts.',
  },
  {
    key: 'X_FOLLOW_USERS',
    label: 'X Accounts To Follow',
    type: 'textarea',
    defaultValue: DEFAULT_X_ACCOUNTS.join('\n'),
    placeholder: DEFAULT_X_ACCOUNTS.join('\n'),
    description: 'Enter one X handle per line, or separate handles with commas.',
  },
];

const desktop: Row[] = [
  {
    key: 'NIMBREL_IDLE_TIMEOUT_MS',
    label: 'Idle Data Saver Timeout',
    type: 'number',
    defaultValue: '600000',
    placeholder: '600000',
    description:
      'Milliseconds hidden, minimized, or locked before UI-only market-data streams are paused.',
  },
];

const telemetry: Row[] = [
  {
    key: 'TELEMETRY_ENABLED',
    label: 'Product Analytics and Error Reports',
    type: 'select',
    options: ['true', 'false'],
    valueLabels: { true: 'Enabled', false: 'Disabled' },
    defaultValue: String(process.env['NODE_ENV'] === 'production'),
    description:
      'Allows privacy-safe Firebase Analytics events and sanitized Google Error Reporting submissions. No prompts, balances, prices, quantities, symbols, or credentials are sent.',
  },
  {
    key: 'TELEMETRY_ERROR_ENDPOINT',
    label: 'Error Reporting Endpoint',
    type: 'string',
    defaultValue: '',
    placeholder: 'https://...',
    description:
      'Google-hosted HTTPS endpoint that receives sanitized app errors and forwards them to Google Cloud Error Reporting.',
  },
];

const sections: Record<string, Row[]> = {
  'Broker Connection': brokerConnection,
  'AI Assistant': aiAssistant,
  'AI News Catalyst': aiNewsCatalyst,
  Desktop: desktop,
  Telemetry: telemetry,
};

export const SETTINGS_DEFINITIONS: readonly SettingDefinition[] = Object.entries(sections).flatMap(
  ([section, rows]) => rows.map((row) => ({ section, ...row })),
);

export const SETTING_KEYS: ReadonlySet<string> = new Set(
  SETTINGS_DEFINITIONS.map(({ key }) => key),
);

/** The settings stored in the system keychain, never in the file. */
export const SECRET_SETTING_KEYS: readonly string[] = SETTINGS_DEFINITIONS.filter(
  ({ type }) => type === 'password',
).map(({ key }) => key);
