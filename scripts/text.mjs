// The English texts: npm run text -- <room> "<text>" adds one to src/i18n/en/<room>.json and prints its id.
// An id is made from the room and the text, so two people who add the same text get the same id.
// npm run text -- --check names every id that the code uses and no catalogue holds, and every t, t.rich or te whose
// values are not the ones that the text asks for.
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseSync, traverse } from '@babel/core';
import { IntlMessageFormat } from 'intl-messageformat';
import { root } from './prepare.mjs';

const folder = join(root, 'src', 'i18n', 'en');
const readTexts = (name) => JSON.parse(readFileSync(join(folder, name), 'utf8'));

export function textId(room, text) {
  return `~${createHash('sha256').update(`${room}\n${text}`).digest().readUInt32BE(0).toString(36)}`;
}

function addText(room, text) {
  const id = textId(room, text);
  const file = `${room}.json`;
  const texts = existsSync(join(folder, file)) ? readTexts(file) : {};
  for (const other of readdirSync(folder)) {
    const taken = other === file ? texts[id] : readTexts(other)[id];
    if (taken !== undefined && taken !== text) throw new Error(`${id} already stands for "${taken}"`);
  }
  texts[id] = text;
  writeFileSync(join(folder, file), `${JSON.stringify(texts, null, 1)}\n`);
  console.log(id);
}

/** The names of the values that a text asks for, and of its tags. */
function namesIn(text) {
  const names = { values: new Set(), tags: new Set() };
  const visit = (elements) => {
    for (const element of elements) {
      const { type, value, options, children } = element;
      if (type === TYPE.tag) names.tags.add(value);
      else if (type !== TYPE.literal && type !== TYPE.pound) names.values.add(value);
      for (const option of Object.values(options ?? {})) visit(option.value);
      if (children) visit(children);
    }
  };
  visit(new IntlMessageFormat(text, 'en').getAst());
  return names;
}

// The kinds of element in a parsed message, as the parser numbers them.
const TYPE = { literal: 0, pound: 7, tag: 8 };

/** The ids that an expression can stand for: a text, or a choice between texts. */
function idsOf(node) {
  if (node?.type === 'StringLiteral') return [node.value];
  if (node?.type === 'ConditionalExpression') return [...idsOf(node.consequent), ...idsOf(node.alternate)];
  return [];
}

/** "t", "t.rich" or "te"; nothing for any other function. */
function lookupName(callee) {
  if (callee.type === 'Identifier' && (callee.name === 't' || callee.name === 'te')) return callee.name;
  const isRich = callee.type === 'MemberExpression' && callee.object.name === 't' && callee.property.name === 'rich';
  return isRich ? 't.rich' : undefined;
}

function faultsOfCall({ callee, arguments: [id, values] }, texts) {
  const lookup = lookupName(callee);
  if (!lookup || (values && values.type !== 'ObjectExpression')) return [];
  const properties = values?.properties ?? [];
  const given = properties.filter(({ key }) => key).map(({ key }) => key.name ?? key.value);
  const isWhole = given.length === properties.length;
  return idsOf(id).flatMap((key) => {
    if (texts[key] === undefined) return [];
    const wanted = namesIn(texts[key]);
    const known = [...wanted.values, ...(lookup === 't.rich' ? wanted.tags : [])];
    return [
      ...(isWhole ? known.filter((name) => !given.includes(name)).map((name) => `${key} lacks ${name}`) : []),
      ...given.filter((name) => !known.includes(name)).map((name) => `${key} does not ask for ${name}`),
      ...(lookup === 't' && wanted.tags.size > 0 ? [`${key} has tags: use t.rich`] : []),
    ];
  });
}

function faultsOfFile(code, path, texts) {
  const faults = [];
  for (const [, id] of code.matchAll(/['"](~[0-9a-z]{4,8})['"]/g)) {
    if (texts[id] === undefined) faults.push(`no catalogue holds ${id}`);
  }
  const plugins = path.endsWith('x') ? ['typescript', 'jsx'] : ['typescript'];
  const tree = parseSync(code, { filename: path, babelrc: false, configFile: false, parserOpts: { plugins } });
  traverse(tree, {
    CallExpression({ node }) {
      for (const fault of faultsOfCall(node, texts)) faults.push(`line ${node.loc.start.line}: ${fault}`);
    },
  });
  return faults;
}

function check() {
  const texts = Object.assign({}, ...readdirSync(folder).map(readTexts));
  const faults = readdirSync(join(root, 'src'), { recursive: true })
    .filter((name) => /\.tsx?$/.test(name) && !/\.(test|d)\.tsx?$/.test(name))
    .flatMap((name) => {
      const path = join(root, 'src', name);
      return faultsOfFile(readFileSync(path, 'utf8'), path, texts).map((fault) => `src/${name}: ${fault}`);
    });
  if (faults.length > 0) {
    console.error(faults.join('\n'));
    process.exit(1);
  }
}

const [first, ...rest] = process.argv.slice(2);
if (first === '--check') check();
else if (first && rest.length === 1 && existsSync(join(root, 'src', first))) addText(first, rest[0]);
else {
  console.error('Usage: npm run text -- <room> "<text>"   or   npm run text -- --check');
  process.exit(2);
}
