import { gzipSync, strToU8, zipSync } from 'fflate';
import type { Cue } from './narration';

function clock(seconds: number, separator: string): string {
  const milliseconds = Math.round(seconds * 1000);
  const part = (value: number, digits = 2) => String(Math.floor(value)).padStart(digits, '0');
  const [hours, minutes] = [milliseconds / 3_600_000, (milliseconds / 60_000) % 60];
  return `${part(hours)}:${part(minutes)}:${part((milliseconds / 1000) % 60)}${separator}${part(milliseconds % 1000, 3)}`;
}

export function toSrt(cues: Cue[]): string {
  return cues
    .map((cue, index) => `${index + 1}\r\n${clock(cue.start, ',')} --> ${clock(cue.end, ',')}\r\n${cue.text}\r\n`)
    .join('\r\n');
}

/** Places every eighth cue at the top of the picture. */
export function toVtt(cues: Cue[]): string {
  const blocks = cues.map((cue, index) => {
    const place = index % 8 === 7 ? ' line:0' : '';
    return `${clock(cue.start, '.')} --> ${clock(cue.end, '.')}${place}\n${cue.text}`;
  });
  return ['WEBVTT', ...blocks].join('\n\n');
}

const ASS_HEAD = `[Script Info]
ScriptType: v4.00+
PlayResX: 1280
PlayResY: 720

[V4+ Styles]
Format: Name, Fontname, Fontsize, PrimaryColour, SecondaryColour, OutlineColour, BackColour, Bold, Italic, Underline, StrikeOut, ScaleX, ScaleY, Spacing, Angle, BorderStyle, Outline, Shadow, Alignment, MarginL, MarginR, MarginV, Encoding
Style: Default,Arial,44,&H00FFFFFF,&H000000FF,&H00000000,&H80000000,0,0,0,0,100,100,0,0,1,2,1,2,60,60,40,1
Style: Sign,Georgia,52,&H0078D2FF,&H000000FF,&H00203040,&H80000000,0,1,0,0,100,100,0,0,1,3,0,8,60,60,40,1

[Events]
Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text
`;

/** `signs` use features that only this format has: styles, positions, movement and drawings. */
export function toAss(cues: Cue[], signs: Cue[]): string {
  const time = (seconds: number) => clock(seconds, '.').slice(1, -1);
  const event = (cue: Cue, style: string, text: string) =>
    `Dialogue: 0,${time(cue.start)},${time(cue.end)},${style},,0,0,0,,${text}`;
  const effects = [
    (text: string) => `{\\an8\\fad(400,400)}${text}`,
    (text: string) => `{\\move(200,120,1080,120)}${text}`,
    () => '{\\pos(640,360)\\p1}m 0 0 l 120 0 120 60 0 60{\\p0}',
  ];
  return (
    ASS_HEAD +
    [
      ...cues.map((cue) => event(cue, 'Default', cue.text)),
      ...signs.map((cue, index) => event(cue, 'Sign', effects[index % effects.length]!(cue.text))),
    ].join('\n')
  );
}

/** The first 32 characters of the upper half of windows-1252, which Node's own decoder may not know. */
const WESTERN_MARKS = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';

/** Encodes text in an old Windows code page. Characters that it lacks become question marks. */
export function toCodePage(text: string, codePage: `windows-${number}`): Uint8Array<ArrayBuffer> {
  const bytes = Uint8Array.from({ length: 128 }, (_, index) => index + 128);
  const upperHalf = [...new TextDecoder(codePage).decode(bytes)];
  if (codePage === 'windows-1252') upperHalf.splice(0, 32, ...WESTERN_MARKS);
  const byCharacter = new Map(upperHalf.map((character, index) => [character, index + 128]));
  const codes = [...text].map((character) =>
    character.codePointAt(0)! < 128 ? character.codePointAt(0)! : (byCharacter.get(character) ?? 63),
  );
  return Uint8Array.from(codes);
}

/** Like most subtitle archives, this one begins with a text file that isn't a subtitle. */
export function toZip(fileName: string, text: string): Uint8Array {
  return zipSync({ 'readme.txt': strToU8('Thank you for downloading.'), [fileName]: strToU8(text) });
}

export function toGzip(text: string): Uint8Array {
  return gzipSync(strToU8(text));
}
