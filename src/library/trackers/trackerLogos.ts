/** The trackers' logos, as attributes of SVG elements. */
export const SIMKL_LOGO = {
  size: 1536,
  viewBox: '0 0 1536 1536',
  gradient: {
    x1: '49.89%',
    y1: '-.045%',
    x2: '49.89%',
    y2: '99.858%',
    stops: [
      { offset: '0%', color: '#000' },
      { offset: '100%', color: '#333' },
    ],
  },
  rect: { rx: '245.76', ry: '245.76' },
  path:
    'M1048.9 422A310 310 0 1 0 768 863A120 120 0 1 1 659.2 1033.7A95 95 0 0 0 487.1 1114' +
    'A310 310 0 1 0 768 673A120 120 0 1 1 876.8 502.3A95 95 0 0 0 1048.9 422Z',
  pathFill: '#fff',
} as const;

export const PINDLE_MARK = {
  viewBox: '38.50 148.99 438.48 214.00',
  gradient: {
    x1: '38.49',
    y1: '256',
    x2: '476.97',
    y2: '256',
    stops: [
      { offset: '0', color: '#4835e8' },
      { offset: '1', color: '#666afe' },
    ],
  },
  path:
    'M38.5 256A278.1 278.1 0 0 1 220.6 151.5L142.3 337.9A278.1 278.1 0 0 1 38.5 256Z' +
    'M251.7 149.1A278.1 278.1 0 0 1 347.4 163.9L263.8 362.9A278.1 278.1 0 0 1 168 348.1Z' +
    'M373.1 174.1A278.1 278.1 0 0 1 477 256A278.1 278.1 0 0 1 294.8 360.5Z',
} as const;
