import { detectTextDirection } from './text-direction';

/**
 * A text in its own direction, whatever the page's: by the user, an agent or the server. The browser's
 * own guess (`dir="auto"`) goes by the first letter, and many a Hebrew sentence begins with a Latin name.
 */
export function WrittenText({ children }: { children: string }) {
  return <bdi dir={detectTextDirection(children)}>{children}</bdi>;
}
