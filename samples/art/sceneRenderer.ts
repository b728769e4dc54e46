/*
 * Paints a stack of layers into one WebGL canvas, from back to front. A scene function receives a
 * Frame and returns layers, and each layer is drawn over the whole canvas by the fragment shader
 * for its kind. Its uniforms are merged from defaults, its own fields and values shared by the
 * picture, then matched by the names the linked program reports. A shader that samples a texture
 * gets a sprite or a copy of the picture so far. Programs and sprites stay cached, but the canvas
 * is reused, so paints must not overlap and a result must be used before the next paint.
 */
import type { Figure } from './figurePoses';
import { drawFigure } from './figures';
import { LAYER_SHADERS, SHADER_HEADER } from './shaders';

type Value = number | string | readonly number[] | boolean;

/** A layer of a picture. `kind` names its shader, the other fields are its uniforms. Colours are "#rrggbb". */
export interface Layer {
  kind: string;
  /** Layers of the kind "sprite" have either a `figure` or a `thing`, the name of a drawing in svgDrawings.ts. */
  figure?: Figure;
  thing?: string;
  /**
   * Includes Figure and undefined because the optional fields above must fit the index signature
   * too.
   */
  [uniform: string]: Value | Figure | undefined;
}

/** `x` and `y` convert a position in the picture, from -1 (left, bottom) to 1 (right, top), to shader coordinates. */
export interface Frame {
  /**
   * A square picture counts as tall.
   */
  isWide: boolean;
  x(part: number): number;
  y(part: number): number;
  /** Returns the first value for a tall picture, the second for a wide one. */
  either<T>(tall: T, wide: T): T;
}

export interface RenderOptions {
  width: number;
  height: number;
  time?: number;
  /** Changes the random seed, for other mountains and clouds. */
  variant?: number;
  /**
   * Multiplies `unit`, the size of one pixel in shader coordinates.
   */
  zoom?: number;
  pan?: readonly [number, number];
  isMirrored?: boolean;
}

/**
 * Used where a layer leaves a field out. A uniform with no value here either is set to 0.
 */
const DEFAULTS: Record<string, Record<string, Value>> = {
  sky: { reach: 0.3 },
  disc: { light: [0.4, 0.5, 0.9], spread: 0.12 },
  clouds: { depth: 0.5, scale: 2, cover: 0.5, soft: 0.2, stretch: 2, strength: 1 },
  billows: { strength: 1 },
  ridge: { freq: 2, haze: 0.4, grain: 1, lightness: 1, side: 1 },
  dunes: { freq: 1.5, haze: 0.1, side: 1 },
  forest: { dense: 4, freq: 2, haze: 0.3 },
  city: { haze: 0.2, lights: 0.35 },
  roofs: { haze: 0.1, lights: 0.4 },
  water: { rough: 0.4, mirror: 0.8, sparkle: 1, waves: 0.3 },
  fog: { depth: 0.15, amount: 0.6, scale: 2, drift: 0.02 },
  light: { radius: 0.1 },
  beam: { width: 0.1, reach: 1 },
  rays: { reach: 0.7, dense: 9 },
  aurora: { amount: 1 },
  specks: { count: 9, radius: 0.006, fall: 0.1, soft: 0.8 },
  sprite: { opacity: 1, from: [0.5, 0.6], rimWidth: 0.014 },
  grade: { bloom: 0.9, vignette: 0.45, film: 0.035, contrast: 0.25 },
};

interface Program {
  program: WebGLProgram;
  uniforms: { name: string; type: number; location: WebGLUniformLocation }[];
}

interface Sprite {
  texture: WebGLTexture;
  aspect: number;
}

/**
 * Turns a field into the numbers of a uniform: "#ff8000" becomes about [1, 0.502, 0], and true
 * becomes [1].
 */
function numbers(value: Value): readonly number[] {
  if (typeof value === 'number') return [value];
  if (typeof value === 'boolean') return [value ? 1 : 0];
  if (typeof value !== 'string') return value;
  return [1, 3, 5].map((at) => Number.parseInt(value.slice(at, at + 2), 16) / 255);
}

/** Paints pictures from layers with WebGL, in a browser page. */
export class SceneRenderer {
  readonly canvas = new OffscreenCanvas(16, 16);
  private readonly gl: WebGL2RenderingContext;
  private readonly programs = new Map<string, Program>();
  private readonly sprites = new Map<string, Sprite>();
  /**
   * Holds the picture so far, refilled for each layer that samples it.
   */
  private readonly copy: WebGLTexture;

  /** `svgDrawings` has SVG drawings by name, for sprites. */
  constructor(private readonly svgDrawings: Record<string, string>) {
    // Painting can pause while a sprite loads, so the drawing buffer must keep the layers already
    // painted. The canvas needs no antialiasing, as the one triangle has no edges inside the
    // picture.
    this.gl = this.canvas.getContext('webgl2', { alpha: true, preserveDrawingBuffer: true, antialias: false })!;
    this.copy = this.gl.createTexture()!;
  }

  async paint(scene: (frame: Frame) => Layer[], options: RenderOptions): Promise<OffscreenCanvas> {
    const { gl, canvas } = this;
    const { width, height } = options;
    // Setting the size also resets the canvas, but the viewport doesn't follow it and is set
    // separately.
    canvas.width = width;
    canvas.height = height;
    gl.viewport(0, 0, width, height);
    gl.clearColor(0, 0, 0, 0);
    gl.clear(gl.COLOR_BUFFER_BIT);
    gl.enable(gl.BLEND);
    // Expects colours already multiplied by alpha: 0.2 with alpha 0.5 over 0.4 gives 0.2 + 0.4 *
    // 0.5 = 0.4. A colour with alpha 0 just adds light, as the halo of "disc" does.
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
    const shorter = Math.min(width, height);
    // Half the picture's size, with the shorter side being 1 long. 900 by 1350 gives [0.5, 0.75],
    // so `x(1)` is 0.5 and `y(-1)` is -0.75.
    const ext = [width / shorter / 2, height / shorter / 2] as const;
    const isWide = width > height;
    const frame: Frame = {
      isWide,
      x: (part) => part * ext[0],
      y: (part) => part * ext[1],
      either: (tall, wide) => (isWide ? wide : tall),
    };
    const shared = {
      size: [width, height],
      ext,
      time: options.time ?? 0,
      unit: (options.zoom ?? 1) / shorter,
      pan: options.pan ?? [0, 0],
      mirrored_: options.isMirrored ? -1 : 1,
    };
    const layers = scene(frame);
    // A scene without a grade gets one with default values, at the end so that it covers all the
    // other layers.
    if (!layers.some((layer) => layer.kind === 'grade')) layers.push({ kind: 'grade' });
    // One at a time, because a layer blends over the earlier ones and may sample them.
    for (const layer of layers) await this.paintLayer(layer, shared, (options.variant ?? 0) * 5.3);
    return canvas;
  }

  private async paintLayer(layer: Layer, shared: Record<string, Value>, seedShift: number): Promise<void> {
    const { gl } = this;
    const { program, uniforms } = this.programFor(layer.kind);
    // Later spreads win, so a layer can't override shared values such as `time`. A field that is
    // present but undefined hides its default and ends up as 0.
    const values: Record<string, Value | Figure | undefined> = { ...DEFAULTS[layer.kind], ...layer, ...shared };
    // With variant 2 the shift is 10.6, so seed 3 becomes 13.6 and a missing seed becomes 10.6.
    if (typeof values.seed === 'number' || seedShift) values.seed = Number(values.seed ?? 0) + seedShift;
    // biome-ignore lint/correctness/useHookAtTopLevel: WebGL's own name for it.
    gl.useProgram(program);
    // Textures go first, because loading the sprite supplies `aspect`, which the second loop may
    // have to upload.
    for (const { name, type, location } of uniforms) {
      if (type === gl.SAMPLER_2D) {
        const sprite = name === 'image' ? await this.spriteFor(layer) : null;
        if (sprite) values.aspect = sprite.aspect;
        gl.activeTexture(gl.TEXTURE0);
        // Only a sampler called `image` gets a sprite. All samplers use texture unit 0, so a
        // shader can read just one texture.
        gl.bindTexture(gl.TEXTURE_2D, sprite?.texture ?? this.copy);
        // Must follow the binding, since copyCanvas fills whichever texture is bound.
        if (!sprite) this.copyCanvas(layer.kind === 'grade');
        gl.uniform1i(location, 0);
      }
    }
    for (const { name, type, location } of uniforms) {
      if (type === gl.SAMPLER_2D) continue;
      const value = numbers((values[name] ?? 0) as Value);
      // Anything that is neither float nor vec2 is sent as a vec3, so layer shaders can't declare
      // other uniform types. Missing components become 0.
      if (type === gl.FLOAT) gl.uniform1f(location, value[0]!);
      else if (type === gl.FLOAT_VEC2) gl.uniform2f(location, value[0]!, value[1] ?? 0);
      else gl.uniform3f(location, value[0]!, value[1] ?? 0, value[2] ?? 0);
    }
    // No vertex buffer is needed: the vertex shader works out the three corners from gl_VertexID.
    gl.drawArrays(gl.TRIANGLES, 0, 3);
  }

  private copyCanvas(withSmaller: boolean): void {
    const { gl, canvas } = this;
    // A shader can't sample the canvas it is drawing to, hence the copy.
    gl.copyTexImage2D(gl.TEXTURE_2D, 0, gl.RGBA, 0, 0, canvas.width, canvas.height, 0);
    if (withSmaller) gl.generateMipmap(gl.TEXTURE_2D);
    // Set on every copy, because the same texture serves with and without mipmaps. A mipmap filter
    // would fail on smaller levels left from another picture size.
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, withSmaller ? gl.LINEAR_MIPMAP_LINEAR : gl.LINEAR);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE);
  }

  private programFor(kind: string): Program {
    const cached = this.programs.get(kind);
    if (cached) return cached;
    const { gl } = this;
    const source = LAYER_SHADERS[kind];
    if (!source) throw new Error(`There is no layer "${kind}"`);
    const program = gl.createProgram()!;
    // Vertices 0, 1 and 2 land on (-1, -1), (3, -1) and (-1, 3), one triangle that covers the
    // whole canvas. The version line must be the very first text of the shader.
    const corners = `#version 300 es
      void main() { vec2 p = vec2((gl_VertexID << 1) & 2, gl_VertexID & 2); gl_Position = vec4(p * 2. - 1., 0, 1); }`;
    for (const [type, text] of [
      [gl.VERTEX_SHADER, corners],
      [gl.FRAGMENT_SHADER, SHADER_HEADER + source],
    ] as const) {
      const shader = gl.createShader(type)!;
      gl.shaderSource(shader, text);
      gl.compileShader(shader);
      if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) throw new Error(`${kind}: ${gl.getShaderInfoLog(shader)}`);
      gl.attachShader(program, shader);
    }
    gl.linkProgram(program);
    // Lists only uniforms the linked shader really uses, so layer fields without a matching
    // uniform are ignored.
    const count = gl.getProgramParameter(program, gl.ACTIVE_UNIFORMS) as number;
    const uniforms = Array.from({ length: count }, (_, index) => {
      const { name, type } = gl.getActiveUniform(program, index)!;
      return { name, type, location: gl.getUniformLocation(program, name)! };
    });
    const made = { program, uniforms };
    this.programs.set(kind, made);
    return made;
  }

  private async spriteFor(layer: Layer): Promise<Sprite> {
    // Figures with the same contents share a texture even if they are separate objects.
    const key = JSON.stringify(layer.figure ?? layer.thing);
    const cached = this.sprites.get(key);
    if (cached) return cached;
    const side = 1400;
    const canvas = new OffscreenCanvas(side, side);
    // The hint suits inkBox, which reads the pixels back.
    const context = canvas.getContext('2d', { willReadFrequently: true })!;
    if (layer.figure) {
      context.drawImage(drawFigure(layer.figure), 0, 0, side, side);
    } else {
      const svg = this.svgDrawings[layer.thing ?? ''];
      if (!svg) throw new Error(`There is no drawing "${layer.thing}"`);
      const image = new Image(side, side);
      // btoa throws on characters above U+00FF, so drawings must not contain them.
      image.src = `data:image/svg+xml;base64,${btoa(svg)}`;
      // Drawing the image before it is decoded could leave the sprite empty.
      await image.decode();
      context.drawImage(image, 0, 0, side, side);
    }
    // Figures keep the full square, so their place and scale in it survive. Things are cut to
    // their ink.
    const box = layer.figure ? { left: 0, top: 0, width: side, height: side } : inkBox(context, side);
    const margin = 12;
    // The clear margin stops clamped edges from smearing ink outwards. A 600 by 800 thing becomes
    // 624 by 824. Figures get it only at the sides, 1424 by 1400, so they still reach the bottom
    // edge.
    const cut = new OffscreenCanvas(box.width + 2 * margin, box.height + (layer.figure ? 0 : 2 * margin));
    cut.getContext('2d')!.drawImage(canvas, margin - box.left, (layer.figure ? 0 : margin) - box.top);
    const { gl } = this;
    const texture = gl.createTexture()!;
    gl.bindTexture(gl.TEXTURE_2D, texture);
    // Canvas rows start at the top, texture rows at the bottom. Both settings must come before the
    // upload, and premultiplied alpha is what the blending in `paint` expects.
    gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, true);
    gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, true);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, cut);
    gl.generateMipmap(gl.TEXTURE_2D);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR_MIPMAP_LINEAR);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE);
    const made = { texture, aspect: cut.width / cut.height };
    this.sprites.set(key, made);
    return made;
  }
}

export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** The bounding box of everything that is drawn. */
export function inkBox(context: OffscreenCanvasRenderingContext2D, width: number, height = width): Box {
  const { data } = context.getImageData(0, 0, width, height);
  // Starts inside out, so the first inked pixel sets all four sides.
  let [left, top, right, bottom] = [width, height, 0, 0];
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      // Alpha is the fourth byte of a pixel. Values under 8 of 255 count as empty, so faint traces
      // don't widen the box.
      if (data[(y * width + x) * 4 + 3]! < 8) continue;
      left = Math.min(left, x);
      // Right and bottom lie one past the last pixel: ink from x 3 to 7 gives 8 - 3 = 5.
      right = Math.max(right, x + 1);
      top = Math.min(top, y);
      bottom = Math.max(bottom, y + 1);
    }
  }
  // An empty canvas still gives a size of 1 by 1, so the cut canvas and its aspect stay valid.
  return { left, top, width: Math.max(1, right - left), height: Math.max(1, bottom - top) };
}
