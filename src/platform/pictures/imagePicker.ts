import type { NativeModules } from '#/platform/device/nativeModules';

type ImagePicker = NonNullable<NativeModules['KinzoImagePicker']>;

const MAX_SIDE = 1600;
const MAX_BYTES = 2_097_152;
const QUALITIES = [0.9, 0.75, 0.5, 0.25];

/** Opens the browser's file dialog. Returns null if the user closes it. */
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

/** Converts the picture to JPEG, which also removes metadata such as where and when a photo was taken. */
async function shrink(file: File): Promise<{ picture: Blob; width: number; height: number }> {
  const original = await createImageBitmap(file);
  const scale = Math.min(1, MAX_SIDE / Math.max(original.width, original.height));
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
    if (picture.size <= MAX_BYTES) return { picture, width, height };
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
    // In chunks, since a function call takes a limited number of arguments.
    for (let at = 0; at < bytes.length; at += 32_768) text += String.fromCharCode(...bytes.subarray(at, at + 32_768));
    return { mime: picture.type, data: btoa(text), width, height, bytes: bytes.length };
  },
};
