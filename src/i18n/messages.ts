import { IntlMessageFormat } from 'intl-messageformat';
import { Children, type ReactNode } from 'react';
import { deviceInfo } from '#/platform/device/deviceInfo';
import { currentLocale, withLatinDigits } from './localeState';
import { messagesEn } from './messagesEn';

/** Values by argument name. Numbers that are shown are passed as strings, numbers that select a plural as numbers. */
type MessageValues = Readonly<Record<string, string | number>>;
/** `MessageValues`, plus a function for each tag, which wraps the tag's content. */
type RichValues = Readonly<Record<string, string | number | ((content: ReactNode) => ReactNode)>>;

type TagFunction = (parts: unknown[]) => unknown;
type RawValues = Readonly<Record<string, string | number | TagFunction>>;
type Formatter = (values: RawValues | undefined) => unknown;

let compiled = new Map<string, Formatter>();
let compiledFor = currentLocale();

/** Texts without any of these need no parser. */
const hasSyntax = /[{}<']/;

function compile(text: string, locale: string): Formatter {
  if (!hasSyntax.test(text)) return () => text;
  const message = new IntlMessageFormat(text, locale);
  return (values) => message.format(values as Record<string, string>);
}

function rulesLocale(code: string): string {
  if (code === 'en-XA') return 'en';
  if (code === 'ar-XB') return 'ar';
  return withLatinDigits(code);
}

function formatterFor(id: string): Formatter | undefined {
  const locale = currentLocale();
  if (locale !== compiledFor) {
    compiled = new Map();
    compiledFor = locale;
  }
  const cached = compiled.get(id);
  if (cached) return cached;
  const own = locale.catalog[id];
  const text = own ?? messagesEn[id];
  if (text === undefined) return undefined;
  try {
    const formatter = compile(text, own === undefined ? 'en' : rulesLocale(locale.code));
    compiled.set(id, formatter);
    return formatter;
  } catch {
    // A text with a syntax error counts as missing: the caller warns and shows the id.
    return undefined;
  }
}

function formatEnglish(id: string, values: RawValues | undefined): unknown {
  const text = messagesEn[id] ?? id;
  try {
    return compile(text, 'en')(values);
  } catch {
    // A wrong value must not crash the screen. The unformatted text is still understandable.
    return text;
  }
}

function formatRaw(id: string, values: RawValues | undefined): unknown {
  const formatter = formatterFor(id);
  if (!formatter) {
    if (deviceInfo.isDevelopmentBuild) console.warn(`[i18n] missing key ${id}`);
    return id;
  }
  try {
    return formatter(values);
  } catch {
    return formatEnglish(id, values);
  }
}

const asText = (result: unknown): string => (Array.isArray(result) ? result.join('') : String(result));

const withKeys = (parts: unknown[]): ReactNode => Children.toArray(parts as ReactNode[]);

function rich<Text extends string>(text: Written<Text> | Message, values: RichValues): ReactNode {
  const raw: Record<string, string | number | TagFunction> = {};
  for (const [name, value] of Object.entries(values)) {
    raw[name] = typeof value === 'function' ? (parts) => value(withKeys(parts)) : value;
  }
  const result = formatRaw(text as string, raw);
  return Array.isArray(result) ? withKeys(result) : (result as ReactNode);
}

function plain<Text extends string>(text: Written<Text> | Message, values?: MessageValues): string {
  return asText(formatRaw(text as string, values));
}

declare const isMessage: unique symbol;
/** A message that must be looked up with `t` before it is shown. At run time it is the message's id. */
export type Message = { readonly [isMessage]: true };
/** Accepts only string literals, because the build has to find them in the code. */
type Written<Text extends string> = string extends Text ? never : Text;

/** Marks a text that is looked up later. The build replaces it with its id. */
export const message = <Text extends string>(text: Written<Text>): Message => text as unknown as Message;

/** Returns a message's text in the current language; `t.rich` is for messages with tags. Never throws. */
export const t = Object.assign(plain, { rich });

/** Always returns the English text, for reports that other people read. */
export function te<Text extends string>(text: Written<Text> | Message, values?: MessageValues): string {
  return asText(formatEnglish(text as string, values));
}
