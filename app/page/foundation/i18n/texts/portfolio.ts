import { defineTexts } from '../../../../shared/define-texts';

export const portfolioTexts = defineTexts({
  'dailyTrades.title': { en: 'Daily Trades', he: 'עסקאות היום' },
  'dailyTrades.orders': {
    en: '{{count}} {{count|order|orders}}',
    he: '{{count}} {{count|פקודה|פקודות}}',
  },
  'dailyTrades.closed': {
    en: '{{count}} {{count|closed trade|closed trades}}',
    he: '{{count}} {{count|עסקה סגורה|עסקאות סגורות}}',
  },
  'dailyTrades.dollarTotals': { en: 'totals in US dollars only', he: 'סיכומים בדולר בלבד' },
  'dailyTrades.winRate': { en: 'Win Rate', he: 'אחוז הצלחה' },
  'dailyTrades.commission': { en: 'Commission', he: 'עמלות' },
  'dailyTrades.realizedPnl': { en: 'Realized P&L', he: 'רווח ממומש' },
  'dailyTrades.netPnl': { en: 'Net P&L', he: 'רווח נקי' },
  'dailyTrades.refreshAria': { en: 'Refresh daily trades', he: 'רענון עסקאות היום' },
  'dailyTrades.noExecutions': {
    en: 'No executions recorded today',
    he: 'עוד לא בוצעו עסקאות היום',
  },

  'dailyTrades.side.buy': { en: 'BUY', he: 'קנייה' },
  'dailyTrades.side.sell': { en: 'SELL', he: 'מכירה' },

  'dailyTrades.manual': { en: 'MAN', he: 'ידני' },

  'dailyTrades.column.symbol': { en: 'Symbol', he: 'סימול' },
  'dailyTrades.column.side': { en: 'Side', he: 'כיוון' },
  'dailyTrades.column.qty': { en: 'Qty', he: 'כמות' },
  'dailyTrades.column.avgPrice': { en: 'Avg Price', he: 'מחיר ממוצע' },
  'dailyTrades.column.time': { en: 'Local time', he: 'שעון מקומי' },
  'dailyTrades.column.ref': { en: 'Ref', he: 'מזהה' },
  'dailyTrades.column.commission': { en: 'Commission', he: 'עמלה' },
  'dailyTrades.column.realizedPnl': { en: 'Realized P&L', he: 'רווח ממומש' },

  'portfolio.title': { en: 'Portfolio', he: 'תיק' },
  'portfolio.positionsTab': { en: 'Positions ({{count}})', he: 'פוזיציות ({{count}})' },
  'portfolio.ordersTab': { en: 'Orders ({{count}})', he: 'פקודות ({{count}})' },
  'portfolio.loading': { en: 'Loading...', he: 'טוען…' },
  'portfolio.loadError': {
    en: 'Could not load your positions and orders.',
    he: 'לא הצלחנו לטעון את הפוזיציות והפקודות.',
  },
  'portfolio.ordersNotLoaded': {
    en: "Your open orders can't be read now. Don't send them again before you have checked.",
    he: 'אי אפשר לקרוא עכשיו את הפקודות הפתוחות. בדקו לפני שאתם שולחים אותן שוב.',
  },
  'portfolio.emptyPositionsTitle': { en: 'No open positions', he: 'אין פוזיציות פתוחות' },
  'portfolio.emptyPositionsBody': {
    en: 'Active positions will appear here',
    he: 'פוזיציות פעילות יופיעו כאן',
  },
  'portfolio.emptyOrdersTitle': { en: 'No submitted orders', he: 'אין פקודות פתוחות' },
  'portfolio.emptyOrdersBody': {
    en: 'Submitted orders will appear here',
    he: 'פקודות פתוחות יופיעו כאן',
  },
  'portfolio.orderStatus.submitted': { en: 'Submitted', he: 'ממתינה לביצוע' },
  'portfolio.orderStatus.presubmitted': { en: 'PreSubmitted', he: 'ממתינה אצל הברוקר' },
  'portfolio.orderStatus.new': { en: 'New', he: 'ממתינה לביצוע' },
  'portfolio.orderStatus.accepted': { en: 'Accepted', he: 'התקבלה' },
  'portfolio.orderStatus.held': { en: 'Held', he: 'בהמתנה' },
  'portfolio.orderStatus.partiallyfilled': { en: 'PartiallyFilled', he: 'בוצעה חלקית' },
  'portfolio.orderStatus.filled': { en: 'Filled', he: 'בוצעה' },
  'portfolio.refused.parent': {
    en: 'The broker refused an order: {{side}} {{count}} {{symbol}}',
    he: 'הברוקר דחה פקודה: {{side}} {{count}} {{symbol}}',
  },
  'portfolio.refused.stop-loss': {
    en: 'No stop loss for {{count}} {{symbol}}',
    he: 'אין סטופ-לוס ל-\u2066{{count}} {{symbol}}\u2069',
  },
  'portfolio.refused.take-profit': {
    en: 'No take profit for {{count}} {{symbol}}',
    he: 'אין טייק-פרופיט ל-\u2066{{count}} {{symbol}}\u2069',
  },
  'portfolio.refused.fillTicket': {
    en: 'A click fills the order ticket with the old one:',
    he: 'לחיצה ממלאת את טופס הפקודה באותם נתונים:',
  },
  'portfolio.refused.notClosed': {
    en: 'The order to close {{count}} {{symbol}} ended with the day, unfilled.',
    he: 'הפקודה לסגירת \u2066{{count}} {{symbol}}\u2069 פקעה בסוף היום בלי שבוצעה.',
  },
  'portfolio.refused.stillOpen': {
    en: 'The position is still open.',
    he: 'הפוזיציה עדיין פתוחה.',
  },
  'portfolio.missed': {
    en: 'Open orders that filled, or trades outside Nimbrel:',
    he: 'פקודות פתוחות שבוצעו, או עסקאות מחוץ ל-Nimbrel:',
  },
  'portfolio.missed.changed': { en: 'Your positions have changed', he: 'הפוזיציות שלכם השתנו' },
  'portfolio.missed.turned': {
    en: 'Check your positions: more was traded than you held',
    he: 'בדקו את הפוזיציות שלכם: נסחר יותר ממה שהחזקתם',
  },
  'portfolio.entryCancelled': {
    en: 'This order was cancelled: {{side}} {{count}} {{symbol}}',
    he: 'הפקודה הזו בוטלה: {{side}} {{count}} {{symbol}}',
  },
  'portfolio.entryCancelled.reason': {
    en: 'It was in the way when shares of this position were closed. Send it again if you still want it.',
    he: 'היא חסמה סגירה של מניות בפוזיציה הזו. אם אתם עדיין רוצים אותה, שלחו אותה שוב.',
  },
  'portfolio.leftover': {
    en: 'This order is for more than is left to close: {{side}} {{count}} {{symbol}}',
    he: 'הפקודה הזו גדולה ממה שנשאר לסגור: {{side}} {{count}} {{symbol}}',
  },
  'portfolio.leftover.reduce': {
    en: 'Reduce it to {{count}}, here or at the broker, or it may open a new position.',
    he: 'הקטינו אותה ל-{{count}}, כאן או אצל הברוקר, אחרת היא עלולה לפתוח פוזיציה חדשה.',
  },
  'portfolio.leftover.cancel': {
    en: 'Cancel it, here or at the broker, or it may open a new position.',
    he: 'בטלו אותה, כאן או אצל הברוקר, אחרת היא עלולה לפתוח פוזיציה חדשה.',
  },
  'portfolio.missingStop': {
    en: '{{count}} without a stop loss',
    he: '{{count}} ללא סטופ-לוס',
  },
  'portfolio.refused.stopGone': {
    en: 'The broker no longer has the stop loss, and it is not put back.',
    he: 'הסטופ-לוס כבר לא קיים אצל הברוקר, והוא לא מוחזר.',
  },
  'portfolio.refused.stopGaveWay': {
    en: 'The stop loss gave way to another order, and is put back once the broker takes it again.',
    he: 'הסטופ-לוס פינה מקום לפקודה אחרת, ויוחזר כשהברוקר יקבל אותו שוב.',
  },
  'portfolio.refused.jumpedOver': {
    en: "The price has jumped over the stop loss, beyond its limit, so it can't fill. A share's stop loss works in regular hours only. Close these at market, or move the stop loss. If you have already closed them, cancel it instead.",
    he: 'המחיר קפץ מעבר ללימיט של הסטופ-לוס, ולכן הוא לא יכול להתבצע. סטופ-לוס של מניה פועל רק בשעות המסחר הרגילות. סגרו בפקודת מרקט, או הזיזו אותו. אם כבר סגרתם, בטלו את הסטופ-לוס.',
  },
  'portfolio.refused.awaitsEntry': {
    en: 'At this broker it starts once the whole order has filled.',
    he: 'אצל הברוקר הזה הוא מתחיל לפעול רק לאחר שהפקודה כולה בוצעה.',
  },
  'portfolio.refused.endedWithEntry': {
    en: 'It ended with the rest of its entry, which was for one day.',
    he: 'הוא פקע יחד עם יתרת פקודת הכניסה שלו, שהייתה ליום אחד.',
  },
  'portfolio.refused.noReason': {
    en: 'The broker refused the order without a reason.',
    he: 'הברוקר דחה את הפקודה בלי לציין סיבה.',
  },
  'portfolio.shares': {
    en: '{{count}} {{count|share|shares}}',
    he: '{{count}} {{count|מניה|מניות}}',
  },
  'portfolio.coins': {
    en: '{{count}} {{count|coin|coins}}',
    he: '{{count}} {{count|מטבע|מטבעות}}',
  },
  'portfolio.contracts': { en: 'contracts: {{count}}', he: 'חוזים: {{count}}' },
  'portfolio.amount': { en: 'amount: {{count}}', he: 'סכום: {{count}}' },
  'portfolio.faceValue': { en: 'face value: {{count}}', he: 'ערך נקוב: {{count}}' },
  'portfolio.opened': { en: 'Opened', he: 'נפתחה' },
  'portfolio.avgCost': { en: 'Avg Cost', he: 'עלות ממוצעת' },
  'portfolio.marketValue': { en: 'Market Value', he: 'שווי שוק' },
  'portfolio.dailyPnl': { en: 'Daily P&L', he: 'רווח יומי' },
  'portfolio.unrealizedPnl': { en: 'Unrealized P&L', he: 'רווח לא ממומש' },
  'portfolio.orderType': { en: 'Type', he: 'סוג' },
  'portfolio.limitPrice': { en: 'Limit Price', he: 'מחיר לימיט' },
  'portfolio.orderTime': { en: 'Order Time', he: 'שעת הפקודה' },
  'portfolio.status': { en: 'Status', he: 'סטטוס' },
  'portfolio.rejected': { en: 'Rejected', he: 'נדחתה' },
  'portfolio.filled': { en: 'Filled', he: 'בוצע' },
  'portfolio.edit': { en: 'Edit', he: 'עריכה' },
  'portfolio.cancel': { en: 'Cancel', he: 'ביטול' },
  'portfolio.confirmCancel': {
    en: 'Cancel order {{id}} for {{symbol}}?',
    he: 'לבטל את הפקודה {{id}} של {{symbol}}?',
  },
  'portfolio.confirmCancelPartlyFilled': {
    en: "It is partly filled. Its exits are cancelled with it. A stop-loss for the filled shares is put back within a minute, a take-profit isn't.",
    he: 'הפקודה בוצעה חלקית, ופקודות היציאה שלה מתבטלות יחד איתה. סטופ-לוס למניות שכבר בוצעו יוחזר תוך דקה, טייק-פרופיט לא.',
  },
  'portfolio.confirmCancelBoth': {
    en: 'Cancel both exits for {{symbol}}: the {{first}} and the {{second}}? Alpaca cancels them together.',
    he: 'לבטל את שתי פקודות היציאה של {{symbol}}: {{first}} ו{{second}}? Alpaca מבטלת אותן יחד.',
  },
  'portfolio.stopLossAt': { en: 'stop-loss at {{price}}', he: 'סטופ-לוס ב-{{price}}' },
  'portfolio.takeProfitAt': { en: 'take-profit at {{price}}', he: 'טייק-פרופיט ב-{{price}}' },
  'portfolio.cancelFailed': {
    en: 'Failed to cancel order: {{reason}}',
    he: 'ביטול הפקודה נכשל: {{reason}}',
  },
  'portfolio.cancelling': { en: 'Cancelling...', he: 'מבטל…' },

  'portfolio.side.long': { en: 'LONG', he: 'לונג' },
  'portfolio.side.short': { en: 'SHORT', he: 'שורט' },

  'portfolio.action.buy': { en: 'BUY', he: 'קנייה' },
  'portfolio.action.sell': { en: 'SELL', he: 'מכירה' },

  'portfolio.account.loadError': {
    en: 'Could not load your account.',
    he: 'לא הצלחנו לטעון את החשבון.',
  },
  'portfolio.account.netLiquidation': { en: 'Net Liquidation', he: 'שווי החשבון' },
  'portfolio.account.dailyPnl': { en: 'Daily P&L', he: 'רווח יומי' },
  'portfolio.account.buyingPower': { en: 'Buying Power', he: 'כוח קנייה' },
  'portfolio.account.cashBalance': { en: 'Cash Balance', he: 'יתרת מזומן' },
});
