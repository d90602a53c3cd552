const toWords = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

/** At least one of these must occur. Both languages, since users ask in either. */
const questionWords = new Set(toWords('how where איך איפה היכן'));
const productWords = new Set(
  toWords(`
    nimbrel copilot app lab settings language help center screen screens page button tab feature
    אפליקציה באפליקציה המעבדה במעבדה הגדרות ההגדרות בהגדרות השפה שפה עזרה העזרה מסך המסך הכפתור הלשונית
  `),
);
const otherWords = new Set(
  toWords(`
    a the this and or in of to for i me do does can is are one please walk through steps step
    open find use change switch connect install build create test refine save work trading strategy
    את של על אני אפשר אשמח להסבר צעד אחר פותחים מוצאים משתמשים משנים מחברים בונים יוצרים שומרים
    נמצא נמצאת נמצאים נמצאות לפתוח למצוא להשתמש לשנות לחבר לבנות ליצור לשמור יצירה בדיקה ושיפור ב מסחר אסטרטגיה אסטרטגיית
  `),
);
const asksForAbilities = /^\W*(?:what can you do|מה (?:אתה יכול|את יכולה) לעשות)\W*$/i;

/**
 * Whether a message asks how to use the product, so that it can be answered without bars, orders
 * and signals. Any other word may be a company or a figure, which needs them.
 */
export function isProductQuestion(message: string): boolean {
  const words = toWords(message);
  return (
    asksForAbilities.test(message) ||
    (words.some((word) => questionWords.has(word)) &&
      words.some((word) => productWords.has(word)) &&
      words.every((word) =>
        [questionWords, productWords, otherWords].some((known) => known.has(word)),
      ))
  );
}
