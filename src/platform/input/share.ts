import { writeClipboard } from './clipboard';

/** "copied": without a share sheet the text is copied to the clipboard, which the caller must tell the user. */
type ShareResult = 'shared' | 'copied' | 'dismissed';

export async function shareText(text: string, title?: string): Promise<ShareResult> {
  if (navigator.share === undefined) {
    await writeClipboard(text);
    return 'copied';
  }
  return openShareSheet(title === undefined ? { text } : { text, title });
}

async function openShareSheet(data: ShareData): Promise<'shared' | 'dismissed'> {
  try {
    await navigator.share(data);
    return 'shared';
  } catch (error) {
    if (error instanceof DOMException && error.name === 'AbortError') return 'dismissed';
    throw error;
  }
}

interface SharedFile {
  name: string;
  mime: string;
  content: string | Blob;
}

/** "saved": without a share sheet for files, the file is downloaded. */
export async function shareFile(file: SharedFile, title: string): Promise<'shared' | 'saved' | 'dismissed'> {
  const data = { files: [new File([file.content], file.name, { type: file.mime })], title };
  if (navigator.canShare?.(data)) return openShareSheet(data);
  const link = document.createElement('a');
  link.href = URL.createObjectURL(data.files[0]!);
  link.download = file.name;
  link.click();
  // Leaves the browser time to read the file.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
  return 'saved';
}
