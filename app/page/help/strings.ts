/** The help center's UI texts. They use the content's language, not the workspace's. */

const en = {
  helpCenter: 'Help Center',
  searchPlaceholder: 'Search the help center…',
  clearSearch: 'Clear search',
  close: 'Close help center',
  toggleTopics: 'Toggle topics',
  language: 'Language',
  helpHome: 'Help home',
  help: 'Help',
  howCanWeHelp: 'How can we help?',
  // Texts with a number or date are functions, so that each language can place the value where its
  // grammar needs it.
  homeIntro: (count: number) =>
    `Browse a topic below or search across ${count} articles. Everything you need to get started and get the most out of Nimbrel.`,
  popular: 'Popular articles',
  browse: 'Browse by topic',
  // Only 1 takes the singular: 0 gives "0 articles".
  articleCount: (count: number) => `${count} ${count === 1 ? 'article' : 'articles'}`,
  onThisPage: 'On this page',
  previous: 'Previous',
  next: 'Next',
  // The date is inserted as it comes, so the caller must format it for the language.
  lastReviewed: (date: string) => `Last reviewed ${date}`,
  loading: 'Loading help content…',
  errorTitle: "Couldn't load help content",
  errorBody: 'Check your connection or that the help server is reachable, then try again.',
  retry: 'Try again',
  resultsCount: (count: number) => `${count} ${count === 1 ? 'result' : 'results'}`,
  noResults: 'No results',
  noResultsTitle: 'Nothing matched your search.',
  noResultsBody: 'Try a different keyword, or browse the topics from Help home.',
  forQuery: 'for',
};

/**
 * Derived from the English texts, so a key added there is required of the other languages too.
 */
export type HelpStrings = typeof en;

/**
 * The annotation makes a missing key a type error, and gives the functions below their parameter
 * types.
 */
const he: HelpStrings = {
  helpCenter: 'מרכז העזרה',
  searchPlaceholder: 'חיפוש במרכז העזרה…',
  clearSearch: 'ניקוי החיפוש',
  close: 'סגירת מרכז העזרה',
  toggleTopics: 'הצגה או הסתרה של הנושאים',
  language: 'שפה',
  helpHome: 'דף הבית של העזרה',
  help: 'עזרה',
  howCanWeHelp: 'איך נוכל לעזור?',
  // The hyphen between the Hebrew prefix and the Latin name is a non-breaking one, which keeps
  // both on one line.
  homeIntro: (count) =>
    `עיינו בנושא למטה או חפשו מבין ${count} מאמרים. כל מה שצריך כדי להתחיל ולהפיק את המרב מ‑Nimbrel.`,
  popular: 'מאמרים נפוצים',
  browse: 'עיון לפי נושא',
  articleCount: (count) => `${count} ${count === 1 ? 'מאמר' : 'מאמרים'}`,
  onThisPage: 'בעמוד זה',
  previous: 'הקודם',
  next: 'הבא',
  lastReviewed: (date) => `נבדק לאחרונה ${date}`,
  loading: 'טוען תוכן עזרה…',
  errorTitle: 'לא ניתן לטעון את תוכן העזרה',
  errorBody: 'בדקו את החיבור ואת הזמינות של שרת העזרה, ואז נסו שוב.',
  retry: 'נסו שוב',
  resultsCount: (count) => `${count} ${count === 1 ? 'תוצאה' : 'תוצאות'}`,
  noResults: 'אין תוצאות',
  noResultsTitle: 'לא נמצא דבר שמתאים לחיפוש שלכם.',
  noResultsBody: 'נסו מילת מפתח אחרת, או עיינו בנושאים בדף הבית של העזרה.',
  forQuery: 'עבור',
};

/**
 * The keys are the variable names, so these must equal the language codes of the manifest.
 */
const helpCenterStrings = new Map(Object.entries({ en, he }));

/**
 * The code must match exactly: "he" gives Hebrew, but "he-IL" gives English. A language that has
 * content but no texts here is thus shown with English controls. A Map also has no inherited keys
 * that a code could hit.
 */
export const helpStringsFor = (languageCode: string) => helpCenterStrings.get(languageCode) ?? en;
