/*
 * Formats a number of minutes as translated text in a compact or a longer style, both built on
 * `formatDuration`.
 */
import { type Message, message, t } from './messages';

interface DurationTexts {
  minutes: Message;
  hours: Message;
  both: Message;
}

/**
 * Leaves out a part that is zero: 125 gives "2h 5m", 120 gives "2h" and 45 gives "45m", while 0
 * still gives "0m". Expects whole minutes, since the hours are split off before rounding.
 */
function formatDuration(wholeMinutes: number, texts: DurationTexts): string {
  const h = Math.floor(wholeMinutes / 60);
  const m = String(Math.round(wholeMinutes % 60));
  if (h <= 0) return t(texts.minutes, { m });
  return m === '0' ? t(texts.hours, { h: String(h) }) : t(texts.both, { h: String(h), m });
}

/** "2h 5m" */
export const durationCompact = (minutes: number): string =>
  formatDuration(minutes, { minutes: message('{m}m'), hours: message('{h}h'), both: message('{h}h {m}m') });

/** "2 h 5 min" */
export const durationLong = (minutes: number): string =>
  formatDuration(minutes, { minutes: message('{m} min'), hours: message('{h} h'), both: message('{h} h {m} min') });

/** "2 h 5 min left" */
export const durationLeft = (duration: string): string => t('{duration} left', { duration });
