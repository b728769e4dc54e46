export async function writeClipboard(text: string): Promise<void> {
  await navigator.clipboard.writeText(text);
}

/** Rejects if the user or the browser denies access. */
export async function readClipboard(): Promise<string> {
  return navigator.clipboard.readText();
}

/** Whether the clipboard can be read without a permission prompt. */
export async function mayReadClipboard(): Promise<boolean> {
  try {
    return (await navigator.permissions.query({ name: 'clipboard-read' as PermissionName })).state === 'granted';
  } catch {
    // Browsers without this permission show a prompt at every read.
    return false;
  }
}
