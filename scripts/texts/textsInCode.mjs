// Finds the texts in the code: the arguments of t(), t.rich(), te() and message().
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseSync, Visitor } from 'vite';
import { root } from '../prepare.mjs';

/** A quick check, since most files needn't be parsed. */
export const TEXT_CALL_PATTERN = /\b(?:te?|rich|message)\(/;

function lookupName(callee) {
  if (callee.type === 'Identifier' && ['t', 'te', 'message'].includes(callee.name)) return callee.name;
  const isRich = callee.type === 'MemberExpression' && callee.object.name === 't' && callee.property.name === 'rich';
  return isRich ? 't.rich' : undefined;
}

/** Returns the string literals to which an expression can evaluate: one, or those of a conditional. */
function literalsOf(node) {
  if (node?.type === 'Literal' && typeof node.value === 'string') return [node];
  if (node?.type === 'ConditionalExpression') return [...literalsOf(node.consequent), ...literalsOf(node.alternate)];
  return [];
}

/**
 * Returns all calls of t(), t.rich(), te() and message() that contain a literal text, in the order of the code. Throws
 * on a syntax error.
 * @returns {{ lookup: string, node: any, literals: any[] }[]}
 */
export function textCalls(code, path) {
  if (!TEXT_CALL_PATTERN.test(code)) return [];
  const { program, errors } = parseSync(path, code);
  if (errors.length > 0) throw new Error(`${path}: ${errors[0].message}`);
  const calls = [];
  new Visitor({
    CallExpression(node) {
      const lookup = lookupName(node.callee);
      const literals = lookup ? literalsOf(node.arguments[0]) : [];
      if (literals.length > 0) calls.push({ lookup, node, literals });
    },
  }).visit(program);
  return calls;
}

export const textsOf = (calls) => calls.flatMap(({ literals }) => literals.map(({ value }) => value));

/** Replaces texts with their IDs, and removes the calls of message(). Line numbers stay the same. */
export function withIds(code, calls, idOf) {
  const edits = calls.flatMap(({ lookup, node, literals }) => {
    const ids = literals.map(({ start, end, value }) => ({ start, end, by: `'${idOf(value)}'` }));
    if (lookup !== 'message') return ids;
    const [{ start, end }] = node.arguments;
    const lineFeeds = (from, to) => code.slice(from, to).replace(/[^\n]/g, '');
    return [
      { start: node.start, end: start, by: `(${lineFeeds(node.start, start)}` },
      ...ids,
      { start: end, end: node.end, by: `${lineFeeds(end, node.end)})` },
    ];
  });
  let result = '';
  let at = 0;
  for (const { start, end, by } of edits.sort((one, other) => one.start - other.start)) {
    result += code.slice(at, start) + by;
    at = end;
  }
  return result + code.slice(at);
}

/** The app's source files, without tests. */
export function sourceFiles() {
  return readdirSync(join(root, 'src'), { recursive: true })
    .filter((name) => /\.tsx?$/.test(name) && !/\.(test|d)\.tsx?$/.test(name))
    .map((name) => join(root, 'src', name))
    .map((path) => ({ path, code: readFileSync(path, 'utf8') }));
}
