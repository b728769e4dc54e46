/** The layers that lie over the scenery: haze, light, drawn shapes and the colour grading. */
export const EFFECTS = {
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
