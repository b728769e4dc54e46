import { normLangCode } from '../languages/languageLookup';
import type { PlayerSubtitleTrack } from '../trackTypes';

/** Only a "full" track contains all dialogue. */
export type SubtitleKind = 'empty' | 'sparse' | 'forced' | 'signs' | 'commentary' | 'full';

interface EmbeddedSubtitleClass {
  kind: SubtitleKind;
  evidence: 'stats' | 'cues' | 'words' | 'flags' | 'none';
}

/**
 * Matches whole words only. In scripts without upper and lower case, such as Chinese, a match may touch other letters,
 * since there may be no spaces between words.
 */
function wordPattern(words: string): RegExp {
  const wordCharacter = '[\\d_\\p{Changes_When_Casemapped}]';
  return new RegExp(`(?<!${wordCharacter})(?:${words.split(/,\s*/).join('|')})(?!${wordCharacter})`, 'iu');
}

const SIGNS_WORDS = wordPattern(`signs, sign, songs, song, schilder, panneaux, chansons, carteles, letreros, canciones,
  cartelli, insegne, canzoni, znaki, знаки, надписи, песни, placas, letreiros, músicas, skilte, skyltar, kyltit`);
const FORCED_WORDS = wordPattern(`forced, forcé, forcés, forzados, forzado, forzati, forzato, erzwungen, forçadas,
  forçados, wymuszone, принудительные, pakotettu, tvungen, geforceerd`);
const COMMENTARY_WORDS = wordPattern(`commentary, kommentar, commentaire, comentario, comentarios, commento, komentarz,
  комментарий, комментарии, commentaar, comentário, comentários, コメンタリー, 音声解説, audio description,
  audio-description, audiodescription, audiodescrição`);
export const FULL_DIALOG_WORDS = wordPattern('full, dialog, dialogue');

/** Commentary by the film's makers, or an audio description. */
export const isCommentary = (title: string): boolean => COMMENTARY_WORDS.test(title);

export function subtitleTitleWordKind(text: string): SubtitleKind | undefined {
  if (FORCED_WORDS.test(text)) return 'forced';
  if (isCommentary(text)) return 'commentary';
  return SIGNS_WORDS.test(text) && !FULL_DIALOG_WORDS.test(text) ? 'signs' : undefined;
}

/**
 * Detects empty and sparse tracks. A sparse one has under a quarter of the lines of another track in its language, or
 * under one line per minute in a video of at least ten minutes.
 */
function lineCountVerdict(
  track: PlayerSubtitleTrack,
  all: readonly PlayerSubtitleTrack[],
  durationSec: number,
  counted: 'frames' | 'cues',
): SubtitleKind | undefined {
  const count = track[counted];
  if (count === 0) return 'empty';
  if (count === null || FULL_DIALOG_WORDS.test(track.title)) return undefined;
  const groupOf = ({ language }: PlayerSubtitleTrack) => normLangCode(language) || 'und';
  const others = all.filter((other) => other.id !== track.id && groupOf(other) === groupOf(track));
  const most = Math.max(0, ...others.map((other) => other[counted] ?? 0));
  const isSparse = (most >= 20 && count < most / 4) || (durationSec >= 600 && count < durationSec / 60);
  return isSparse ? 'sparse' : undefined;
}

/** The number of lines decides first, then words in the title, and the file's own "forced" flag last. */
export function classifyEmbeddedSubtitleTrack(
  track: PlayerSubtitleTrack,
  all: readonly PlayerSubtitleTrack[],
  durationSec?: number | null,
): EmbeddedSubtitleClass {
  if (track.lastCueSec === 0) return { kind: 'empty', evidence: 'stats' };
  const hasStats = track.frames !== null;
  // If the file's index lists no subtitles at all, its counts of 0 don't mean that the tracks are empty.
  if (hasStats || [track, ...all].some(({ cues }) => (cues ?? 0) > 0)) {
    const kind = lineCountVerdict(track, all, durationSec ?? 0, hasStats ? 'frames' : 'cues');
    if (kind) return { kind, evidence: hasStats ? 'stats' : 'cues' };
  }
  const named = subtitleTitleWordKind(`${track.title} ${track.language}`);
  if (named) return { kind: named, evidence: 'words' };
  return track.isForced ? { kind: 'forced', evidence: 'flags' } : { kind: 'full', evidence: 'none' };
}

/** "HI" only counts in capitals, since "hi" is the code of Hindi. */
export const isHearingImpairedTitle = (title: string): boolean =>
  /\bHI\b/.test(title) || /\b(?:sdh|cc)\b|hearing[\s-]?impaired|closed[\s-]?caption/i.test(title);

export const isHearingImpairedTrack = ({ isHearingImpaired, title }: PlayerSubtitleTrack): boolean =>
  isHearingImpaired || isHearingImpairedTitle(title);
