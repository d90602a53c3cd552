/** The fields of `manifest.json` that the page uses. It may come from another server. */
import * as z from 'zod/mini';

const headingSchema = z.object({ level: z.number(), text: z.string(), slug: z.string() });

const articleSchema = z.object({
  /** The path inside the language folder without ".md"; the same in every language. */
  id: z.string(),
  file: z.string(),
  title: z.string(),
  keywords: z.array(z.string()),
  summary: z.string(),
  headings: z.array(headingSchema),
  /** YYYY-MM-DD */
  lastReviewed: z.string(),
});

const sectionSchema = z.object({
  id: z.string(),
  label: z.string(),
  icon: z.string(),
  description: z.string(),
  articles: z.array(articleSchema),
  count: z.number(),
});

const contentSchema = z.object({ articleCount: z.number(), sections: z.array(sectionSchema) });

const languageSchema = z.object({
  code: z.string(),
  label: z.string(),
  nativeLabel: z.string(),
  dir: z.enum(['ltr', 'rtl']),
});

export const manifestSchema = z.object({
  defaultLanguage: z.string(),
  languages: z.array(languageSchema),
  content: z.record(z.string(), contentSchema),
});

export type HelpHeading = z.infer<typeof headingSchema>;
export type HelpArticleMeta = z.infer<typeof articleSchema>;
export type HelpSection = z.infer<typeof sectionSchema>;
export type HelpContent = z.infer<typeof contentSchema>;
export type HelpLanguage = z.infer<typeof languageSchema>;
export type HelpCenterManifest = z.infer<typeof manifestSchema>;

export interface HelpArticleContent {
  meta: HelpArticleMeta;
  /** Markdown, without front matter and title. */
  body: string;
}

/** Returns the requested language if it has content, else the default, else the first one. */
export function resolveHelpLanguage(
  manifest: HelpCenterManifest | null,
  requested: string,
): string {
  if (!manifest) return requested;
  const { content, defaultLanguage, languages } = manifest;
  const withContent = [requested, defaultLanguage].find((code) => Object.hasOwn(content, code));
  return withContent ?? languages[0]?.code ?? requested;
}

export const listArticles = ({ sections }: HelpContent) =>
  sections.flatMap(({ articles }) => articles);
