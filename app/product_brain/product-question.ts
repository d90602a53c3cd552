/** Both languages, since users ask in either. Hebrew letters have no word boundary in a pattern. */
const asksForGuidance =
  /\b(?:how (?:do|does|can|to)|where (?:is|are|do|can)|what (?:is|are|can|does))\b|איך|איפה|היכן|מה /i;
const namesProduct =
  /\b(?:nimbrel|copilot|strategy lab|settings|help center|(?:this|the) app|(?:screen|page|button|feature|tab)s?)\b|\bwhat can you do\b|אפליקצי|הגדרות|מסך|מסכים|כפתור|לשונית|מה (?:אתה|את) יכול/i;
const namesFigures =
  /\d|\b(?:my|now|today|current|currently|price|prices|chart|position|positions|order|orders|stop|stops|signal|signals)\b|שלי|עכשיו|היום|מחיר|גרף|פוזיצי|פקוד|סטופ|איתות/i;
const ticker = /\b(?!AI\b)[A-Z]{2,5}\b/;

/**
 * Whether a message surely asks about the product alone, so that it can be answered without bars,
 * orders and signals. In doubt it needs them.
 */
export function isProductQuestion(message: string): boolean {
  return (
    asksForGuidance.test(message) &&
    namesProduct.test(message) &&
    !namesFigures.test(message) &&
    !ticker.test(message)
  );
}
