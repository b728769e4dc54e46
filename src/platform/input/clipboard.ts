export async function writeClipboard(text: string): Promise<void> {
  await navigator.clipboard.writeText(text);
}

/** Fails when the user or the browser does not allow it. */
export async function readClipboard(): Promise<string> {
  return navigator.clipboard.readText();
}

/** Whether the clipboard can be read without a question to the user. */
export async function mayReadClipboard(): Promise<boolean> {
  try {
    return (await navigator.permissions.query({ name: 'clipboard-read' as PermissionName })).state === 'granted';
  } catch {
    // A browser that knows no such permission asks at every read.
    return false;
  }
}
