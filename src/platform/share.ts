import { writeClipboard } from './clipboard';

/** "copied": the device has no share sheet, so the text lies on the clipboard; the caller says so. */
export type ShareResult = 'shared' | 'copied' | 'dismissed';

export async function shareText(text: string, title?: string): Promise<ShareResult> {
  if (navigator.share === undefined) {
    await writeClipboard(text);
    return 'copied';
  }
  try {
    await navigator.share(title === undefined ? { text } : { text, title });
    return 'shared';
  } catch (error) {
    if (error instanceof DOMException && error.name === 'AbortError') return 'dismissed';
    throw error;
  }
}
