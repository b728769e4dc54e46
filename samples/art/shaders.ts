import { EFFECTS } from './effectShaders';
import { SCENERY } from './sceneryShaders';

/**
 * The layers of a picture. Each is a fragment shader that paints over the layers before it. Positions are in units of
 * the shorter side, relative to the picture's centre, with y upwards. The values in a scene are passed as uniforms
 * with the same names.
 */

export const SHADER_HEADER = `#version 300 es
precision highp float;
uniform vec2 size;
uniform vec2 ext;
uniform float time;
uniform float unit;
uniform vec2 pan;
uniform float mirrored_;
out vec4 paint;

vec2 place() { return (gl_FragCoord.xy - .5 * size) * unit * vec2(mirrored_, 1.) + pan; }
vec2 onScreen(vec2 p) { return (p - pan) * vec2(mirrored_, 1.) / (unit * size) + .5; }
float hash(vec2 p) { p = fract(p * vec2(123.34, 456.21)); p += dot(p, p + 45.32); return fract(p.x * p.y); }
float noise(vec2 p) {
  vec2 i = floor(p), f = fract(p);
  f = f * f * f * (f * (f * 6. - 15.) + 10.);
  return mix(mix(hash(i), hash(i + vec2(1, 0)), f.x), mix(hash(i + vec2(0, 1)), hash(i + vec2(1, 1)), f.x), f.y);
}
const mat2 TURN = mat2(.8, -.6, .6, .8);
float fbm(vec2 p, int octaves) {
  float sum = 0., weight = .5, total = 0.;
  for (int i = 0; i < octaves; i++) { sum += weight * noise(p); total += weight; p = TURN * p * 2.03 + 17.1; weight *= .5; }
  return sum / total;
}
float ridged(vec2 p, int octaves) {
  float sum = 0., weight = .5, total = 0.;
  for (int i = 0; i < octaves; i++) { float n = 1. - abs(2. * noise(p) - 1.); sum += weight * n * n; total += weight; p = TURN * p * 2.1 + 9.7; weight *= .5; }
  return sum / total;
}
float rand(float x) { return hash(vec2(x * 1.37 + 3.1, x * .71 + 8.3)); }
void put(vec3 color, float alpha) { paint = vec4(color * alpha, alpha); }
void shine(vec3 light) { paint = vec4(light, 0.); }
`;

export const LAYER_SHADERS: Record<string, string> = { ...SCENERY, ...EFFECTS };
