import type { NativeModules } from '#/platform/device/nativeModules';

type ImagePicker = NonNullable<NativeModules['KinzoImagePicker']>;

const LONGEST_SIDE = 1600;
const MOST_BYTES = 2_097_152;
const QUALITIES = [0.9, 0.75, 0.5, 0.25];

/** The browser's own file dialog; null when the user closes it. */
function pickFile(accept: string): Promise<File | null> {
  return new Promise((resolve) => {
    const input = document.createElement('input');
    input.type = 'file';
    input.accept = accept;
    input.addEventListener('change', () => resolve(input.files?.[0] ?? null));
    input.addEventListener('cancel', () => resolve(null));
    input.click();
  });
}

/** Drawn anew as a JPEG, which also leaves behind where and when a photo was taken. */
async function shrink(file: File): Promise<{ picture: Blob; width: number; height: number }> {
  const original = await createImageBitmap(file);
  const scale = Math.min(1, LONGEST_SIDE / Math.max(original.width, original.height));
  const width = Math.max(1, Math.round(original.width * scale));
  const height = Math.max(1, Math.round(original.height * scale));
  const canvas = new OffscreenCanvas(width, height);
  const pen = canvas.getContext('2d')!;
  pen.fillStyle = '#ffffff';
  pen.fillRect(0, 0, width, height);
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(original, 0, 0, width, height);
  original.close();
  for (const quality of QUALITIES) {
    const picture = await canvas.convertToBlob({ type: 'image/jpeg', quality });
    if (picture.size <= MOST_BYTES) return { picture, width, height };
  }
  throw new Error('The picture stays too large');
}

export const imagePicker: ImagePicker = {
  async pickImage() {
    const file = await pickFile('image/*');
    if (!file) return null;
    const { picture, width, height } = await shrink(file);
    const bytes = new Uint8Array(await picture.arrayBuffer());
    let text = '';
    // In pieces: a call takes only so many arguments.
    for (let at = 0; at < bytes.length; at += 32_768) text += String.fromCharCode(...bytes.subarray(at, at + 32_768));
    return { mime: picture.type, data: btoa(text), width, height, bytes: bytes.length };
  },
};
