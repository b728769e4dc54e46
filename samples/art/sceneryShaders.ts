/** The layers that paint sky, land and water. */
export const SCENERY = {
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
};
