/** The allowlist: no other event or parameter ever leaves the page. */

const eventNames = [
  'app_start',
  'screen_view',
  'login',
  'logout',
  'onboarding_step',
  'onboarding_complete',
  'feature_open',
  'watchlist_action',
  'chart_action',
  'scanner_run',
  'research_action',
  'strategy_action',
  'backtest_run',
  'ai_research_job',
  'ai_prediction_job',
  'ai_trade_assistant',
  'order_action',
  'positions_action',
  'performance_action',
  'api_request',
  'socket_status',
  'broker_status',
  'market_data_status',
  'update_action',
  'app_error',
  'web_vital',
] as const;

/**
 * `sanitizeTelemetryParams` drops a name that isn't listed here without an error, so a new
 * parameter has to be added before it can be sent.
 */
const parameterNames = [
  'feature',
  'action',
  'status',
  'broker',
  'trading_mode',
  'mission',
  'ai_agent',
  'order_type',
  'side',
  'tp_enabled',
  'sl_enabled',
  'endpoint_group',
  'duration_bucket',
  'result_bucket',
  'status_code_bucket',
  'screen_name',
  'route',
  'source',
  'severity',
  'error_type',
  'error_name',
  'fatal',
  'app_version',
  'platform',
  'build_channel',
  'environment',
  'is_packaged',
  'debug_mode',
] as const;

export type TelemetryEventName = (typeof eventNames)[number];
/**
 * Null and undefined are allowed so that callers can pass optional values straight on; sanitizing
 * removes them.
 */
export type TelemetryParams = {
  [Name in (typeof parameterNames)[number]]?: string | number | boolean | null | undefined;
};

/**
 * The types above don't exist at run time, so these sets serve the checks there. They are typed by
 * `string` because `has` must accept a name that may not be on the list.
 */
export const TELEMETRY_EVENT_NAMES: ReadonlySet<string> = new Set(eventNames);
export const TELEMETRY_PARAM_NAMES: ReadonlySet<string> = new Set(parameterNames);
