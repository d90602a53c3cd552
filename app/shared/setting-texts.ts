/*
 * Holds the labels and explanations of settings in one table, and derives from that table both the
 * type of the valid setting keys and a lookup that returns a setting's two texts in English. A
 * setting takes two entries, whose keys differ only in their ending, `.label` or `.description`.
 * The label entry is the one that makes the setting known to the types; the lookup then rebuilds
 * both entry keys from the setting's key. So a setting is added or renamed in both entries at
 * once, and the type checker carries the change to callers of the lookup.
 */
import { defineTexts, type Entry } from './define-texts';

/** The names and explanations of all settings. Those that the page hides are in English only. */
export const settingTexts = defineTexts({
  'settings.field.IB_PORT.label': { en: 'IB API Port', he: 'פורט IB API' },
  'settings.field.IB_PORT.description': {
    en: 'Interactive Brokers API port read from IB_PORT in .env or saved settings.',
    he: 'הפורט של ה-API של Interactive Brokers, מתוך IB_PORT בקובץ \u200E.env או מההגדרות השמורות.',
  },
  'settings.field.IB_HOST.label': { en: 'Gateway Computer Address', he: 'כתובת מחשב ה-Gateway' },
  'settings.field.IB_HOST.description': {
    en: 'Use the default when IB Gateway or TWS is running on this computer.',
    he: 'השאירו את ברירת המחדל אם IB Gateway או TWS פועלים במחשב הזה.',
  },
  'settings.field.BROKER_PROFILE.label': { en: 'Active Broker', he: 'ברוקר פעיל' },
  'settings.field.BROKER_PROFILE.description': {
    en: 'Selects which broker handles account, positions, orders, cancel, and modify requests.',
    he: 'הברוקר שמטפל בחשבון, בפוזיציות ובפקודות: שליחה, ביטול ועדכון.',
  },
  'settings.field.SIM_ACCOUNT_STARTING_CASH.label': {
    en: 'Simulation Starting Cash',
    he: 'מזומן התחלתי בסימולציה',
  },
  'settings.field.SIM_ACCOUNT_STARTING_CASH.description': {
    en: 'Starting cash used when the local simulation broker account is reset.',
    he: 'המזומן שאיתו נפתח חשבון הסימולציה אחרי איפוס.',
  },
  'settings.field.SIM_BUYING_POWER_MULTIPLIER.label': {
    en: 'Simulation Buying Power Multiplier',
    he: 'מכפיל כוח הקנייה בסימולציה',
  },
  'settings.field.SIM_BUYING_POWER_MULTIPLIER.description': {
    en: 'Multiplier applied to equity for simulation buying-power checks.',
    he: 'כוח הקנייה בסימולציה הוא שווי החשבון כפול המספר הזה.',
  },
  'settings.field.SIM_COMMISSION_PER_SHARE.label': {
    en: 'Simulation Commission Per Share',
    he: 'עמלה למניה בסימולציה',
  },
  'settings.field.SIM_COMMISSION_PER_SHARE.description': {
    en: 'Commission charged per simulated share or unit filled.',
    he: 'העמלה על כל מניה או יחידה שמתבצעת בסימולציה.',
  },
  'settings.field.SIM_SLIPPAGE_BPS.label': {
    en: 'Simulation Slippage Bps',
    he: 'סליפג׳ בסימולציה (bps)',
  },
  'settings.field.SIM_SLIPPAGE_BPS.description': {
    en: 'Adverse slippage, in basis points, applied to simulated fills.',
    he: 'הסליפג׳ לרעתכם בביצועי הסימולציה, בנקודות בסיס.',
  },
  'settings.field.SIM_RESET_ON_START.label': {
    en: 'Reset Simulation On Start',
    he: 'איפוס הסימולציה בהפעלה',
  },
  'settings.field.SIM_RESET_ON_START.description': {
    en: 'When true, the simulation broker starts a fresh local demo account on server startup.',
    he: 'אם נבחר כן, חשבון הסימולציה מתחיל מחדש בכל הפעלה של השרת.',
  },
  'settings.field.ALPACA_TRADING_MODE.label': {
    en: 'Alpaca Trading Mode',
    he: 'מצב המסחר ב-Alpaca',
  },
  'settings.field.ALPACA_TRADING_MODE.description': {
    en: 'Use paper mode for Alpaca by default. Live mode requires an explicit live trading acknowledgement.',
    he: 'ברירת המחדל היא Paper. מצב Live דורש אישור מפורש למסחר אמיתי.',
  },
  'settings.field.ALPACA_API_KEY_ID.label': { en: 'Alpaca API Key ID', he: 'API Key ID של Alpaca' },
  'settings.field.ALPACA_API_KEY_ID.description': {
    en: 'Alpaca Trading API key ID for the selected paper or live account.',
    he: 'מזהה המפתח של Alpaca לחשבון ה-Paper או ה-Live שנבחר.',
  },
  'settings.field.ALPACA_API_SECRET_KEY.label': {
    en: 'Alpaca API Secret Key',
    he: 'API Secret Key של Alpaca',
  },
  'settings.field.ALPACA_API_SECRET_KEY.description': {
    en: "Alpaca Trading API secret key. It is stored in the system's keychain.",
    he: 'המפתח הסודי של Alpaca למסחר דרך ה-API. הוא נשמר בצרור המפתחות של המערכת.',
  },
  'settings.field.ALPACA_LIVE_TRADING_ACK.label': {
    en: 'Alpaca Live Trading Acknowledgement',
    he: 'אישור מסחר Live ב-Alpaca',
  },
  'settings.field.ALPACA_LIVE_TRADING_ACK.description': {
    en: 'Must be true before the server will submit live Alpaca orders.',
    he: 'השרת שולח פקודות Live ל-Alpaca רק אחרי שנבחר כאן כן.',
  },
  'settings.field.AI_OVERVIEW_CODEX_MODEL.label': {
    en: 'Trade Assistant Codex Model',
    he: 'עוזר המסחר: מודל Codex',
  },
  'settings.field.AI_OVERVIEW_CODEX_MODEL.description': {
    en: 'Model used when the trade assistant runs through Codex.',
    he: 'המודל של עוזר המסחר כשהוא פועל דרך Codex.',
  },
  'settings.field.AI_OVERVIEW_GEMINI_MODEL.label': {
    en: 'Trade Assistant Gemini Model',
    he: 'עוזר המסחר: מודל Gemini',
  },
  'settings.field.AI_OVERVIEW_GEMINI_MODEL.description': {
    en: 'Model used when the trade assistant runs through Gemini.',
    he: 'המודל של עוזר המסחר כשהוא פועל דרך Gemini.',
  },
  'settings.field.AI_OVERVIEW_REASONING_EFFORT.label': {
    en: 'Trade Assistant Detail',
    he: 'עוזר המסחר: פירוט',
  },
  'settings.field.AI_OVERVIEW_REASONING_EFFORT.description': {
    en: 'Controls how deeply the AI trade assistant thinks before answering.',
    he: 'כמה לעומק עוזר המסחר חושב לפני שהוא עונה.',
  },
  'settings.field.AI_DIRECTION_OPENAI_MODEL.label': {
    en: 'Direction Prediction Codex Model',
    he: 'חיזוי כיוון: מודל Codex',
  },
  'settings.field.AI_DIRECTION_OPENAI_MODEL.description': {
    en: 'Model used for AI direction prediction when routed through Codex.',
    he: 'המודל של חיזוי הכיוון כשהוא פועל דרך Codex.',
  },
  'settings.field.AI_DIRECTION_CLAUDE_MODEL.label': {
    en: 'Direction Prediction Claude Model',
    he: 'חיזוי כיוון: מודל Claude',
  },
  'settings.field.AI_DIRECTION_CLAUDE_MODEL.description': {
    en: 'Model used for AI direction prediction when routed through Claude Code.',
    he: 'המודל של חיזוי הכיוון כשהוא פועל דרך Claude Code.',
  },
  'settings.field.AI_DIRECTION_REASONING_EFFORT.label': {
    en: 'Direction Prediction Codex Detail',
    he: 'חיזוי כיוון: פירוט Codex',
  },
  'settings.field.AI_DIRECTION_REASONING_EFFORT.description': {
    en: 'Controls how deeply Codex analyzes the direction prediction setup. By default, as deeply as in the Copilot.',
    he: 'כמה לעומק Codex מנתח את הסטאפ לחיזוי הכיוון. כברירת מחדל, כמו בקופיילוט.',
  },
  'settings.field.AI_DIRECTION_CLAUDE_EFFORT.label': {
    en: 'Direction Prediction Claude Detail',
    he: 'חיזוי כיוון: פירוט Claude',
  },
  'settings.field.AI_DIRECTION_CLAUDE_EFFORT.description': {
    en: 'Controls how deeply Claude Code analyzes the direction prediction setup. By default, as chosen for Codex, else as deeply as in the Copilot.',
    he: 'כמה לעומק Claude Code מנתח את הסטאפ לחיזוי הכיוון. כברירת מחדל, כפי שנבחר ל-Codex, ואם לא נבחר, כמו בקופיילוט.',
  },
  'settings.field.AI_NEWS_CODEX_MODEL.label': {
    en: 'News Catalyst Codex Model',
    he: 'ניתוח חדשות: מודל Codex',
  },
  'settings.field.AI_NEWS_CODEX_MODEL.description': {
    en: 'Model used when news catalyst analysis runs through Codex.',
    he: 'המודל של ניתוח החדשות כשהוא פועל דרך Codex.',
  },
  'settings.field.AI_NEWS_CLAUDE_MODEL.label': {
    en: 'News Catalyst Claude Model',
    he: 'ניתוח חדשות: מודל Claude',
  },
  'settings.field.AI_NEWS_CLAUDE_MODEL.description': {
    en: 'Model used when news catalyst analysis runs through Claude Code.',
    he: 'המודל של ניתוח החדשות כשהוא פועל דרך Claude Code.',
  },
  'settings.field.AI_NEWS_CODEX_REASONING_EFFORT.label': {
    en: 'News Catalyst Detail',
    he: 'ניתוח חדשות: פירוט',
  },
  'settings.field.AI_NEWS_CODEX_REASONING_EFFORT.description': {
    en: 'Controls how deeply Codex analyzes news catalysts.',
    he: 'כמה לעומק Codex מנתח חדשות שמזיזות מניות.',
  },
  'settings.field.AI_NEWS_CLAUDE_EFFORT.label': {
    en: 'News Catalyst Claude Detail',
    he: 'ניתוח חדשות: פירוט Claude',
  },
  'settings.field.AI_NEWS_CLAUDE_EFFORT.description': {
    en: 'Controls how deeply Claude Code analyzes news catalysts.',
    he: 'כמה לעומק Claude Code מנתח חדשות שמזיזות מניות.',
  },
  'settings.field.X_FOLLOW_USERS.label': { en: 'X Accounts To Follow', he: 'חשבונות X למעקב' },
  'settings.field.X_FOLLOW_USERS.description': {
    en: 'Enter one X handle per line, or separate handles with commas.',
    he: 'חשבון X אחד בכל שורה, או מופרדים בפסיקים.',
  },
  'settings.field.NIMBREL_IDLE_TIMEOUT_MS.label': {
    en: 'Idle Data Saver Timeout',
    he: 'זמן עד לחיסכון בנתונים',
  },
  'settings.field.NIMBREL_IDLE_TIMEOUT_MS.description': {
    en: 'Milliseconds hidden, minimized, or locked before UI-only market-data streams are paused.',
    he: 'כמה אלפיות שנייה החלון מוסתר או ממוזער, או המחשב נעול, לפני שנעצרים נתוני השוק שנועדו לתצוגה בלבד.',
  },

  'settings.field.AI_NEWS_GEMINI_MODEL.label': 'News Catalyst Gemini Model',
  'settings.field.AI_NEWS_GEMINI_MODEL.description':
    'Model used when news catalyst analysis runs through Gemini.',
  'settings.field.TELEMETRY_ENABLED.label': 'Product Analytics and Error Reports',
  'settings.field.TELEMETRY_ENABLED.description':
    'Allows privacy-safe Firebase Analytics events and sanitized Google Error Reporting submissions. No prompts, balances, prices, quantities, symbols, or credentials are sent.',
  'settings.field.TELEMETRY_ERROR_ENDPOINT.label': 'Error Reporting Endpoint',
  'settings.field.TELEMETRY_ERROR_ENDPOINT.description':
    'Google-hosted HTTPS endpoint that receives sanitized app errors and forwards them to Google Cloud Error Reporting.',
});

/**
 * Takes the part between `settings.field.` and `.label` out of an entry key. `Text` stands alone
 * before `extends`, so TypeScript applies the condition to each member of a union separately and
 * joins the results. For example, `settings.field.IB_PORT.label` gives `IB_PORT`, while
 * `settings.field.IB_PORT.description` doesn't match and gives `never`, which disappears from a
 * union. If the condition were wrapped, as in `[Text] extends [...]`, the union would be tested as
 * a whole, fail because of the descriptions and leave only `never`.
 */
type KeyIn<Text> = Text extends `settings.field.${infer Key}.label` ? Key : never;
/**
 * A union of setting keys, such as `'IB_PORT' | 'IB_HOST'`, that follows the table by itself, so
 * there is no second list to update. It depends on `defineTexts` keeping the literal entry keys in
 * its return type: if they widened to `string`, nothing would match the pattern, and this type
 * would become `never`, which no key passed to `describeSetting` could satisfy. A setting that has
 * a description but no label is left out too, without an error here.
 */
export type SettingKey = KeyIn<keyof typeof settingTexts>;

/**
 * Picks the English text of an entry in either of its forms. An entry with translations is an
 * object, whose `en` is returned; a bare string is English already and is returned as it is. The
 * label of `IB_PORT` thus gives 'IB API Port' from its object, and that of `TELEMETRY_ENABLED`
 * gives its string unchanged. The check for a string is needed because a string has no `en`, and
 * TypeScript allows that access only once the string form is ruled out. Hebrew texts aren't used
 * on this path.
 */
const inEnglish = (entry: Entry): string => (typeof entry === 'string' ? entry : entry.en);

/**
 * Returns both texts under the field names that `SettingDefinition` uses. Because `key` is a
 * `SettingKey`, the two template strings have literal types that are checked against the table:
 * with strict type checking, a label whose description is missing or misspelled is an error here.
 * For `SIM_SLIPPAGE_BPS` it reads `settings.field.SIM_SLIPPAGE_BPS.label` and the matching
 * `.description`, so the label is 'Simulation Slippage Bps'. A key that arrives as plain text must
 * be narrowed to `SettingKey` first, since an unknown one has no fallback.
 */
export const describeSetting = (key: SettingKey) => ({
  label: inEnglish(settingTexts[`settings.field.${key}.label`]),
  description: inEnglish(settingTexts[`settings.field.${key}.description`]),
});
