/** Copies the text on a click on the button. Returns whether it was copied. */
export async function copyText(text: string, button: HTMLElement): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    // Nothing outside an open dialog can be selected, so the text field goes next to the button.
    const field = Object.assign(document.createElement('textarea'), {
      value: text,
      readOnly: true,
    });
    field.style.cssText = 'position: fixed; left: -9999px';
    button.after(field);
    field.select();
    const isCopied = document.execCommand('copy');
    field.remove();
    return isCopied;
  }
}
