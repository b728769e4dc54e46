import type { Context } from 'hono';
import { parseBody } from 'hono/utils/body';
import * as v from 'valibot';
import { isJsonDeeperThan } from '../nesting';
import { HttpError, httpError, invalid, isErrorKey } from './httpError';
import type { SignedInEnv } from './signedIn';

/** Maximum nesting of a JSON body: far more than the app sends, and less than the store can write. */
const MAX_DEPTH = 64;

const unreadable = (error: string) => new HttpError(400, { success: false, error });

/**
 * Returns the value with the schema's type, or throws. If the failed check's message is the key of an error, as in
 * `v.string('invalidImdbId')`, the status is 400 with that key's text. Otherwise it is 422 with the field's name.
 */
export function checked<Schema extends v.GenericSchema>(schema: Schema, value: unknown): v.InferOutput<Schema> {
  const result = v.safeParse(schema, value, { abortEarly: true });
  if (result.success) return result.output;
  const [issue] = result.issues;
  if (isErrorKey(issue.message)) throw httpError(400, issue.message);
  const field = String(issue.path?.findLast(({ key }) => typeof key === 'string')?.key ?? 'body');
  // Replaces Valibot's message, which contains the value, possibly a password.
  throw invalid(field, `${field} is missing or not valid`);
}

/** Maximum size of a request body. Routes that accept more pass their own limit. */
const DEFAULT_MAX_BYTES = 64 * 1024;

/** Relies on the declared length, which Node's HTTP server enforces. */
export const isSmallBody = ({ req }: Context): boolean =>
  !req.header('transfer-encoding') && Number(req.header('content-length') ?? 0) <= DEFAULT_MAX_BYTES;

async function readBytes(context: Context<Partial<SignedInEnv>>, maxBytes: number): Promise<Buffer> {
  const { req } = context;
  const parts: Uint8Array[] = [];
  let size = 0;
  if (Number(req.header('content-length')) > maxBytes) throw httpError(413, 'requestBodyTooLarge');
  for await (const part of req.raw.body ?? []) {
    size += part.length;
    if (size > maxBytes) throw httpError(413, 'requestBodyTooLarge');
    parts.push(part);
  }
  // The account may have been deleted while the body arrived, and then nothing may be stored for it.
  context.var.requireOpenSession?.();
  return Buffer.concat(parts);
}

/** Reads and checks a JSON object. An empty body counts as an empty object. */
export async function readBody<Schema extends v.GenericSchema>(
  context: Context,
  schema: Schema,
  maxBytes = DEFAULT_MAX_BYTES,
) {
  const text = (await readBytes(context, maxBytes)).toString();
  if (isJsonDeeperThan(MAX_DEPTH, text)) throw unreadable('The body is nested too deeply');
  let body: unknown;
  try {
    body = JSON.parse(text.trim() || '{}');
  } catch {
    // Invalid JSON is rejected below, like everything that isn't an object.
  }
  if (typeof body !== 'object' || body === null || Array.isArray(body)) {
    throw unreadable('The body must be a JSON object');
  }
  return checked(schema, body);
}

/** Reads and checks the fields of a web page's form. */
export async function readForm<Schema extends v.GenericSchema>(context: Context, schema: Schema) {
  const bytes = await readBytes(context, DEFAULT_MAX_BYTES);
  const headers = { 'Content-Type': context.req.header('content-type') ?? '' };
  const form = new Request(context.req.url, { method: 'POST', headers, body: new Uint8Array(bytes) });
  const fields = await parseBody(form).catch(() => {
    throw unreadable('The form cannot be read');
  });
  return checked(schema, fields);
}

/** A string, which is empty if the value is null or undefined. */
export const Text = v.nullish(v.string(), '');
/** A non-negative integer. */
export const Count = v.pipe(v.number(), v.safeInteger(), v.minValue(0));
/** An object with any fields. */
export const AnyObject = v.pipe(
  v.unknown(),
  v.check((value) => !Array.isArray(value)),
  v.looseObject({}),
);
/** Parses JSON inside a string, which the body's own depth check doesn't cover. */
export const JsonText = v.pipe(
  v.string(),
  v.check((text) => !isJsonDeeperThan(MAX_DEPTH, text)),
  v.parseJson(),
);
