/*
 * Generates subtitle files on request, from the film, duration and file name in the URL. The name
 * selects an entry of FILES, which asks for the lines of one language and passes them to a format
 * or encoding function.
 */
import { Hono } from 'hono';
import { toAss, toCodePage, toGzip, toSrt, toVtt, toZip } from './formats';
import { type Language, narration, signs } from './narration';

/**
 * `lines` is a function, so that only the language a file needs is generated.
 */
type Make = (lines: (language: Language) => ReturnType<typeof narration>, seconds: number) => string | Uint8Array;

/**
 * The added sound cue ends at 7 seconds, before the first spoken line at 10. The late file shifts
 * every cue by 3 seconds, so that line starts at 13.
 */
const FILES: Record<string, Make> = {
  'eng.srt': (lines) => toSrt(lines('eng')),
  'eng-hearing-impaired.vtt': (lines) => toVtt([{ start: 1, end: 7, text: '[soft music]' }, ...lines('eng')]),
  'eng-styled.ass': (lines, seconds) => toAss(lines('eng'), signs('The old harbour', seconds)),
  'eng-late.srt': (lines) => toSrt(lines('eng').map((cue) => ({ ...cue, start: cue.start + 3, end: cue.end + 3 }))),
  'fre-windows-1252.srt': (lines) => toCodePage(toSrt(lines('fre')), 'windows-1252'),
  'spa.zip': (lines) => toZip('Movie.srt', toSrt(lines('spa'))),
  'ger.srt.gz': (lines) => toGzip(toSrt(lines('ger'))),
  'rus-windows-1251.srt': (lines) => toCodePage(toSrt(lines('rus')), 'windows-1251'),
  'jpn-utf-16.srt': (lines) => new Uint8Array(Buffer.from(`\ufeff${toSrt(lines('jpn'))}`, 'utf16le')),
  'ara-windows-1256.srt': (lines) => toCodePage(toSrt(lines('ara')), 'windows-1256'),
};

/** Limits the duration, which comes from the URL. Subtitles for an endless film would fill the memory. */
const MAX_SECONDS = 6 * 3600;

export function subtitleFileRoutes(): Hono {
  const app = new Hono();
  app.get('/:film/:seconds/:file', (context) => {
    const { film, file, seconds } = context.req.param();
    const make = FILES[file];
    // Negated so that a duration that isn't a number is refused too: NaN fails every comparison.
    // 21600 is still accepted, 21601 is not.
    if (!make || !(Number(seconds) <= MAX_SECONDS)) return context.notFound();
    const made = make((language) => narration(film, Number(seconds), language), Number(seconds));
    const body = typeof made === 'string' ? new TextEncoder().encode(made) : new Uint8Array(made);
    // The content type reveals neither format nor encoding, so a client has to work them out from
    // the name or the bytes.
    return context.body(body, 200, { 'content-type': 'application/octet-stream' });
  });
  return app;
}
