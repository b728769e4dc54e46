// Details of an add-on's response, for error reports.

import { parseNumber } from '#/core/values/numbers';
import { isRecord } from '#/core/values/records';

function utf8Length(text: string): number {
  let bytes = 0;
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index);
    if (unit < 0x80) bytes += 1;
    else if (unit < 0x800) bytes += 2;
    else if (unit >= 0xd800 && unit <= 0xdbff && index + 1 < text.length) {
      bytes += 4;
      index += 1;
    } else bytes += 3;
  }
  return bytes;
}

const wholeNumber = (value: unknown): number | undefined => {
  const number = parseNumber(value);
  return number !== undefined && number >= 0 ? Math.round(number) : undefined;
};

export function bodyBytes(body: unknown, contentLength?: unknown): number | undefined {
  return typeof body === 'string' ? utf8Length(body) : wholeNumber(contentLength);
}

export function contentTypeToken(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  const type = (value.split(';')[0] ?? '').trim().toLowerCase();
  return /^[a-z\d][a-z\d.+-]{0,30}\/[a-z\d][a-z\d.+-]{0,40}$/.test(type) ? type : undefined;
}

export function streamQueryContext(
  addonContext: string | undefined,
  { ms, ctype, bytes }: { ms?: number; ctype?: unknown; bytes?: number },
): string {
  const tokens: readonly [name: string, value: string | number | undefined][] = [
    ['ms', wholeNumber(ms)],
    ['ctype', contentTypeToken(ctype)],
    ['bytes', wholeNumber(bytes)],
  ];
  const given = tokens.filter(([, value]) => value !== undefined).map(([name, value]) => `${name}=${value}`);
  return [addonContext, ...given].filter(Boolean).join(' ');
}

export function isUnreadableStreamBody(body: unknown): boolean {
  return !isRecord(body);
}
