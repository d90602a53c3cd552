/**
 * Builds the HTML of the window shown during a required update. The texts are escaped and placed
 * in the markup once; later changes come through the page's global functions `setUpdateStatus` and
 * `setUpdateProgress`, which the progress window calls by name, so those names must match on both
 * sides.
 */
export interface ProgressPageTexts {
  message: string;
  version: string;
}

/**
 * Needs an entry for each character that the pattern in `escapeHtml` matches.
 */
const characterReferences: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/**
 * One pass over the text, so the `&` of an inserted reference isn't escaped again: `a < b & c`
 * becomes `a &lt; b &amp; c`.
 */
function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => characterReferences[character]!);
}

/** The document of the progress window. Self-contained, because nothing is served yet. */
export function renderProgressPage({ message, version }: ProgressPageTexts): string {
  // The content policy allows inline styles and scripts but no loading of others.
  // `setUpdateProgress` limits the percentage to 0 to 100, so 130 shows as 100.0%, and overwrites
  // the status text; a status such as `Installing...` must therefore follow the last progress.
  return `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta
      http-equiv="Content-Security-Policy"
      content="default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'"
    />
    <title>Updating Nimbrel</title>
    <style>
      * { box-sizing: border-box; margin: 0; }
      body {
        height: 100vh; padding: 44px 32px 28px; display: flex; flex-direction: column; gap: 10px;
        background: #0f172a; color: #e2e8f0; font: 14px/1.5 system-ui, sans-serif;
        -webkit-app-region: drag; user-select: none; cursor: default;
      }
      h1 { font-size: 20px; font-weight: 600; }
      p { min-height: 0; overflow: auto; }
      small { color: #94a3b8; font-size: 12px; }
      #track { margin-top: auto; height: 6px; border-radius: 3px; background: #1e293b; overflow: hidden; }
      #bar { height: 100%; width: 0; border-radius: 3px; background: #38bdf8; transition: width 0.2s; }
      #state { display: flex; justify-content: space-between; color: #94a3b8; font-size: 12px; }
    </style>
  </head>
  <body>
    <h1>Updating Nimbrel</h1>
    <p>${escapeHtml(message || 'A required Nimbrel update is being installed.')}</p>
    <small>Downloading version ${escapeHtml(version || 'update')} before launch.</small>
    <div id="track"><div id="bar"></div></div>
    <div id="state"><span id="status">Starting...</span><span id="detail"></span></div>
    <script>
      const find = (id) => document.getElementById(id);
      function setUpdateStatus(text) {
        find('status').textContent = text;
      }
      function setUpdateProgress(percent, detail) {
        const shown = Math.min(Math.max(percent || 0, 0), 100);
        find('bar').style.width = shown + '%';
        find('detail').textContent = detail;
        setUpdateStatus(shown.toFixed(1) + '%');
      }
    </script>
  </body>
</html>`;
}
