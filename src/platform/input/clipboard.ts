export async function writeClipboard(text: string): Promise<void> {
  await navigator.clipboard.writeText(text);
}

/** Fails when the user or the browser does not allow it. */
export async function readClipboard(): Promise<string> {
  return navigator.clipboard.readText();
}
