// Converts SVG path data to absolute M, L, C, Q and Z commands with two decimals.

const ARGUMENTS = { M: 2, L: 2, H: 1, V: 1, C: 6, S: 4, Q: 4, T: 2, A: 7, Z: 0 };

function readCommands(data) {
  const commands = [];
  for (const [, letter, rest] of data.matchAll(/([a-z])([^a-z]*)/gi)) {
    const count = ARGUMENTS[letter.toUpperCase()];
    const numbers = readNumbers(rest, letter.toUpperCase() === 'A');
    if (count === 0) commands.push([letter, []]);
    for (let at = 0; at < numbers.length; at += count) {
      const repeated = at > 0 && letter === 'M' ? 'L' : at > 0 && letter === 'm' ? 'l' : letter;
      commands.push([repeated, numbers.slice(at, at + count)]);
    }
  }
  return commands;
}

/** Returns the numbers after a command's letter. The two flags of an arc need no space before the next number. */
function readNumbers(text, isArc) {
  const numbers = [];
  let rest = text;
  for (;;) {
    const isFlag = isArc && (numbers.length % 7 === 3 || numbers.length % 7 === 4);
    const found = rest.match(isFlag ? /^[\s,]*([01])/ : /^[\s,]*(-?(?:\d+\.?\d*|\.\d+)(?:e-?\d+)?)/);
    if (!found) return numbers;
    numbers.push(Number(found[1]));
    rest = rest.slice(found[0].length);
  }
}

/** Converts an arc to cubic curves of at most a quarter turn each. */
function arcCurves(x1, y1, [rx0, ry0, turn, large, sweep, x2, y2]) {
  const phi = (turn * Math.PI) / 180;
  const [cos, sin] = [Math.cos(phi), Math.sin(phi)];
  const [dx, dy] = [(x1 - x2) / 2, (y1 - y2) / 2];
  const [px, py] = [cos * dx + sin * dy, cos * dy - sin * dx];
  const grow = Math.max(1, Math.sqrt((px / rx0) ** 2 + (py / ry0) ** 2));
  const [rx, ry] = [rx0 * grow, ry0 * grow];
  const inside = (rx * ry) ** 2 - (rx * py) ** 2 - (ry * px) ** 2;
  const far = Math.sqrt(Math.max(0, inside) / ((rx * py) ** 2 + (ry * px) ** 2)) * (large === sweep ? -1 : 1);
  const [qx, qy] = [(far * rx * py) / ry, (-far * ry * px) / rx];
  const [cx, cy] = [cos * qx - sin * qy + (x1 + x2) / 2, sin * qx + cos * qy + (y1 + y2) / 2];
  const start = Math.atan2((py - qy) / ry, (px - qx) / rx);
  let sweepAngle = Math.atan2((-py - qy) / ry, (-px - qx) / rx) - start;
  if (sweep && sweepAngle < 0) sweepAngle += 2 * Math.PI;
  if (!sweep && sweepAngle > 0) sweepAngle -= 2 * Math.PI;
  const pieces = Math.ceil(Math.abs(sweepAngle) / (Math.PI / 2) - 1e-6);
  const step = sweepAngle / pieces;
  const reach = (4 / 3) * Math.tan(step / 4);
  const point = (u, v) => [cx + cos * rx * u - sin * ry * v, cy + sin * rx * u + cos * ry * v];
  return Array.from({ length: pieces }, (_, i) => {
    const [a, b] = [start + i * step, start + (i + 1) * step];
    return [
      ...point(Math.cos(a) - reach * Math.sin(a), Math.sin(a) + reach * Math.cos(a)),
      ...point(Math.cos(b) + reach * Math.sin(b), Math.sin(b) - reach * Math.cos(b)),
      ...(i === pieces - 1 ? [x2, y2] : point(Math.cos(b), Math.sin(b))),
    ];
  });
}

export function normalizePathData(data) {
  let [x, y, startX, startY] = [0, 0, 0, 0];
  let control = null;
  const out = [];
  const add = (letter, numbers) => {
    out.push(letter + numbers.map((value) => String(Math.round(value * 100) / 100)).join(' '));
    if (letter !== 'Z') [x, y] = numbers.slice(-2);
  };
  for (const [letter, numbers] of readCommands(data)) {
    const kind = letter.toUpperCase();
    const relative = letter !== kind;
    const [ox, oy] = relative ? [x, y] : [0, 0];
    const points = kind === 'A' ? [] : numbers.map((value, i) => value + (i % 2 === 0 ? ox : oy));
    const mirrored = control?.kind === kind ? [2 * x - control.x, 2 * y - control.y] : [x, y];
    control = null;
    if (kind === 'M') {
      add('M', points);
      [startX, startY] = points;
    } else if (kind === 'L') add('L', points);
    else if (kind === 'H') add('L', [points[0], y]);
    else if (kind === 'V') add('L', [x, numbers[0] + oy]);
    else if (kind === 'C' || kind === 'S') {
      const curve = kind === 'C' ? points : [...mirrored, ...points];
      control = { kind: 'S', x: curve[2], y: curve[3] };
      add('C', curve);
    } else if (kind === 'Q' || kind === 'T') {
      const curve = kind === 'Q' ? points : [...mirrored, ...points];
      control = { kind: 'T', x: curve[0], y: curve[1] };
      add('Q', curve);
    } else if (kind === 'A') {
      const end = [numbers[5] + ox, numbers[6] + oy];
      for (const curve of arcCurves(x, y, [...numbers.slice(0, 5), ...end])) add('C', curve);
    } else {
      add('Z', []);
      [x, y] = [startX, startY];
    }
  }
  return out.join('');
}
