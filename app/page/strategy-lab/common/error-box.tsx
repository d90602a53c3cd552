/** Renders nothing without a text. Messages from Python and the server are in English. */
export function ErrorBox({ text }: { text: string | null }) {
  if (!text) return null;
  return (
    <p
      role="alert"
      dir="auto"
      className="rounded-sm bg-loss/10 px-3 py-2 text-sm break-words whitespace-pre-wrap text-loss"
    >
      {text}
    </p>
  );
}
