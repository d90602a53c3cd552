const escapes: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

export function escapeHtml(text: string): string {
  // Replaces in a single pass, so the ampersands of new entities are not escaped again.
  // Apostrophes stay as they are, so attribute values need double quotes.
  return text.replaceAll(/[&<>"]/g, (character) => escapes[character] ?? character);
}

/** Frame of the pages that stand-ins show to users. `body` is HTML. */
export function renderPage(title: string, body: string): string {
  // The title is escaped here and should arrive as plain text. The body is inserted unchanged, so
  // its callers escape what they put into it.
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title>
<style>
  body { margin: 0; min-height: 100vh; display: grid; place-items: center;
    font: 15px/1.5 system-ui, sans-serif; background: #0b0d10; color: #e6e9ee; }
  main { width: 360px; padding: 32px; border: 1px solid #242a33; border-radius: 12px;
    background: #12161c; }
  h1 { margin: 0 0 4px; font-size: 20px; }
  p { margin: 0 0 20px; color: #98a2b3; white-space: pre-wrap; }
  a { display: block; margin-top: 8px; padding: 10px 14px; border: 1px solid #2e3642;
    border-radius: 8px; color: inherit; text-decoration: none; }
  a:hover, a:focus-visible { border-color: #4ade80; }
  small { display: block; color: #98a2b3; }
</style>
<main><h1>${escapeHtml(title)}</h1>${body}</main>
</html>
`;
}
