/*
 * Installs functions on `window` that draw a picture from a name or plain data, encode the canvas
 * and return it as a base64 string. Scene pictures go through one shared renderer that reuses its
 * canvas, so a call that paints a scene has to finish before the next one starts. The other
 * pictures come from drawing functions and skip the renderer. A font has to be loaded through
 * `loadFont`, and awaited, before text that uses it is drawn.
 */
import { drawFace } from './faces';
import { type Billing, type Credits, drawCredits, drawLogo, drawPoster, type Lettering } from './lettering';
import { LETTERINGS } from './letterings';
import { type RenderOptions, SceneRenderer } from './sceneRenderer';
import { SCENES } from './scenes';
import { svgDrawings } from './svgDrawings';

/** Functions that draw.ts calls in the page. */
declare global {
  interface Window {
    names(): string[];
    /** The painted picture is scaled down to `width`. */
    paint(name: string, options: RenderOptions, quality: number, width?: number): Promise<string>;
    frame(name: string, options: RenderOptions): Promise<string>;
    face(name: string, quality: number): Promise<string>;
    poster(name: string, billing: Billing, width: number, quality: number): Promise<string>;
    logo(name: string, quality: number): Promise<string>;
    wordmark(style: Lettering, quality: number): Promise<string>;
    credits(credits: Credits, quality: number): Promise<string>;
    loadFont(family: string, weight: string, isItalic: boolean, base64: string): Promise<void>;
  }
}

const renderer = new SceneRenderer(svgDrawings);

/**
 * Returns bare base64 without a "data:" prefix. `quality` runs from 0 to 1.
 */
async function asBase64(canvas: OffscreenCanvas, quality: number, type = 'image/webp'): Promise<string> {
  const blob = await canvas.convertToBlob({ type, quality });
  const bytes = new Uint8Array(await blob.arrayBuffer());
  let text = '';
  // Each byte becomes one argument of fromCharCode, and engines limit the number of arguments,
  // hence the slices. 20000 bytes go in as 8192, 8192 and 3616, because subarray stops at the end.
  for (let at = 0; at < bytes.length; at += 8192) text += String.fromCharCode(...bytes.subarray(at, at + 8192));
  return btoa(text);
}

window.names = () => Object.keys(SCENES);
function smaller(picture: OffscreenCanvas, width: number): OffscreenCanvas {
  // Keeps the proportions: 900 by 1350 at width 300 becomes 300 by 450.
  const small = new OffscreenCanvas(width, Math.round((width * picture.height) / picture.width));
  const context = small.getContext('2d')!;
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, 0, 0, small.width, small.height);
  return small;
}

// Without a `width` the renderer's own canvas is encoded directly, with no scaling step.
window.paint = async (name, options, quality, width = options.width) => {
  const painted = await renderer.paint(SCENES[name]!, options);
  return asBase64(width === options.width ? painted : smaller(painted, width), quality);
};
/** A frame of a video clip, as JPEG for the encoder. */
window.frame = async (name, options) => asBase64(await renderer.paint(SCENES[name]!, options), 0.95, 'image/jpeg');
window.face = async (name, quality) => asBase64(smaller(drawFace(name), 300), quality);
window.wordmark = async (style, quality) => asBase64(drawLogo(style), quality);
window.credits = async (credits, quality) => asBase64(drawCredits(credits), quality);
window.logo = async (name, quality) => asBase64(drawLogo(LETTERINGS[name]!), quality);
window.loadFont = async (family, weight, isItalic, base64) => {
  const face = new FontFace(family, `url(data:font/woff2;base64,${base64})`, {
    weight,
    style: isItalic ? 'italic' : 'normal',
  });
  // Loading comes first, so font data that fails to load rejects the call and is not added to the
  // page.
  document.fonts.add(await face.load());
};
/** Paints the poster larger and then scales it down, for smooth edges. */
window.poster = async (name, billing, width, quality) => {
  const style = LETTERINGS[name]!;
  // The size is fixed whatever `width` is, which matters only for the final scaling. The fixed
  // time shows moving layers at the same moment in every poster.
  const painted = await renderer.paint(SCENES[name]!, {
    width: 900,
    height: 1350,
    time: 3,
    pan: [0, style.shift ?? 0],
  });
  return asBase64(smaller(drawPoster(painted, style, billing), width), quality);
};
