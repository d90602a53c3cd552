/** One text in both languages. A plain string is the same in both, such as a name. */
export type Entry = string | { en: string; he: string };

/** The names of a text's placeholders: `{{count}}`, and `{{count|trade|trades}}` for the plural. */
export type PlaceholderIn<Text extends string> =
  Text extends `${string}{{${infer Placeholder}}}${infer Rest}`
    ? (Placeholder extends `${infer Name}|${string}` ? Name : Placeholder) | PlaceholderIn<Rest>
    : never;

/** The arguments that fill a text: none for one without placeholders. */
export type ValuesOf<Text extends string, Value> = [PlaceholderIn<Text>] extends [never]
  ? []
  : [values: Readonly<Record<PlaceholderIn<Text>, Value>>];

type Checked<Texts> = {
  [Key in keyof Texts]: Texts[Key] extends {
    en: infer English extends string;
    he: infer Hebrew extends string;
  }
    ? [PlaceholderIn<English>, PlaceholderIn<Hebrew>] extends [
        PlaceholderIn<Hebrew>,
        PlaceholderIn<English>,
      ]
      ? Entry
      : { en: string; he: 'needs the same placeholders as the English text' }
    : Entry;
};

/** Returns the texts unchanged. A missing language or placeholder is a compile error. */
export function defineTexts<const Texts extends Checked<Texts>>(texts: Texts): Texts {
  return texts;
}

type Value = string | number | null | undefined;

export function fillText(
  text: string,
  values: Readonly<Partial<Record<string, Value>>>,
  write: (value: string) => string = (value) => value,
): string {
  return text.replace(
    /\{\{(\w+)(?:\|([^|}]*)\|([^|}]*))?\}\}/g,
    (_, name: string, singular?: string, plural?: string) => {
      const value = String(values[name] ?? '');
      if (singular === undefined) return write(value);
      return (value === '1' ? singular : plural) ?? '';
    },
  );
}
