/**
 * Redraws the images in samples/pictures/ with `npx tsx samples/art/draw.ts`, or only some of them with `npx tsx
 * samples/art/draw.ts posters,stills "Neon Harbor" "Small Hours"`.
 *
 * Needs Chromium, and installs the typefaces from npm into a temporary folder. The images are in the repository, so
 * that other users need neither.
 */
import { execFileSync, spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Page } from '@playwright/test';
import { buildSync } from 'esbuild';
import { findProgram } from '../../server/findProgram.mjs';
import { libraryAt, people, STILL_COUNT, type Title } from '../library/library';
import { LETTERINGS, STUDIO_LETTERINGS } from './letterings';

const here = dirname(fileURLToPath(import.meta.url));
const pictures = join(here, '..', 'pictures');

interface Typeface {
  family: string;
  weight: number;
  isItalic: boolean;
}

function typefaces(): Typeface[] {
  const used = Object.values(LETTERINGS).map((style) => ({
    family: style.font,
    weight: style.weight ?? 400,
    isItalic: style.isItalic ?? false,
  }));
  const smallPrint = [
    { family: 'Marcellus', weight: 400, isItalic: false },
    { family: 'Antonio', weight: 300, isItalic: false },
  ];
  const byKey = new Map([...used, ...smallPrint].map((face) => [JSON.stringify(face), face]));
  return [...byKey.values()];
}

async function loadTypefaces(page: Page): Promise<void> {
  const folder = join(tmpdir(), 'kinzo-typefaces');
  const faces = typefaces();
  const packageOf = (face: Typeface) => face.family.toLowerCase().replaceAll(' ', '-');
  const missing = [...new Set(faces.map(packageOf))].filter(
    (name) => !existsSync(join(folder, 'node_modules', '@fontsource', name)),
  );
  if (missing.length > 0) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'package.json'), '{"private":true}');
    execFileSync('npm', ['install', '--silent', ...missing.map((name) => `@fontsource/${name}`)], { cwd: folder });
  }
  for (const face of faces) {
    const name = packageOf(face);
    const file = (slant: string) =>
      join(folder, 'node_modules', '@fontsource', name, 'files', `${name}-latin-${face.weight}-${slant}.woff2`);
    // A typeface without an italic file uses the normal one, which the browser slants.
    const path = face.isItalic && existsSync(file('italic')) ? file('italic') : file('normal');
    const data = readFileSync(path).toString('base64');
    await page.evaluate((a) => window.loadFont(...a), [
      face.family,
      String(face.weight),
      path === file('italic'),
      data,
    ] as const);
  }
}

function save(path: string, base64: string): void {
  const file = join(pictures, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, Buffer.from(base64, 'base64'));
}

function billingOf(title: Title) {
  const maker = title.directors[0] ?? title.creators[0];
  const credits = [
    `${title.studio} presents`,
    title.type === 'movie' ? `a film by ${maker}` : `created by ${maker}`,
    title.writers[0] ? `written by ${title.writers[0]}` : '',
    `with ${title.cast.map((member) => member.name).join('  ')}`,
  ];
  return {
    names: title.cast.slice(0, 3).map((member) => member.name),
    tagline: title.tagline,
    credits: credits.filter(Boolean).join('   '),
  };
}

/** The camera position for each still. */
const VIEWS = [
  { zoom: 0.74, pan: [-0.12, 0.03], isMirrored: false },
  { zoom: 1, pan: [0.1, 0], isMirrored: true },
  { zoom: 0.58, pan: [0.12, -0.06], isMirrored: false },
  { zoom: 0.85, pan: [-0.2, 0.05], isMirrored: true },
  { zoom: 0.64, pan: [0, 0.08], isMirrored: true },
  { zoom: 1.12, pan: [0, -0.05], isMirrored: false },
  { zoom: 0.6, pan: [-0.2, 0], isMirrored: false },
  { zoom: 0.8, pan: [0.2, 0.02], isMirrored: true },
] as const;

const DRAW: Record<string, (page: Page, title: Title) => Promise<void>> = {
  async posters(page, title) {
    save(
      `${title.id}/poster.webp`,
      await page.evaluate(([n, b]) => window.poster(n, b, 400, 0.82), [title.name, billingOf(title)] as const),
    );
  },
  async portraits(page, title) {
    const options = { width: 780, height: 1170, time: 3, pan: [0, -0.12] as const };
    save(
      `${title.id}/portrait.webp`,
      await page.evaluate(([n, s]) => window.paint(n, s, 0.76), [title.name, options] as const),
    );
  },
  async backdrops(page, title) {
    const options = { width: 1600, height: 900, time: 3 };
    save(
      `${title.id}/backdrop.webp`,
      await page.evaluate(([n, s]) => window.paint(n, s, 0.74), [title.name, options] as const),
    );
    save(
      `${title.id}/backdrop-small.webp`,
      await page.evaluate(([n, s]) => window.paint(n, s, 0.76, 640), [
        title.name,
        { ...options, width: 1280, height: 720 },
      ] as const),
    );
  },
  async logos(page, title) {
    save(`${title.id}/logo.webp`, await page.evaluate((n) => window.logo(n, 0.85), title.name));
  },
  async credits(page, title) {
    const makers = title.type === 'movie' ? ['Directed by', title.directors[0]!] : ['Created by', title.creators[0]!];
    const rows = [makers, ...title.cast.map((member) => [member.character, member.name])] as [string, string][];
    save(`${title.id}/credits.webp`, await page.evaluate((c) => window.credits(c, 0.8), { title: title.name, rows }));
  },
  async stills(page, title) {
    for (let still = 0; still < STILL_COUNT; still++) {
      const options = { width: 1696, height: 954, time: still * 7, variant: still, ...VIEWS[still] };
      save(
        `${title.id}/still-${still}.webp`,
        await page.evaluate(([n, s]) => window.paint(n, s, 0.7, 848), [title.name, options] as const),
      );
    }
  },
  async films(page, title) {
    if (MOVING.includes(title.name)) await film(page, title);
  },
};

/** Titles whose scenes have enough motion for a video clip. */
const MOVING = [
  'Saltwater Sky',
  'Neon Harbor',
  'Harbour Lights',
  'North of Quiet',
  "The Cartographer's Daughter",
  'Beneath the Glass Sea',
  'The Kestrel Line',
  'Kingdom of Embers',
  'Seven Minutes of Summer',
  'Pip and the Cloud Whale',
  'Off the Map',
  'Wolves of Winterhall',
  'A Field Guide to Falling Stars',
  'Skybound Academy',
  'Dust and Thunder',
  'Hollow Pines',
];
const FRAMES = 96;
const FRAME_RATE = 8;

async function film(page: Page, title: Title): Promise<void> {
  const unfinished = join(tmpdir(), `kinzo-${title.id}.mp4`);
  const encoder = spawn(
    findProgram('ffmpeg') ?? 'ffmpeg',
    `-v error -y -f image2pipe -c:v mjpeg -framerate ${FRAME_RATE} -i - -vf scale=960:540:flags=area -c:v libx265 -preset slow -crf 27 -x265-params log-level=error -pix_fmt yuv420p -tag:v hvc1`
      .split(' ')
      .concat(unfinished),
    { stdio: ['pipe', 'inherit', 'inherit'] },
  );
  const ended = new Promise((resolve) => encoder.once('exit', resolve));
  for (let frame = 0; frame < FRAMES; frame++) {
    const options = { width: 1920, height: 1080, time: frame / FRAME_RATE };
    const jpeg = await page.evaluate(([n, s]) => window.frame(n, s), [title.name, options] as const);
    encoder.stdin.write(Buffer.from(jpeg, 'base64'));
  }
  encoder.stdin.end();
  await ended;
  renameSync(unfinished, join(pictures, title.id, 'moving.mp4'));
}

const [kinds = 'all', ...names] = process.argv.slice(2);
const isWanted = (kind: string) => kinds === 'all' || kinds.split(',').includes(kind);
const built = buildSync({
  entryPoints: [join(here, 'page.ts')],
  bundle: true,
  write: false,
  format: 'iife',
  target: 'es2022',
});
const browser = await chromium.launch({
  executablePath: findProgram('chromium') ?? undefined,
  args: ['--enable-unsafe-swiftshader', '--use-gl=angle', '--use-angle=swiftshader', '--ignore-gpu-blocklist'],
});
const page = await browser.newPage();
page.on('pageerror', (error) => console.error(error.message));
await page.addScriptTag({ content: built.outputFiles[0]!.text });
await loadTypefaces(page);
for (const title of libraryAt(Date.now())) {
  if (names.length > 0 && !names.includes(title.name)) continue;
  for (const [kind, draw] of Object.entries(DRAW)) if (isWanted(kind)) await draw(page, title);
  console.log(title.name);
}
if (isWanted('people')) {
  for (const person of people)
    save(`person/${person.id}.webp`, await page.evaluate((n) => window.face(n, 0.82), person.name));
}
if (isWanted('studios')) {
  for (const [name, style] of Object.entries(STUDIO_LETTERINGS)) {
    save(
      `studio/${name.toLowerCase().replaceAll(' ', '-')}.webp`,
      await page.evaluate((s) => window.wordmark(s, 0.85), style),
    );
  }
}
if (isWanted('channels')) {
  for (const [name, scene] of [
    ['slow', 'Slow Television'],
    ['test', 'Test Card'],
  ] as const) {
    const options = { width: 1280, height: 720 };
    save(
      `channel/${name}.webp`,
      await page.evaluate(([n, s]) => window.paint(n, s, 0.8, 960), [scene, options] as const),
    );
  }
}
await browser.close();
