import type { Lettering } from './lettering';

// biome-ignore format: this is a table with one title per line.
export const LETTERINGS: Record<string, Lettering> = {
  'The Last Lamplighter': { font: 'Cinzel', weight: 700, lines: '~The Last|Lamplighter', fill: ['#fff4d0', '#f0a840'], glow: '#c0601880', shift: -0.2, shade: '#070a1e' },
  'Saltwater Sky': { font: 'Marcellus', lines: 'Saltwater|Sky', fill: ['#ffffff', '#ffd8c0'], tracking: 0.06, shift: -0.25, shade: '#141c40', isEven: true, width: 0.62 },
  'North of Quiet': { font: 'Poiret One', lines: 'NORTH|~of|QUIET', fill: ['#ffffff', '#b0f0e0'], tracking: 0.1, shift: -0.3, shade: '#04141c', lineGap: 0.03, width: 0.58 },
  'Neon Harbor': { font: 'Monoton', lines: 'Neon|Harbor', fill: ['#ffd0f0', '#ff70c0'], glow: '#ff2090', place: 'top', shift: 0.12, shade: '#0c0420', isEven: true },
  "The Cartographer's Daughter": { font: 'Cormorant Garamond', weight: 700, lines: '~The|Cartographer’s|Daughter', isItalic: true, fill: ['#fff4d8', '#f8c880'], shift: -0.31, shade: '#1c1428', width: 0.7 },
  'Paper Moons': { font: 'Pacifico', lines: 'Paper|Moons', fill: ['#fff8e0', '#ffc890'], glow: '#c0506080', shift: -0.32, shade: '#180c2c', isEven: true, width: 0.5, lineGap: -0.02 },
  'Dust and Thunder': { font: 'Rye', lines: 'DUST|~AND|THUNDER', fill: ['#ffe8b8', '#f08838'], drop: '#3c1008', place: 'top', shift: 0.08, shade: '#1c1018' },
  'Midnight at the Orrery': { font: 'Limelight', lines: 'MIDNIGHT|~at the|ORRERY', fill: ['#fff0c0', '#d09838'], shift: -0.3, shade: '#040814', width: 0.66 },
  'Beneath the Glass Sea': { font: 'Oswald', weight: 700, lines: '~BENEATH THE|GLASS SEA', fill: ['#ffffff', '#90f0e0'], tracking: 0.02, shift: -0.14, shade: '#02101e' },
  'Pip and the Cloud Whale': { font: 'Baloo 2', weight: 800, lines: 'Pip|~and the|Cloud Whale', fill: ['#ffffff', '#ffe890'], outline: '#1c58b0', drop: '#103c80', place: 'top', shift: 0.24, shade: 'none', lineGap: 0.0, width: 0.8, ink: '#1c58b0' },
  'Bramble and Moss': { font: 'Baloo 2', weight: 800, lines: 'Bramble|~and|Moss', fill: ['#fffbe0', '#ffd868'], outline: '#3c5020', drop: '#243414', place: 'top', shift: 0.1, shade: 'none', lineGap: 0.0, width: 0.7, ink: '#3c5020' },
  'The Tin Astronaut': { font: 'Righteous', lines: '~The|Tin|Astronaut', fill: ['#fff0c8', '#ffa058'], outline: '#281860', shift: -0.38, shade: '#140c3c', width: 0.6 },
  'Hollow Pines': { font: 'Special Elite', lines: 'HOLLOW|PINES', fill: ['#e8ece4', '#a82818'], shift: -0.22, shade: '#040808', tracking: 0.04, isEven: true, width: 0.72 },
  'The Long Way Down': { font: 'Bebas Neue', lines: 'THE|LONG|WAY|DOWN', fill: ['#ffffff', '#ffe0b0'], width: 0.32, shift: 0, shade: '#0c1c30', lineGap: 0.06, middle: 0.27 },
  'Seven Minutes of Summer': { font: 'Playfair Display', weight: 700, isItalic: true, lines: 'Seven Minutes|~of|Summer', fill: ['#fff8e0', '#ffd090'], shift: -0.3, shade: '#1c1030', lineGap: 0.03, width: 0.72 },
  'Velvet Static': { font: 'Abril Fatface', lines: 'Velvet|Static', fill: ['#fff0d8', '#f0a070'], shift: -0.2, shade: '#140408', isEven: true, lineGap: 0.02, width: 0.64 },
  'Operation Marmalade': { font: 'Bangers', lines: '~OPERATION|MARMALADE', fill: ['#ffffff', '#fff0c0'], drop: '#b03008', outline: '#b03008', place: 'top', shift: 0.18, shade: 'none', tracking: 0.03, tilt: -0.05, ink: '#8c2008' },
  'A Field Guide to Falling Stars': { font: 'Cormorant Garamond', weight: 600, lines: '~A Field Guide to|Falling Stars', fill: ['#ffffff', '#c8d4ff'], shift: -0.25, shade: '#04061a', width: 0.8 },
  'Iron Meridian': { font: 'Oswald', weight: 700, lines: 'IRON|MERIDIAN', fill: ['#f4e8d0', '#b89c6c'], shift: -0.18, shade: '#0c0c0a', tracking: 0.04, isEven: true },
  'The Weight of Snow': { font: 'Antonio', weight: 600, lines: '~THE WEIGHT OF|SNOW', fill: ['#1c3450', '#34587c'], light: ['#ffffff', '#d0e4f4'], place: 'top', shift: 0.16, shade: '#ffffff', tracking: 0.04, width: 0.7 },
  'Kingdom of Embers': { font: 'Cinzel', weight: 900, lines: 'KINGDOM|~OF|EMBERS', fill: ['#fff0c0', '#ff7828'], glow: '#c0300880', shift: -0.2, shade: '#0c0204', width: 0.74 },
  'Off the Map': { font: 'Righteous', lines: 'OFF THE|MAP', fill: ['#ffffff', '#fff0c8'], shift: -0.12, shade: '#0c2c34', width: 0.6 },
  'The Ninth Lap': { font: 'Bebas Neue', lines: '~THE|NINTH LAP', fill: ['#ffffff', '#ffffff'], shift: -0.16, shade: '#0c1430', isItalic: true },
  'Café Perpetua': { font: 'Limelight', lines: 'Café|Perpetua', fill: ['#fff4d8', '#ffc868'], place: 'top', shift: 0.1, shade: '#10243c', isEven: true, width: 0.74, glow: '#a0501880' },
  'The Quiet Machine': { font: 'Orbitron', weight: 700, lines: '~THE QUIET|MACHINE', fill: ['#ffffff', '#d0f0ec'], shift: -0.2, shade: '#1c1814', tracking: 0.1 },
  'Wolves of Winterhall': { font: 'Cinzel', weight: 700, lines: 'WOLVES|~OF|WINTERHALL', fill: ['#ffffff', '#a8c4dc'], shift: -0.27, shade: '#0c141e', width: 0.72 },
  'Night Bus to Nowhere': { font: 'Permanent Marker', lines: 'NIGHT BUS|~TO|NOWHERE', fill: ['#f4ffc0', '#a0e070'], shift: -0.27, shade: '#041010', width: 0.66 },
  'The Snow Globe Thief': { font: 'Baloo 2', weight: 800, lines: '~The|Snow Globe|Thief', fill: ['#ffffff', '#c8dcff'], outline: '#283878', shift: -0.24, shade: '#141c4c', lineGap: 0.0, width: 0.7 },

  'Harbour Lights': { font: 'Marcellus', lines: 'HARBOUR|LIGHTS', fill: ['#ffffff', '#ffe0a8'], tracking: 0.08, shift: -0.22, shade: '#04080e', width: 0.76 },
  'The Kestrel Line': { font: 'Righteous', lines: '~THE|KESTREL LINE', fill: ['#fff4c8', '#ff90c0'], glow: '#6030c080', shift: -0.12, shade: '#0c0828', tracking: 0.04 },
  'Ash and Ivory': { font: 'Cinzel', weight: 700, lines: 'ASH|~AND|IVORY', fill: ['#ffffff', '#e0d0b8'], shift: -0.24, shade: '#18141a', width: 0.56, isEven: true },
  'Small Hours': { font: 'Pacifico', lines: 'Small|Hours', fill: ['#ffffff', '#a0f0f8'], glow: '#30a0d0', place: 'top', shift: -0.05, shade: '#0c0c28', isEven: true, width: 0.6, lineGap: -0.04 },
  'Meridian Station': { font: 'Orbitron', weight: 600, lines: 'MERIDIAN|~STATION', fill: ['#ffffff', '#f08878'], shift: -0.15, shade: '#040a0e', tracking: 0.12 },
  'Mochi and the Moon Rabbits': { font: 'Baloo 2', weight: 800, lines: 'Mochi|~and the|Moon Rabbits', fill: ['#ffffff', '#ffd0e0'], outline: '#5c48a0', drop: '#3c3080', shift: -0.27, shade: 'none', lineGap: 0.0, width: 0.74 },
  'Skybound Academy': { font: 'Dela Gothic One', lines: 'SKYBOUND|~ACADEMY', fill: ['#ffffff', '#ffe860'], outline: '#0c48a8', drop: '#083070', shift: -0.16, shade: 'none', tilt: -0.04, ink: '#0c48a8' },
  'Blade of the Paper Crane': { font: 'Dela Gothic One', lines: 'BLADE|~OF THE|PAPER CRANE', fill: ['#fff8ec', '#f0d8c0'], shift: -0.22, shade: '#0c0a0a', width: 0.76 },
  "Inspector Oda's Umbrella": { font: 'Antonio', weight: 700, lines: '~INSPECTOR|ODA’S|~UMBRELLA', fill: ['#fff0a8', '#ffd040'], place: 'top', shift: 0.16, shade: '#0c3440', width: 0.46 },
  'The Orchard': { font: 'Playfair Display', weight: 700, isItalic: true, lines: '~The|Orchard', fill: ['#ffffff', '#fff0c0'], shift: -0.27, shade: '#201c08', width: 0.7 },
  'Wild Latitudes': { font: 'Bebas Neue', lines: 'WILD|LATITUDES', fill: ['#ffffff', '#ffe0a8'], shift: -0.22, shade: '#140a08', tracking: 0.04, isEven: true },
  'Copper Canyon': { font: 'Rye', lines: 'COPPER|CANYON', fill: ['#fff0c8', '#f0a050'], drop: '#3c1408', shift: -0.27, shade: '#180a06', width: 0.72 },
  'Static Bloom': { font: 'Special Elite', lines: 'STATIC|BLOOM', fill: ['#ffffff', '#a0e8f8'], glow: '#3088a880', place: 'top', shift: 0.02, shade: '#0c1420', isEven: true, width: 0.76 },
  'Rocket Rascals': { font: 'Bangers', lines: 'ROCKET|RASCALS', fill: ['#fff8a0', '#ffb020'], outline: '#d02860', drop: '#601048', shift: 0.22, shade: 'none', tracking: 0.03, tilt: -0.05, place: 'top', width: 0.72, ink: '#ffe890' },
};

/** Logos of the studios and networks. They are dark, as on the real image service, and the app lightens them. */
// biome-ignore format: this is a table with one name per line.
export const STUDIO_LETTERINGS: Record<string, Lettering> = {
  Northlight: { font: 'Marcellus', lines: 'NORTHLIGHT', fill: ['#111111', '#111111'], tracking: 0.2 },
  Halcyon: { font: 'Orbitron', weight: 700, lines: 'HALCYON', fill: ['#111111', '#111111'], tracking: 0.1 },
  'Canal Azul': { font: 'Pacifico', lines: 'Canal Azul', fill: ['#111111', '#111111'] },
  'Nine Lanterns': { font: 'Limelight', lines: 'Nine Lanterns', fill: ['#111111', '#111111'] },
  Paperboat: { font: 'Baloo 2', weight: 800, lines: 'paperboat', fill: ['#111111', '#111111'] },
};
