import { BROKER_IDS, type BrokerId } from '../../../shared/broker-records';
import type { AgentProbe, ConnectionStatus, TradingMode } from '../../../shared/onboarding';

/** In the order of the wizard. */
export const onboardingStepIds = ['welcome', 'mission', 'ai', 'ib', 'connect', 'ready'] as const;
/** The one that needs no account comes first. */
export const brokerIds = [...new Set<BrokerId>(['simulation', ...BROKER_IDS])];
export const aiAgentIds = ['claude', 'codex', 'gemini'] as const;
export const tradingModes: readonly TradingMode[] = ['paper', 'live'];
export const missionIds = ['discover', 'strategy', 'portfolio', 'explore'] as const;
export const connectionStatuses: readonly ConnectionStatus[] = [
  'idle',
  'verifying',
  'ok',
  'soft_fail',
  'hard_fail',
];

export type OnboardingStepId = (typeof onboardingStepIds)[number];
export type AiAgentId = (typeof aiAgentIds)[number];
export type MissionId = (typeof missionIds)[number];

export interface AgentState extends Partial<Omit<AgentProbe, 'agent' | 'status'>> {
  status: ConnectionStatus;
}

interface ConnectionState {
  status: ConnectionStatus;
  latencyMs?: number;
  error?: string;
  /** What the server reported, below the error. */
  details?: string;
  /** The server trades there: an "ok" alone is only a passed test. Not kept over a restart. */
  isSaved?: boolean;
  /** The running test will save the broker if it passes. */
  isSaving?: boolean;
}

export interface IbConnectionState extends ConnectionState {
  /** A one-line summary of the test result. */
  sample?: string;
  isReadOnly?: boolean;
}

export interface AlpacaConnectionState extends ConnectionState {
  /** Masked. */
  accountId?: string;
}

/** The state of the first-run wizard. Times are ISO 8601 UTC. */
export interface OnboardingState {
  schemaVersion: 1;
  step: OnboardingStepId;
  /** The completed steps, in order of completion. */
  completed: OnboardingStepId[];
  startedAt: string;
  lastSavedAt?: string;
  completedAt?: string;
  /** Port 0 means that it isn't known yet. */
  ib: { host: string; port: number; clientId: number; connection: IbConnectionState };
  agents: Record<AiAgentId, AgentState> & { selected: AiAgentId };
  broker: {
    selected: BrokerId;
    /** It is already in use, and the user hasn't clicked a card. */
    isKept?: boolean;
    /**
     * The user has clicked its card. Forgotten once the simulation is in use, and over a restart: another broker may
     * be set up by then.
     */
    isChosen?: boolean;
  };
  /** The keys stay in memory: only the local server gets them, with the connection test. */
  alpaca: {
    apiKey: string;
    secretKey: string;
    mode: TradingMode;
    connection: AlpacaConnectionState;
  };
  mission: { selected: MissionId };
}

export function createDefaultOnboardingState(): OnboardingState {
  return {
    schemaVersion: 1,
    step: 'welcome',
    completed: [],
    startedAt: new Date().toISOString(),
    ib: { host: '127.0.0.1', port: 0, clientId: 7, connection: { status: 'idle' } },
    agents: {
      claude: { status: 'idle' },
      codex: { status: 'idle' },
      gemini: { status: 'idle' },
      selected: 'claude',
    },
    broker: { selected: 'simulation' },
    alpaca: { apiKey: '', secretKey: '', mode: 'paper', connection: { status: 'idle' } },
    mission: { selected: 'discover' },
  };
}

/** There is nothing to connect to for the simulation, or for the broker that is already in use. */
export function isStepAllowed(
  step: OnboardingStepId,
  { selected, isKept }: OnboardingState['broker'],
): boolean {
  return step !== 'connect' || (selected !== 'simulation' && !isKept);
}

/** The steps that the progress bar shows. */
export const progressStepIds = onboardingStepIds.filter((step) => step !== 'welcome');

export function isOneOf<Value extends string>(
  list: readonly Value[],
  value: unknown,
): value is Value {
  return list.some((known) => known === value);
}
