/**
 * The layers of a picture, each a fragment shader that paints over what is there. Places are in units of the shorter
 * side, with the middle of the picture at 0 and y upwards. Numbers, colours and places come in as uniforms of the names
 * that a scene gives them.
 */

export const COMMON = `#version 300 es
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

export const LAYERS: Record<string, string> = {
  sky: `
uniform vec3 top, upper, lower, low;
uniform float horizon;
uniform vec2 sun;
uniform vec3 glow;
uniform float reach;
uniform float stars;
void main() {
  vec2 p = place();
  float y = clamp((p.y - horizon) / (ext.y - horizon), 0., 1.);
  vec3 c = mix(low, lower, smoothstep(0., .3, y));
  c = mix(c, upper, smoothstep(.2, .65, y));
  c = mix(c, top, smoothstep(.55, 1., y));
  float d = length((p - sun) * vec2(1., 1.25));
  c += glow * (exp(-d / reach) + .35 * exp(-d / (reach * 3.5)));
  for (int i = 0; i < 3; i++) {
    float scale = 60. + 70. * float(i);
    vec2 cell = floor(p * scale), f = fract(p * scale) - .5;
    float h = hash(cell + float(i) * 31.);
    vec2 off = (vec2(hash(cell + 5.), hash(cell + 9.)) - .5) * .7;
    float twinkle = .75 + .25 * sin(time * (1. + 3. * h) + h * 90.);
    float s = smoothstep(.16, 0., length(f - off)) * step(1. - .05 * stars, h) * twinkle;
    c += s * stars * smoothstep(.05, .5, y) * mix(vec3(1., .9, .8), vec3(.8, .9, 1.), hash(cell + 3.)) * (1.1 - .25 * float(i));
  }
  put(c, 1.);
}`,

  nebula: `
uniform vec3 first, second;
uniform float scale, amount, tilt, seed;
void main() {
  vec2 p = place();
  vec2 q = mat2(cos(tilt), -sin(tilt), sin(tilt), cos(tilt)) * p;
  vec2 w = vec2(fbm(q * scale + seed + time * .01, 5), fbm(q * scale + seed + 7.3, 5));
  float band = exp(-pow(q.y * 2.2 + (w.x - .5) * .9, 2.) * 2.5);
  float d = fbm(q * scale * 1.3 + w * 2.2 + seed, 6);
  float dark = smoothstep(.42, .62, fbm(q * scale * 2. + w * 1.4 + 4., 5));
  vec3 c = mix(first, second, smoothstep(.35, .65, w.y));
  c *= pow(d, 2.2) * 3.4 * band * (1. - .75 * dark);
  shine(c * amount);
}`,

  disc: `
uniform vec2 at;
uniform float radius;
uniform vec3 color, shade, halo;
uniform vec3 light;
uniform float craters, bands, ring, tilt, spread;
float rings(vec2 q, out float half_) {
  half_ = q.y;
  float e = length(q * vec2(1., 4.2));
  float inside = smoothstep(1.3, 1.34, e) * smoothstep(2.25, 2.1, e);
  return inside * (.35 + .65 * noise(vec2(e * 26., 2.))) * (1. - .8 * smoothstep(.04, .0, abs(e - 1.82)));
}
void main() {
  vec2 d = (place() - at) / radius;
  float l = length(d);
  float edge = 1.5 * unit / radius;
  float a = smoothstep(1. + edge, 1. - edge, l);
  vec3 n = vec3(d, sqrt(max(0., 1. - l * l)));
  float lit = clamp(dot(n, normalize(light)) * 1.25 + .08, 0., 1.);
  vec2 t = mat2(cos(tilt), -sin(tilt), sin(tilt), cos(tilt)) * d;
  vec2 s = t / (.55 + .45 * n.z);
  float crater = fbm(s * 2.2 + 3., 6) * .7 + .3 * smoothstep(.3, .7, fbm(s * 5. + 11., 4));
  float band = fbm(vec2(t.x * 1.2 + time * .02, t.y * 7. + fbm(t * 3., 4) * 1.2), 5);
  float tone = 1. - craters * .62 * smoothstep(.38, .68, crater) - bands * .5 * band;
  vec3 c = mix(shade, color * tone, lit);
  c += halo * .6 * pow(1. - n.z, 3.) * a * lit;
  float outside = halo == vec3(0) ? 0. : exp(-max(l - 1., 0.) / spread);
  vec3 rest = halo * outside * (1. - a);
  paint = vec4(c * a + rest, a);
  if (ring > 0.) {
    float side;
    float r = rings(t, side) * ring * (side > 0. ? 1. - a : 1.);
    float shadow = side > 0. ? smoothstep(.7, 1.1, length(d - normalize(light.xy) * -.9)) : 1.;
    paint = vec4(mix(paint.rgb, mix(color, vec3(1), .25) * (.4 + .6 * shadow), r), max(paint.a, r));
  }
}`,

  clouds: `
uniform float level, depth, scale, cover, soft, stretch, drift, seed, steps, strength;
uniform vec3 bright, dark;
uniform vec2 sun;
float density(vec2 p) {
  vec2 q = p * vec2(scale / stretch, scale) + vec2(seed + time * drift, seed * .37);
  vec2 w = vec2(fbm(q * .9 + 3.1, 4), fbm(q * .9 + 8.7, 4)) - .5;
  return fbm(q + w * 1.3, 7);
}
void main() {
  vec2 p = place();
  float d = density(p);
  vec2 toSun = normalize(sun - p) * .05 / scale * 2.;
  float lit = clamp((d - density(p + toSun)) * 5. + .5, 0., 1.);
  lit = mix(lit, clamp((d - cover) * 2.2, 0., 1.), .35);
  if (steps > 0.) lit = floor(lit * steps + .5) / steps;
  float band = smoothstep(depth, depth * .35, abs(p.y - level));
  float a = smoothstep(cover, cover + soft, d * (.55 + .45 * band)) * band;
  put(mix(dark, bright, lit), a * strength);
}`,

  billows: `
uniform float level, width, height, seed, drift, strength;
uniform vec2 at;
uniform vec3 bright, middle, dark;
float puff(vec2 p, float grow, out float top) {
  float best = 0.; top = 0.;
  for (int i = 0; i < 26; i++) {
    float k = float(i), r = rand(k + seed);
    float x = (rand(k * 3.7 + seed) - .5) * width;
    float rise = (1. - pow(abs(x) / (.5 * width), 1.6)) * height;
    float y = rand(k * 1.9 + seed + 4.) * rise;
    float size = (.09 + .12 * r) * width * (.35 + .65 * (1. - y / max(height, .001))) * grow;
    vec2 d = p - vec2(x, y);
    float wob = 1. + .22 * (fbm(p * 14. / width * .6 + k, 4) - .5);
    float f = 1. - length(d) / (size * wob);
    if (f > best) { best = f; top = clamp(.5 + .75 * d.y / size + .35 * d.x / size, 0., 1.); }
  }
  return best;
}
void main() {
  vec2 p = place() - at;
  p.x -= time * drift;
  p += (fbm(p * 9. / width, 4) - .5) * .05 * width;
  float lit;
  float f = puff(p, 1., lit);
  float a = smoothstep(0., .035, f) * smoothstep(-.12 * height, .12 * height, p.y + .05);
  vec3 c = mix(dark, middle, smoothstep(.2, .45, lit));
  c = mix(c, bright, smoothstep(.5, .72, lit));
  put(c, a * strength);
}`,

  ridge: `
uniform float base, height, freq, seed, sharp, terrace, snow, haze, grain, lightness;
uniform vec3 color, lit, fog;
uniform float side, shift;
float profile(float x) {
  float soft = fbm(vec2(x * freq, seed), 5) - .5;
  float peaks = ridged(vec2(x * freq * .8, seed * 1.7), 6) - .45;
  float y = mix(soft * 1.1, peaks * 1.3, sharp);
  if (terrace > 0.) {
    float t = smoothstep(.0, .16, y + .05) * .8 + smoothstep(.2, .28, y) * .45;
    y = mix(y, t * .6 - .1 + (noise(vec2(x * freq * 40., seed)) - .5) * .02, terrace);
  }
  return base + y * height;
}
float relief(vec2 q) { return mix(fbm(q, 5), ridged(q, 5), sharp); }
void main() {
  vec2 p = place();
  p.x += shift * time;
  float h = profile(p.x);
  float d = h - p.y;
  float a = smoothstep(-unit, unit, d);
  vec2 q = vec2(p.x * freq * 1.6 + seed, d * freq * mix(2.4, 1.3, sharp) - h * freq * 2.);
  float slope = relief(q + vec2(.05 * side, .02)) - relief(q - vec2(.05 * side, .02));
  float l = clamp(.42 + slope * 3.6 * grain, 0., 1.);
  vec3 c = mix(color, lit, l * lightness);
  if (snow > 0.) {
    float cap = smoothstep(.0, .08, snow * height * (.7 + .9 * relief(q * 1.7)) - d);
    c = mix(c, mix(lit * .62 + fog * .3, vec3(1.) * .35 + lit * .75, l), cap * .95);
  }
  if (terrace > 0.) c *= .86 + .22 * noise(vec2(p.x * 3., p.y * 70. + noise(vec2(p.x * 9., 1.)) * 3.));
  c = mix(c, fog, smoothstep(0., haze, d));
  put(c, a);
}`,

  dunes: `
uniform float base, height, freq, seed, haze, side;
uniform vec3 color, lit, fog;
float profile(float x) {
  float n = noise(vec2(x * freq, seed)), m = noise(vec2(x * freq * 2.3 + 4., seed));
  return base + (pow(n, 1.4) + .25 * m - .5) * height;
}
void main() {
  vec2 p = place();
  float h = profile(p.x), d = h - p.y;
  float a = smoothstep(-unit, unit, d);
  float crest = noise(vec2(p.x * freq * .8 + d * freq * 2.6 * side + 2., seed + 3. + d * freq * .4));
  float l = smoothstep(.47, .53, crest);
  float ripple = .5 + .5 * sin((p.y * 1.6 + p.x * .35 + .02 * fbm(p * 14., 3)) * 420.);
  vec3 c = mix(color, lit, clamp(l * .8 + .1 + .08 * ripple * smoothstep(.0, .15, d), 0., 1.));
  c *= .94 + .12 * fbm(p * vec2(30., 90.), 3);
  c = mix(fog, c, smoothstep(0., haze, d + .01));
  put(c, a);
}`,

  forest: `
uniform float base, height, freq, seed, tall, dense, haze, sway;
uniform vec3 color, fog, edge;
float ground(float x) { return base + (fbm(vec2(x * freq, seed), 4) - .5) * height; }
void main() {
  vec2 p = place();
  float a = smoothstep(-unit, unit, ground(p.x) - p.y);
  float rim = 0.;
  float cell = tall / dense;
  for (int row = 0; row < 2; row++) {
    float o = float(row) * .5;
    float c0 = floor(p.x / cell + o);
    for (int i = -3; i <= 3; i++) {
      float k = c0 + float(i), r = rand(k + seed * 13. + o * 77.);
      float x = (k - o + .5 + (rand(k * 2.3 + seed) - .5) * .9) * cell;
      float H = tall * (.45 + .75 * r * r + .15 * rand(k * 5.1));
      float y0 = ground(x) - .02 * tall;
      float v = (p.y - y0) / H;
      if (v < 0. || v > 1.) continue;
      float lean = sway * v * v * sin(time * .9 + k) * H;
      float dx = abs(p.x - x - lean);
      float layers = 7. + 5. * rand(k * 9.);
      float saw = fract(v * layers + .25 * noise(vec2(p.x * 160. / tall * .1, v * 30.)));
      float w = H * .2 * (1. - v) * (.42 + .58 * (1. - saw)) * (.85 + .5 * noise(vec2(p.x * 9. / tall, v * 24. + k)));
      w = max(w, H * .008 * (1. - v));
      float t = smoothstep(unit, -unit, dx - w);
      a = max(a, t);
      rim = max(rim, t * smoothstep(w * .35, w, (p.x - x - lean)) * .8);
    }
  }
  float d = ground(p.x) + tall * .5 - p.y;
  vec3 c = mix(color, fog, smoothstep(0., haze, d));
  c = mix(c, edge, rim * .5);
  put(c, a);
}`,

  city: `
uniform float base, height, block, seed, lights, haze, round_, lamp;
uniform vec3 color, fog, glow, glow2;
void main() {
  vec2 p = place();
  float a = 0.; vec3 c = color; float win = 0.; vec3 wc = glow;
  for (int layer = 0; layer < 2; layer++) {
    float w = block * (layer == 0 ? 1.35 : .9), s = seed + float(layer) * 41.;
    float k = floor(p.x / w + s * .31), f = fract(p.x / w + s * .31);
    float r = rand(k + s);
    float H = height * (.25 + .75 * r * r * (.6 + .8 * rand(k * .37 + s)));
    float inset = .04 + .14 * rand(k * 7. + s);
    float top = base + H;
    float step_ = rand(k * 3. + s);
    if (step_ > .55 && abs(f - .5) > .22) top -= H * .12;
    if (step_ < .25) top += H * .16 * (1. - smoothstep(0., .5 - inset, abs(f - .5)));
    float mast = rand(k * 11. + s) > .62 ? smoothstep(unit * 1.2, 0., abs(f - .5) * w - unit * .4) * step(p.y, top + H * .22) : 0.;
    float inside = smoothstep(-unit, unit, top - p.y) * smoothstep(inset - unit / w, inset + unit / w, min(f, 1. - f));
    inside = max(inside, mast);
    if (inside > a) {
      a = inside;
      float fade = layer == 0 ? 0. : .35;
      c = mix(color, fog, fade);
      vec2 g = vec2((f - inset) / (1. - 2. * inset) * floor(3. + 6. * rand(k * 5. + s)), (p.y - base) / (block * .16));
      vec2 id = floor(g), q = fract(g);
      float on = step(1. - lights, hash(id + k * 3.1 + s)) * step(.22, q.x) * step(q.x, .78) * step(.28, q.y) * step(q.y, .78);
      on *= .45 + .55 * hash(id * 1.7 + k) ;
      on *= step(.02, sin(time * .12 + hash(id + k) * 40.) + .97);
      win = on * (1. - mast) * step(p.y, top - block * .1) * (layer == 0 ? 1. : .6);
      wc = hash(id + 7. * k) > .72 ? glow2 : glow;
      if (mast > .5 && p.y > top + H * .2) { win = lamp * (.5 + .5 * sin(time * 2. + k)); wc = vec3(1., .15, .1); }
    }
  }
  float low = smoothstep(base + haze, base - .02, p.y);
  c = mix(c, fog, low);
  put(c + wc * win * (1. - low * .6), a);
}`,

  roofs: `
uniform float base, height, block, seed, lights, haze;
uniform vec3 color, lit, fog, glow;
void main() {
  vec2 p = place();
  float a = 0.; vec3 c = color; float win = 0.;
  for (int layer = 0; layer < 3; layer++) {
    float s = seed + float(layer) * 17.3, w = block * (1. + .25 * float(layer));
    float lift = height * (.62 - .31 * float(layer));
    float k = floor(p.x / w + s), f = fract(p.x / w + s) - .5;
    float H = height * (.3 + .5 * rand(k + s)) + lift * .6;
    float pitch = .5 + .7 * rand(k * 3. + s);
    float roof = base + H - abs(f) * w * pitch * 1.3;
    float eave = base + H - .5 * w * pitch * 1.3;
    float chim = (rand(k * 5. + s) - .5) * .5;
    float cw = .045 + .03 * rand(k * 8.);
    float chimney = step(abs(f - chim), cw) * step(p.y, base + H - abs(chim) * w * pitch + w * .22);
    float inside = max(smoothstep(-unit, unit, roof - p.y), chimney);
    if (inside > .0) {
      float far = 1. - float(layer) / 2.;
      vec3 here = mix(color, fog, far * .6);
      float isRoof = step(eave, p.y);
      float tile = .9 + .1 * step(.5, fract(p.y * 90. / w * .12 + .5 * floor(fract(f * 9.) * 2.)));
      here = mix(here, lit, isRoof * (f > 0. ? .12 : .5) * (1. - far * .5)) * (isRoof > .5 ? tile : 1.);
      vec2 g = vec2(f * 4. + 8., (eave - p.y) / (w * .3));
      vec2 id = floor(g), q = fract(g) - .5;
      float on = step(1. - lights, hash(id + k * 2.7 + s)) * step(abs(q.x), .2) * step(abs(q.y), .28) * step(p.y, eave - .02 * w);
      float cross_ = step(.03, abs(q.x)) * step(.03, abs(q.y + .04));
      float dormer = step(length((vec2(f - (rand(k * 9. + s) - .5) * .3, (p.y - eave) / w - .1)) * vec2(1., .8)), .055) * isRoof * step(.45, rand(k * 13. + s));
      c = mix(c, here, inside);
      win = mix(win, max(on * cross_, dormer) * (1. - chimney) * (.6 + .4 * hash(id + k)) * (1. - far * .35), inside);
      a = max(a, inside);
    }
  }
  c = mix(c, fog, smoothstep(base + haze, base - .05, p.y));
  put(c + glow * win, a);
}`,

  castle: `
uniform vec2 at;
uniform float scale, seed, lights;
uniform vec3 color, lit, glow;
float tower(vec2 p, float x, float w, float h, float cone, inout float shade) {
  float body = step(abs(p.x - x), w) * step(p.y, h) * step(-.2, p.y);
  float rim = step(abs(p.x - x), w * 1.25) * step(abs(p.y - h), w * .35) * (p.y > h ? step(.5, fract((p.x - x) / w * 2.5 + .25)) : 1.);
  float v = (p.y - h) / max(cone, .001);
  float roof = cone > 0. ? step(abs(p.x - x), w * 1.35 * (1. - v)) * step(0., v) * step(v, 1.) : 0.;
  float m = max(max(body, cone > 0. ? step(abs(p.x - x), w * 1.25) * step(abs(p.y - h), w * .2) : rim), roof);
  if (m > 0.) shade = clamp(.5 + .5 * (p.x - x) / w, 0., 1.);
  return m;
}
void main() {
  vec2 p = (place() - at) / scale;
  float shade = 0., a = 0.;
  a = max(a, tower(p, -.02, .075, .62, .3, shade));
  a = max(a, tower(p, .13, .05, .47, .22, shade));
  a = max(a, tower(p, -.17, .055, .4, .2, shade));
  a = max(a, tower(p, .27, .06, .27, 0., shade));
  a = max(a, tower(p, -.31, .045, .3, .17, shade));
  a = max(a, tower(p, .4, .035, .2, .14, shade));
  float wall = step(abs(p.x - .03), .42) * step(p.y, .17 + .015 * step(.5, fract(p.x * 26.))) * step(-.3, p.y);
  if (wall > 0. && a < .5) shade = .35;
  a = max(a, wall);
  vec2 g = p * vec2(26., 17.) + seed, q = fract(g) - .5;
  float on = step(1. - lights, hash(floor(g))) * step(abs(q.x), .16) * step(length(vec2(q.x * 1.4, q.y)), .33);
  put(mix(color, lit, shade) * (.92 + .16 * noise(p * vec2(60., 90.))) + glow * on * step(.0, p.y), a * smoothstep(-.28, -.02, p.y));
}`,

  grass: `
uniform float base, tall, dense, seed, wind;
uniform vec3 color, tip;
void main() {
  vec2 p = place();
  float a = smoothstep(-unit, unit, base + .02 * (noise(vec2(p.x * 5., seed)) - .5) - p.y);
  float best = 0.;
  float cell = tall / dense;
  for (int row = 0; row < 3; row++) {
    float c0 = floor(p.x / cell);
    for (int i = -4; i <= 4; i++) {
      float k = c0 + float(i) + float(row) * 133.;
      float x = (c0 + float(i) + rand(k + seed)) * cell;
      float H = tall * (.35 + .65 * rand(k * 3. + seed));
      float v = (p.y - base + .02) / H;
      if (v < 0. || v > 1.) continue;
      float bend = (rand(k * 7.) - .5) * .7 + wind * (.3 + .15 * sin(time * 1.3 + x * 5.));
      float dx = abs(p.x - x - bend * v * v * H);
      float t = smoothstep(unit, -unit * .5, dx - H * .016 * (1. - v));
      if (t > 0.) best = max(best, v);
      a = max(a, t);
    }
  }
  put(mix(color, tip, best * best), a);
}`,

  water: `
uniform sampler2D scene;
uniform float horizon, rough, mirror, sparkle, waves;
uniform vec3 color, deep, glint;
uniform vec2 sun;
void main() {
  vec2 p = place();
  float d = horizon - p.y;
  if (d < 0.) { paint = vec4(0); return; }
  float z = 1. / (d + .035);
  vec2 w = vec2(p.x * z * .9, z * 2.2);
  float n = fbm(w * vec2(1.6, 2.6) + vec2(time * .25, time * .5), 4) - .5;
  float m = noise(w * vec2(5., 9.) + vec2(-time * .5, time)) - .5;
  float ripple = (n * 1.2 + m * .5) * rough;
  vec2 mirrored = vec2(p.x + ripple * .05 * (1. + d * 2.), horizon + d * (1. + .1 * waves) + ripple * .16 * (.25 + d));
  vec3 sky = texture(scene, clamp(onScreen(mirrored), .002, .998)).rgb;
  vec3 c = mix(sky, color, clamp(.12 + (1. - mirror) + d * .5, 0., 1.));
  c = mix(c, deep, smoothstep(.0, 1.1, d) * .75);
  c *= .9 + .35 * waves * (n + m * .5);
  float path = exp(-abs(p.x - sun.x + ripple * .1) * (7. - 5. * clamp(d * 1.5, 0., 1.)) );
  float spark = smoothstep(.62, .9, noise(w * vec2(7., 16.) + vec2(time, time * 1.4)) + .25 * path);
  c += glint * (path * (.18 + sparkle * spark * 1.5) + .05 * sparkle * spark);
  c += glint * .25 * exp(-d * 90.);
  put(c, 1.);
}`,

  fog: `
uniform float level, depth, amount, scale, drift, seed;
uniform vec3 color;
void main() {
  vec2 p = place();
  float band = exp(-pow((p.y - level) / depth, 2.));
  float n = fbm(vec2(p.x * scale * .6 + time * drift, p.y * scale * 1.8) + seed, 5);
  put(color, clamp(band * amount * (.35 + 1.1 * n), 0., 1.));
}`,

  light: `
uniform vec2 at;
uniform float radius, flicker, streak;
uniform vec3 color;
void main() {
  vec2 d = place() - at;
  float l = length(d) / radius;
  float f = 1. - flicker * (.5 + .5 * sin(time * 7.3) * sin(time * 3.1));
  float s = streak * exp(-abs(d.y) / (radius * .05)) * exp(-abs(d.x) / (radius * 1.6));
  shine(color * f * (exp(-l * 3.2) + .5 * exp(-l * l * 60.) + s));
}`,

  beam: `
uniform vec2 at;
uniform float angle, width, reach, seed, turn;
uniform vec3 color;
void main() {
  vec2 d = place() - at;
  float a = angle + turn * time;
  vec2 dir = vec2(cos(a), sin(a));
  float along = dot(d, dir), across = dot(d, vec2(-dir.y, dir.x));
  float w = width * max(along, 0.) + .004;
  float b = step(0., along) * exp(-pow(across / w, 2.)) * exp(-along / reach);
  b *= .7 + .5 * fbm(d * 5. + seed + time * .1, 4);
  shine(color * b);
}`,

  rays: `
uniform vec2 at;
uniform float seed, reach, dense;
uniform vec3 color;
void main() {
  vec2 d = place() - at;
  float a = atan(d.x, -d.y), l = length(d);
  float r = noise(vec2(a * dense + time * .12, seed)) * noise(vec2(a * dense * 2.3 - time * .08, seed + 5.));
  shine(color * smoothstep(.12, .55, r) * exp(-l / reach) * smoothstep(1.7, .5, abs(a)));
}`,

  aurora: `
uniform vec3 color, tip;
uniform float level, seed, amount;
void main() {
  vec2 p = place();
  vec3 c = vec3(0);
  for (int i = 0; i < 4; i++) {
    float k = float(i);
    float x = p.x * (1. + .2 * k) + .25 * sin(p.x * 2.3 + k * 2. + time * .1 + seed);
    float y0 = level + .07 * k + .16 * sin(x * 2.1 + k * 1.7 + seed + time * .07) + .05 * sin(x * 6. + time * .2);
    float v = p.y - y0;
    float rays = .45 + .9 * pow(noise(vec2(x * 22. + time * .3, k + seed)), 1.5) * (.5 + noise(vec2(x * 5., k)));
    float curtain = smoothstep(-.015, .02, v) * exp(-max(v, 0.) * (5.5 - k * .6));
    c += mix(color, tip, smoothstep(0., .35, v)) * curtain * rays * (.85 - .16 * k);
  }
  shine(c * amount);
}`,

  specks: `
uniform float count, radius, fall, slant, seed, soft, glow;
uniform vec3 color;
uniform float streak;
void main() {
  vec2 p = place();
  float sum = 0.;
  for (int i = 0; i < 5; i++) {
    float k = float(i), near = .45 + .28 * k;
    float scale = count / near;
    vec2 q = p + vec2(slant, fall) * time * near + vec2(k * .37 + seed, k * .71);
    q.x -= slant / (abs(fall) + .001) * p.y * step(.5, streak);
    q *= vec2(scale, scale / (1. + streak * 9.));
    vec2 id = floor(q), f = fract(q) - .5;
    float h = hash(id + k * 17.);
    vec2 off = (vec2(hash(id + 2.), hash(id + 4.)) - .5) * .6;
    off.x += .15 * sin(time * (1. + h) + h * 40.) * (1. - streak);
    float size_ = radius * near * scale * (.4 + .6 * h);
    vec2 d = (f - off) * vec2(1., 1.);
    if (streak > 0.) d *= vec2(1., .16);
    float s = smoothstep(size_, size_ * (1. - soft), length(d)) * step(.42, h);
    sum += s * (.35 + .65 * h) * (glow > 0. ? .6 + .4 * sin(time * 2. + h * 30.) : 1.) * (.4 + .15 * k);
  }
  if (glow > 0.) shine(color * sum * glow); else put(color, clamp(sum, 0., 1.));
}`,

  burst: `
uniform vec2 at;
uniform float count, turn;
uniform vec3 one, two;
void main() {
  vec2 d = place() - at;
  float a = (atan(d.y, d.x) + time * turn) / 6.28318 * count;
  float f = abs(fract(a) - .5) - .25;
  float soft = unit * count / (6.28318 * max(length(d), .001)) ;
  vec3 c = mix(one, two, smoothstep(-soft, soft, f));
  put(c * (.97 + .06 * noise(gl_FragCoord.xy * .8)), 1.);
}`,

  halftone: `
uniform float pitch, from_, to_, angle;
uniform vec3 color;
void main() {
  vec2 p = place();
  vec2 q = mat2(cos(angle), -sin(angle), sin(angle), cos(angle)) * p / pitch;
  float v = smoothstep(from_, to_, p.y);
  float r = sqrt(v) * .72;
  put(color, smoothstep(r, r - unit / pitch * 1.5, length(fract(q) - .5)));
}`,

  shape: `
uniform vec2 at;
uniform vec2 half_;
uniform float corner, turn, open;
uniform vec3 color;
void main() {
  vec2 d = mat2(cos(turn), -sin(turn), sin(turn), cos(turn)) * (place() - at);
  vec2 q = abs(d) - half_ + corner;
  float s = length(max(q, 0.)) + min(max(q.x, q.y), 0.) - corner;
  if (open > 0.) s = abs(s) - open;
  put(color, smoothstep(unit, -unit, s));
}`,

  sprite: `
uniform sampler2D image;
uniform vec2 at;
uniform float tall, aspect, flip, coloured, opacity, sway, lean, rimWidth, cloudy;
uniform vec3 color, foot, rim;
uniform vec2 from;
void main() {
  vec2 d = place() - at;
  float c_ = cos(lean), s_ = sin(lean);
  d = mat2(c_, s_, -s_, c_) * d;
  d.x -= sway * sin(time * 1.4) * d.y;
  vec2 uv = vec2(d.x / (tall * aspect) * (flip > .5 ? -1. : 1.) + .5, d.y / tall);
  if (uv.x < 0. || uv.x > 1. || uv.y < 0. || uv.y > 1.) { paint = vec4(0); return; }
  vec4 t = texture(image, uv);
  vec2 toward = from * vec2(flip > .5 ? -1. : 1., 1.) * rimWidth * vec2(1. / aspect, 1.);
  float open_ = t.a * (1. - texture(image, uv + toward).a);
  vec3 c = coloured > 0. ? mix(mix(foot, color, uv.y), t.rgb / max(t.a, .001), coloured) : mix(foot, color, smoothstep(0., 1., uv.y));
  if (cloudy > 0.) {
    float n = fbm(d * 9. / tall * .6 + 3. + time * .03, 6), m = fbm((d + .02 * tall) * 9. / tall * .6 + 3. + time * .03, 6);
    c = mix(c, rim, clamp((n - m) * 6. + uv.y * .55, 0., 1.));
  }
  c = mix(c, rim, clamp(open_, 0., 1.));
  put(c, t.a * opacity);
}`,

  grade: `
uniform sampler2D scene;
uniform float bloom, vignette, film, contrast, warmth;
void main() {
  vec2 uv = gl_FragCoord.xy / size;
  vec3 c = texture(scene, uv).rgb;
  vec3 b = vec3(0);
  for (int i = 2; i < 7; i++) {
    vec2 o = exp2(float(i)) * .35 / size;
    vec3 s = textureLod(scene, uv + o, float(i)).rgb + textureLod(scene, uv - o, float(i)).rgb
           + textureLod(scene, uv + vec2(o.x, -o.y), float(i)).rgb + textureLod(scene, uv + vec2(-o.x, o.y), float(i)).rgb;
    b += max(s * .25 - .6, 0.);
  }
  c += b * bloom * .28;
  c = 1. - exp(-c * 1.1);
  c = c / (1. - exp(-1.1 * 1.15));
  c = mix(c, c * c * (3. - 2. * c), contrast);
  c *= vec3(1. + warmth * .06, 1., 1. - warmth * .06);
  vec2 q = uv - .5;
  c *= 1. - vignette * smoothstep(.25, .85, length(q * vec2(1., 1.05)));
  float g = hash(gl_FragCoord.xy + fract(time) * 91.) + hash(gl_FragCoord.xy * 1.3 + 7.) - 1.;
  c += g * film * (.25 + .75 * (1. - c));
  paint = vec4(clamp(c, 0., 1.), 1.);
}`,
};
