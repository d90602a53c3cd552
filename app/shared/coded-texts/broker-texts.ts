import { defineTexts } from '../define-texts';

/** About reading accounts, and what only one of the brokers refuses. */
export const brokerTexts = defineTexts({
  POSITIONS_NOT_LOADED: { en: 'Failed to load positions', he: 'טעינת הפוזיציות נכשלה' },
  TRADES_NOT_LOADED: { en: 'Failed to fetch trades', he: 'טעינת הפקודות והעסקאות נכשלה' },

  SIMULATION_BUYING_POWER: {
    en: 'Simulation buying power is insufficient for {{quantity}} {{symbol}}.',
    he: 'כוח הקנייה בסימולציה לא מספיק ל-{{quantity}} {{symbol}}.',
  },
  SIMULATION_NO_PRICE: {
    en: 'Simulation has no usable price for {{symbol}}. Wait for a quote or use a priced limit order.',
    he: 'לסימולציה אין עדיין מחיר של {{symbol}}. המתינו למחיר, או שלחו פקודת לימיט.',
  },
  SIMULATION_NO_ORDER: {
    en: 'Simulation order {{id}} was not found.',
    he: 'הפקודה {{id}} לא נמצאה בסימולציה.',
  },
  SIMULATION_ORDER_ENDED: {
    en: 'Simulation order {{id}} is already {{status}}.',
    he: 'הפקודה {{id}} כבר הסתיימה ({{status}}).',
  },
  SIMULATION_ORDER_FIXED: {
    en: 'Simulation order {{id}} cannot be modified while {{status}}.',
    he: 'אי אפשר לשנות את הפקודה {{id}} במצבה הנוכחי ({{status}}).',
  },
  SIMULATION_BAD_QUANTITY: {
    en: 'Simulation order quantity is invalid.',
    he: 'הכמות של הפקודה לא תקינה.',
  },
  SIMULATION_BAD_PRICE: {
    en: 'Simulation order price is invalid.',
    he: 'המחיר של הפקודה לא תקין.',
  },

  MARKET_ORDER_HAS_NO_PRICE: {
    en: 'A market order has no price to change.',
    he: 'לפקודת מרקט אין מחיר שאפשר לשנות.',
  },
  PARTLY_FILLED: {
    en: '{{filled}} shares of this order are filled already.',
    he: 'כבר בוצעו {{filled}} מניות מהפקודה הזו.',
  },

  ALPACA_LIVE_BLOCKED: {
    en: 'Alpaca live trading is blocked until ALPACA_LIVE_TRADING_ACK=true is configured.',
    he: 'המסחר בכסף אמיתי ב-Alpaca חסום עד שתאשרו אותו בהגדרות.',
  },
  ALPACA_ACCOUNT_BLOCKED: {
    en: 'Alpaca takes no orders for this account now. Its own site says why.',
    he: 'Alpaca לא מקבלת כרגע פקודות לחשבון הזה. הסיבה מופיעה באתר שלה.',
  },
  ALPACA_TIMEOUT: {
    en: 'Alpaca request timed out: {{request}}',
    he: 'Alpaca לא ענתה בזמן ({{request}})',
  },
  ALPACA_UNREACHABLE: {
    en: "Alpaca can't be reached: {{reason}}",
    he: 'אין חיבור ל-Alpaca ({{reason}})',
  },
  ALPACA_WASH_TRADE: {
    en: 'Alpaca refuses the order as a potential wash trade, because of an open order in the opposite direction.',
    he: 'Alpaca דחתה את הפקודה, כי היא עלולה להתבצע מול פקודה פתוחה אחרת שלכם, בכיוון ההפוך.',
  },
  ALPACA_ORDER_AGAINST: {
    en: 'Alpaca refuses the order while one in the opposite direction is open: {{orders}}.',
    he: 'Alpaca דוחה את הפקודה כל עוד פתוחה פקודה בכיוון ההפוך: {{orders}}.',
  },
  ALPACA_BUYING_POWER: {
    en: 'Alpaca refuses the order: not enough buying power.',
    he: 'Alpaca דחתה את הפקודה: אין מספיק כוח קנייה.',
  },
  ALPACA_SHARES_TAKEN: {
    en: 'Alpaca refuses the order. Shares that are free to close: {{available}}. Open orders may hold the rest.',
    he: 'Alpaca דחתה את הפקודה. מניות שפנויות לסגירה: {{available}}. ייתכן שפקודות פתוחות תופסות את השאר.',
  },
  ALPACA_OPPOSITE_ORDER: {
    en: 'Alpaca opens no position while an order in the opposite direction is open. Cancel that one first.',
    he: 'Alpaca לא פותחת פוזיציה כשיש פקודה פתוחה בכיוון ההפוך. בטלו אותה קודם.',
  },
  ALPACA_STOP_TOO_NEAR: {
    en: 'Alpaca refuses the order: its stop-loss is too close to the entry price or the market price, or has passed it.',
    he: 'Alpaca דחתה את הפקודה: הסטופ-לוס קרוב מדי למחיר הכניסה או למחיר השוק, או שכבר עבר אותם.',
  },
  ALPACA_STOCKS_ONLY: {
    en: 'Alpaca stock trading currently supports equity symbols only. "{{symbol}}" is not a supported stock symbol.',
    he: 'ב-Alpaca אפשר לסחור כאן רק במניות, ו-"{{symbol}}" אינו סימול של מניה.',
  },
  ALPACA_EXITS_IN_EXTENDED_HOURS: {
    en: 'Alpaca advanced orders with take-profit or stop-loss do not support extended-hours trading.',
    he: 'Alpaca לא מקבלת טייק-פרופיט או סטופ-לוס בפקודה של המסחר המורחב.',
  },
  ALPACA_STOP_WITH_EXITS: {
    en: 'Alpaca takes a stop order only without take-profit and stop-loss. With them, enter at market or by a limit order.',
    he: 'Alpaca מקבלת פקודת סטופ רק ללא טייק-פרופיט וסטופ-לוס. איתם, אפשר להיכנס במחיר שוק או בפקודת לימיט.',
  },
  ALPACA_WAITS_FOR_OPEN: {
    en: "Alpaca can't change an order that still waits for the market to open. Cancel it and send a new order.",
    he: 'Alpaca לא יכולה לשנות פקודה שממתינה לפתיחת השוק. בטלו אותה ושלחו פקודה חדשה.',
  },
  ALPACA_ORDER_ON_ITS_WAY: {
    en: 'The order is on its way to the market. Try again in a moment.',
    he: 'הפקודה בדרך לשוק. נסו שוב בעוד רגע.',
  },
  ALPACA_CHANGE_UNDER_WAY: {
    en: 'An earlier change of the order is under way. Try again in a moment.',
    he: 'שינוי קודם של הפקודה עדיין מתבצע. נסו שוב בעוד רגע.',
  },
  ALPACA_CANCEL_UNDER_WAY: { en: 'The order is being cancelled.', he: 'הפקודה נמצאת בביטול.' },
  ALPACA_PARTLY_FILLED: {
    en: '{{filled}} shares of this order are filled already, and Alpaca could fill them again after a change. Cancel it and send the rest as a new order.',
    he: 'כבר בוצעו {{filled}} מניות מהפקודה הזו, ואחרי שינוי Alpaca עלולה לבצע אותן שוב. בטלו אותה ושלחו את היתרה כפקודה חדשה.',
  },
  ALPACA_NOT_CHANGEABLE: {
    en: "This order can't be changed here. Cancel it and send a new one.",
    he: 'אי אפשר לשנות את הפקודה הזו כאן. בטלו אותה ושלחו פקודה חדשה.',
  },
  ALPACA_CHANGE_REFUSED: {
    en: 'Alpaca has refused the change. The order stays as it was.',
    he: 'Alpaca דחתה את השינוי. הפקודה נשארה כפי שהייתה.',
  },
  ALPACA_CHANGE_SLOW: {
    en: "Alpaca hasn't confirmed the change yet",
    he: 'Alpaca עדיין לא אישרה את השינוי',
  },
  ALPACA_CANCEL_SLOW: {
    en: "Alpaca is still cancelling the order, so the changed one wasn't sent. Send it as a new order once the old one is gone.",
    he: 'Alpaca עדיין מבטלת את הפקודה, ולכן הפקודה המעודכנת לא נשלחה. שלחו אותה כפקודה חדשה אחרי שהקודמת תיעלם.',
  },
  ALPACA_ORDER_GONE: {
    en: 'The order was cancelled for the change, and Alpaca takes neither the new nor the old one: {{reason}}. Send it as a new order.',
    he: 'הפקודה בוטלה לצורך השינוי, ו-Alpaca לא מקבלת לא את החדשה ולא את הקודמת: {{reason}}. שלחו אותה כפקודה חדשה.',
  },
  ALPACA_FILLED_DURING_CHANGE: {
    en: '{{filled}} shares were filled before the change, and what was left is cancelled. Send it as a new order.',
    he: '{{filled}} מניות בוצעו לפני השינוי, והיתרה בוטלה. שלחו אותה כפקודה חדשה.',
  },
  ALPACA_STILL_FILLS: {
    en: 'Orders are being filled at this moment. Try again shortly.',
    he: 'פקודות מתבצעות ברגע זה. נסו שוב בעוד רגע.',
  },

  IB_CONNECTION_LOST: {
    en: 'IB connection is unavailable.',
    he: 'אין חיבור ל-Interactive Brokers.',
  },
  IB_SERVICE_STOPPED: {
    en: 'IB service process stopped. Reconnecting automatically.',
    he: 'החיבור ל-Interactive Brokers נקטע, ומתחדש מעצמו.',
  },

  // Those of the IB service, which names them by their codes.
  IB_UNREACHABLE: {
    en: '{{reason}}.',
    he: 'אין חיבור ל-Interactive Brokers: {{reason}}.',
  },
  IB_READ_ONLY: {
    en: 'IB Gateway is read-only and refuses orders. There, open Configure, Settings, API, Settings, and clear Read-Only API.',
    he: 'התוכנה IB Gateway מוגדרת לקריאה בלבד ודוחה פקודות. פתחו בה את Configure, Settings, API, Settings, ובטלו את הסימון Read-Only API.',
  },
  IB_SERVICE_TIMEOUT: {
    en: 'IB service request timed out: {{action}}',
    he: 'התוכנה IB Gateway לא ענתה בזמן ({{action}})',
  },
  IB_NOT_CONNECTED: {
    en: 'Not connected to IB Gateway at {{address}}.',
    he: 'אין חיבור ל-IB Gateway בכתובת {{address}}.',
  },
  IB_OTHER_PORT: {
    en: 'Not connected. An account answers on port {{port}}: to use it, test the connection in Settings and save.',
    he: 'אין חיבור. בפורט {{port}} נמצא חשבון שעונה: כדי לעבור אליו, בדקו את החיבור בהגדרות ושמרו.',
  },
  IB_ORDER_NOT_PLACED: {
    en: 'IB Gateway does not answer. The order was not placed.',
    he: 'התוכנה IB Gateway לא עונה. הפקודה לא נשלחה.',
  },
  IB_NOT_CONFIRMED: {
    en: 'IB Gateway has not confirmed it.',
    he: 'התוכנה IB Gateway לא שלחה אישור.',
  },
  IB_ORDER_REFUSED: {
    en: 'The parent order was refused: {{reason}}.',
    he: 'פקודת הכניסה נדחתה: {{reason}}.',
  },
  IB_TAKE_PROFIT_REFUSED: {
    en: 'The take-profit order was refused: {{reason}}.',
    he: 'פקודת הטייק-פרופיט נדחתה: {{reason}}.',
  },
  IB_STOP_LOSS_REFUSED: {
    en: 'The stop-loss order was refused: {{reason}}.',
    he: 'פקודת הסטופ-לוס נדחתה: {{reason}}.',
  },
  IB_NOT_A_US_SHARE: {
    en: "{{symbol}} isn't a US share at Interactive Brokers.",
    he: 'הסימול {{symbol}} אינו מניה אמריקאית ב-Interactive Brokers.',
  },
  IB_ORDER_NOT_OPEN: {
    en: 'Order {{id}} is not open any more.',
    he: 'הפקודה {{id}} כבר לא פתוחה.',
  },
  IB_ORDER_OF_ANOTHER_PROGRAM: {
    en: 'The order was placed by another program (API client {{client}}), which is connected now. Only there can it be changed or cancelled.',
    he: 'הפקודה נשלחה מתוכנה אחרת (API client {{client}}) שמחוברת עכשיו. רק שם אפשר לשנות או לבטל אותה.',
  },
  IB_CHANGE_IT_THERE: {
    en: 'This {{kind}} order can only be changed where it was placed.',
    he: 'את הפקודה הזו ({{kind}}) אפשר לשנות רק במקום שממנו נשלחה.',
  },
  IB_FILLED_BEFORE_CHANGE: {
    en: 'The order was filled before the change reached it.',
    he: 'הפקודה בוצעה לפני שהשינוי הגיע אליה.',
  },
  IB_EXITS_SMALLER: {
    en: '{{reason}}. Its exits may now cover only {{quantity}} shares. Check your open orders.',
    he: 'השינוי נכשל ({{reason}}). ייתכן שפקודות היציאה שלה מכסות עכשיו רק {{quantity}} מניות: בדקו את הפקודות הפתוחות.',
  },
  IB_EXIT_NOT_GROWN: {
    en: 'The order was changed, but an exit may still cover only {{quantity}} shares: {{reason}}. Check your open orders.',
    he: 'הפקודה שונתה, אבל ייתכן שפקודת יציאה עדיין מכסה רק {{quantity}} מניות: {{reason}}. בדקו את הפקודות הפתוחות.',
  },
  IB_FILLED_BEFORE_CANCEL: {
    en: 'The order was filled before the cancel reached it.',
    he: 'הפקודה בוצעה לפני שהביטול הגיע אליה.',
  },
});
