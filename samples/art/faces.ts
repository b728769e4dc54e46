type Context = OffscreenCanvasRenderingContext2D;

const SKIN = ['#f6d3bc', '#eebd9c', '#d99a73', '#b87850', '#8a5434', '#5f3a26'] as const;
const HAIR: Record<string, string> = {
  black: '#1d1a20',
  brown: '#4b2f22',
  chestnut: '#7a4428',
  ginger: '#b8552a',
  blond: '#d8ab62',
  grey: '#9b9a9d',
  white: '#e4e1dc',
};

/** A line per person: index in `SKIN`, hair colour, hair style, and other features. */
const LOOKS = `
Ines Calloway|1|chestnut|wavy|
Tobias Renner|0|blond|short|beard
Maya Okonjo|5|black|afro|
Declan Marsh|0|grey|short|stubble
Yuki Tanemura|1|black|bob|
Rafael Ibarra|3|black|swept|stubble
Freya Lindqvist|0|blond|long|
Samuel Adeyemi|5|black|cropped|beard
Clara Voss|0|grey|bob|
Noor Haddad|2|black|wavy|
Jonah Whitlock|1|brown|swept|beard
Priya Ramanathan|3|black|long|
Oskar Lindholm|0|white|swept|beard
Amara Diallo|5|black|bun|
Felix Moreau|1|brown|curly|
Hana Kobayashi|1|black|fringe|
Gideon Frost|0|white|bald|beard
Lucía Serrano|2|brown|long|
Emil Novak|0|brown|short|moustache
Tess Armitage|0|ginger|bob|
Kofi Mensah|5|grey|cropped|beard
Ada Winterbourne|0|white|bun|glasses
Leo Castellane|1|brown|curly|young
Mina Faraday|0|ginger|fringe|young
Ravi Deshmukh|3|grey|swept|glasses moustache
Sofia Bellandi|2|black|wavy|
Anton Grey|0|grey|bald|
Wren Holloway|1|blond|tail|
Ji-ho Seo|1|black|swept|
Marta Kowalczyk|0|chestnut|bun|
Elias Thornquist|0|blond|short|beard glasses
Nadia Belkacem|2|black|curly|
Hiro Asakawa|1|grey|short|glasses
Beatrix Lowe|0|ginger|wavy|glasses
Mateo Quiroga|3|black|curly|beard
Astrid Falk|0|white|long|
Julian Okoro|5|black|afro|stubble
Odile Garnier|0|white|bob|glasses
Theo Blackwood|1|brown|swept|stubble
Lena Marchetti|2|brown|fringe|glasses
Cyrus Vale|2|grey|swept|beard
Ingrid Solberg|0|blond|tail|
Dara Finnegan|0|ginger|curly|
Akemi Sato|1|black|bob|glasses`
  .trim()
  .split('\n')
  .map((line) => line.split('|'));

const BACKDROPS = [
  ['#2f4858', '#86a8a8'],
  ['#4a3050', '#c0808c'],
  ['#3a4a34', '#a8b080'],
  ['#5c3a2c', '#d8a070'],
  ['#26324f', '#7c94c4'],
  ['#50303c', '#d08870'],
] as const;
const CLOTHES = ['#20283c', '#7c2f34', '#2f5a54', '#c09048', '#3a3440', '#8c98a8', '#4c5a34', '#e0d8cc'] as const;

function mixed(from: string, to: string, amount: number): string {
  const part = (color: string, at: number) => Number.parseInt(color.slice(at, at + 2), 16);
  const channel = (at: number) => Math.round(part(from, at) + (part(to, at) - part(from, at)) * amount);
  return `#${[1, 3, 5].map((at) => channel(at).toString(16).padStart(2, '0')).join('')}`;
}

function blob(c: Context, x: number, y: number, rx: number, ry: number, turn = 0): void {
  c.beginPath();
  c.ellipse(x, y, rx, ry, turn, 0, 7);
  c.fill();
}

/** The outline of the face, centred on 0/0. */
function faceShape(c: Context, isSoft: boolean): void {
  const jaw = isSoft ? 74 : 88;
  c.beginPath();
  c.moveTo(-104, -40);
  c.bezierCurveTo(-108, -150, 108, -150, 104, -40);
  c.bezierCurveTo(106, 30, jaw + 10, 82, jaw - 22, 112);
  c.bezierCurveTo(34, 150, -34, 150, -(jaw - 22), 112);
  c.bezierCurveTo(-(jaw + 10), 82, -106, 30, -104, -40);
}

function backHair(c: Context, style: string): void {
  if (style === 'long' || style === 'wavy') {
    c.beginPath();
    c.moveTo(-120, -50);
    c.bezierCurveTo(-140, -190, 140, -190, 122, -50);
    c.bezierCurveTo(style === 'wavy' ? 190 : 150, 80, 120, 200, 168, 300);
    c.bezierCurveTo(60, 330, -60, 330, -166, 300);
    c.bezierCurveTo(-122, 200, style === 'wavy' ? -192 : -150, 80, -120, -50);
    c.fill();
  }
  if (style === 'bob' || style === 'fringe') {
    c.beginPath();
    c.moveTo(-122, -40);
    c.bezierCurveTo(-140, -190, 140, -190, 124, -40);
    c.bezierCurveTo(150, 60, 140, 120, 112, 152);
    c.lineTo(-112, 152);
    c.bezierCurveTo(-140, 120, -150, 60, -122, -40);
    c.fill();
  }
  if (style === 'afro') for (let a = 0; a < 22; a++) blob(c, Math.cos(a) * 112, -62 + Math.sin(a) * 92, 62, 60);
  if (style === 'curly') for (let a = 0; a < 24; a++) blob(c, Math.cos(a) * 100, -60 + Math.sin(a) * 76, 40, 40);
  if (style === 'bun') blob(c, 8, -176, 58, 50);
  if (style === 'tail') {
    c.beginPath();
    c.moveTo(60, -150);
    c.bezierCurveTo(210, -170, 190, 60, 150, 190);
    c.bezierCurveTo(140, 60, 130, -40, 70, -90);
    c.fill();
  }
}

function frontHair(c: Context, style: string): void {
  if (style === 'bald') return;
  const low = { cropped: -70, short: -62, swept: -56 }[style] ?? -50;
  c.beginPath();
  c.moveTo(-110, -8);
  c.bezierCurveTo(-136, -192, 136, -192, 110, -8);
  if (style === 'fringe') {
    c.bezierCurveTo(104, -40, 98, -48, 92, -52);
    c.bezierCurveTo(50, -38, -50, -38, -92, -52);
  } else if (style === 'swept' || style === 'short') {
    c.bezierCurveTo(104, -50, 92, -70, 78, -84);
    c.bezierCurveTo(20, -62, -40, low - 30, -84, -84);
  } else if (style === 'cropped' || style === 'afro') {
    c.bezierCurveTo(104, -60, 92, -86, 70, -92);
    c.bezierCurveTo(20, -104, -20, -104, -70, -92);
  } else {
    c.bezierCurveTo(108, -60, 80, -96, 26, -112);
    c.bezierCurveTo(-20, -80, -70, -70, -96, -40);
  }
  c.bezierCurveTo(-100, -40, -106, -26, -110, -8);
  c.fill();
  if (style === 'curly') for (let i = 0; i < 9; i++) blob(c, -92 + i * 23, -98 - Math.sin((i / 8) * 3.1) * 30, 27, 25);
  if (style === 'swept') {
    c.beginPath();
    c.moveTo(-92, -88);
    c.bezierCurveTo(-60, -190, 90, -190, 116, -60);
    c.bezierCurveTo(70, -110, 0, -120, -92, -88);
    c.fill();
  }
}

function features(c: Context, skin: string, hair: string, extras: string): void {
  const dark = mixed(skin, '#2a1010', 0.55);
  const isYoung = extras.includes('young');
  for (const side of [-1, 1]) {
    const x = side * 43;
    c.fillStyle = '#f8f4f0';
    c.beginPath();
    c.moveTo(x - 20, -6);
    c.quadraticCurveTo(x, -22, x + 20, -6);
    c.quadraticCurveTo(x, 7, x - 20, -6);
    c.fill();
    c.fillStyle = mixed(hair, '#2c3c48', 0.6);
    blob(c, x + 1, -8, 9.5, 10);
    c.fillStyle = '#101014';
    blob(c, x + 1, -8, 4.6, 5);
    c.fillStyle = '#ffffff';
    blob(c, x + 4, -12, 2.4, 2.4);
    c.strokeStyle = mixed(dark, '#000000', 0.4);
    c.lineCap = 'round';
    c.lineWidth = 4;
    c.beginPath();
    c.moveTo(x - 21, -6);
    c.quadraticCurveTo(x, -24, x + 21, -7);
    c.stroke();
    c.strokeStyle = mixed(hair, dark, 0.35);
    c.lineWidth = isYoung ? 6 : 8;
    c.beginPath();
    c.moveTo(x - side * 24, -33);
    c.quadraticCurveTo(x + side * 4, -47, x + side * 25, -34);
    c.stroke();
  }
  c.strokeStyle = mixed(skin, dark, 0.7);
  c.lineWidth = 4.5;
  c.beginPath();
  c.moveTo(8, 4);
  c.quadraticCurveTo(20, 36, 8, 42);
  c.quadraticCurveTo(0, 46, -9, 41);
  c.stroke();
  c.fillStyle = mixed(skin, '#b03840', 0.5);
  c.beginPath();
  c.moveTo(-31, 74);
  c.quadraticCurveTo(-12, 64, 0, 69);
  c.quadraticCurveTo(12, 64, 31, 73);
  c.quadraticCurveTo(0, 96, -31, 74);
  c.fill();
  c.strokeStyle = mixed(skin, '#501820', 0.65);
  c.lineWidth = 3;
  c.beginPath();
  c.moveTo(-33, 73);
  c.quadraticCurveTo(0, 81, 33, 72);
  c.stroke();
}

function beard(c: Context, skin: string, hair: string, extras: string): void {
  if (extras.includes('stubble')) {
    c.save();
    faceShape(c, false);
    c.clip();
    c.filter = 'blur(10px)';
    c.fillStyle = `${mixed(skin, hair, 0.6)}70`;
    c.beginPath();
    c.ellipse(0, 108, 100, 74, 0, 0, 2 * Math.PI);
    c.moveTo(24, 76);
    c.ellipse(0, 76, 24, 9, 0, 0, 2 * Math.PI);
    c.fill('evenodd');
    c.restore();
  }
  c.fillStyle = hair;
  if (extras.includes('beard')) {
    c.beginPath();
    c.moveTo(-105, -12);
    c.bezierCurveTo(-96, 40, -78, 50, -46, 52);
    c.bezierCurveTo(-20, 46, 20, 46, 46, 52);
    c.bezierCurveTo(78, 50, 96, 40, 105, -12);
    c.bezierCurveTo(110, 90, 70, 168, 0, 172);
    c.bezierCurveTo(-70, 168, -110, 90, -105, -12);
    c.closePath();
    c.moveTo(36, 77);
    c.ellipse(0, 77, 36, 14, 0, 0, 2 * Math.PI);
    c.fill('evenodd');
  }
  if (extras.includes('moustache')) {
    c.beginPath();
    c.moveTo(0, 52);
    c.bezierCurveTo(26, 46, 44, 60, 56, 74);
    c.bezierCurveTo(34, 70, 14, 70, 0, 64);
    c.bezierCurveTo(-14, 70, -34, 70, -56, 74);
    c.bezierCurveTo(-44, 60, -26, 46, 0, 52);
    c.fill();
  }
}

const SOFT = new Set(['long', 'wavy', 'bob', 'fringe', 'bun', 'tail']);

export function drawFace(name: string): OffscreenCanvas {
  const index = LOOKS.findIndex((look) => look[0] === name);
  const [, tone = '1', colour = 'brown', style = 'short', extras = ''] = LOOKS[index] ?? [];
  const skin = SKIN[Number(tone)]!;
  const hair = HAIR[colour]!;
  const [dark, light] = BACKDROPS[index % BACKDROPS.length]!;
  const canvas = new OffscreenCanvas(600, 900);
  const c = canvas.getContext('2d')!;

  const wall = c.createRadialGradient(390, 300, 40, 300, 420, 640);
  wall.addColorStop(0, light);
  wall.addColorStop(1, dark);
  c.fillStyle = wall;
  c.fillRect(0, 0, 600, 900);

  c.translate(300, 410);
  c.scale(1.62, 1.62);
  c.fillStyle = mixed(hair, '#000000', 0.3);
  backHair(c, style);

  const shade = mixed(skin, '#301020', 0.35);
  c.fillStyle = shade;
  c.fillRect(-44, 90, 88, 130);
  const cloth = CLOTHES[(index * 5) % CLOTHES.length]!;
  c.fillStyle = cloth;
  c.beginPath();
  c.moveTo(-46, 176);
  c.quadraticCurveTo(0, 232, 46, 176);
  c.bezierCurveTo(110, 206, 186, 214, 206, 420);
  c.lineTo(-206, 420);
  c.bezierCurveTo(-186, 214, -110, 206, -46, 176);
  c.fill();
  c.strokeStyle = mixed(cloth, '#ffffff', 0.25);
  c.lineWidth = 5;
  c.beginPath();
  c.moveTo(-50, 178);
  c.quadraticCurveTo(0, 240, 50, 178);
  c.stroke();

  c.fillStyle = shade;
  blob(c, -106, 4, 15, 26, 0.1);
  c.fillStyle = mixed(skin, '#301020', 0.1);
  blob(c, 106, 4, 15, 26, -0.1);
  const glow = c.createLinearGradient(-110, 60, 110, -40);
  glow.addColorStop(0, mixed(skin, '#401828', 0.3));
  glow.addColorStop(0.45, skin);
  glow.addColorStop(1, mixed(skin, '#fff0d8', 0.3));
  c.fillStyle = glow;
  faceShape(c, SOFT.has(style) || extras.includes('young'));
  c.fill();
  c.save();
  c.filter = 'blur(12px)';
  c.fillStyle = `${mixed(skin, '#d04040', 0.5)}50`;
  blob(c, -58, 40, 26, 18);
  blob(c, 58, 40, 26, 18);
  c.restore();
  beard(c, skin, hair, extras);
  features(c, skin, hair, extras);

  const strands = c.createLinearGradient(-120, 0, 120, -160);
  strands.addColorStop(0, mixed(hair, '#000000', 0.2));
  strands.addColorStop(0.7, hair);
  strands.addColorStop(1, mixed(hair, '#ffe8c8', 0.35));
  c.fillStyle = strands;
  frontHair(c, style);
  if (extras.includes('glasses')) {
    c.strokeStyle = '#28242c';
    c.lineWidth = 5;
    for (const x of [-43, 43]) {
      c.beginPath();
      c.roundRect(x - 32, -32, 64, 50, 20);
      c.stroke();
      c.fillStyle = '#ffffff18';
      c.fill();
    }
    c.beginPath();
    c.moveTo(-11, -12);
    c.quadraticCurveTo(0, -18, 11, -12);
    c.stroke();
  }
  return canvas;
}
