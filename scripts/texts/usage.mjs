// How the code uses the English texts.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseSync, traverse } from '@babel/core';
import { root } from '../prepare.mjs';
import { shapeOf } from './messageShape.mjs';

const idsIn = (code) => [...code.matchAll(/['"](~[0-9a-z]{4,8})['"]/g)].map(([, id]) => id);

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
    const wanted = shapeOf(texts[key]);
    const known = [...wanted.values, ...(lookup === 't.rich' ? wanted.tags : [])];
    return [
      ...(isWhole ? known.filter((name) => !given.includes(name)).map((name) => `${key} lacks ${name}`) : []),
      ...given.filter((name) => !known.includes(name)).map((name) => `${key} does not ask for ${name}`),
      ...(lookup === 't' && wanted.tags.length > 0 ? [`${key} has tags: use t.rich`] : []),
    ];
  });
}

function faultsOfFile(code, path, texts) {
  const faults = [];
  for (const id of idsIn(code)) {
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

function sourceFiles() {
  return readdirSync(join(root, 'src'), { recursive: true })
    .filter((name) => /\.tsx?$/.test(name) && !/\.(test|d)\.tsx?$/.test(name))
    .map((name) => ({ path: `src/${name}`, code: readFileSync(join(root, 'src', name), 'utf8') }));
}

/** Ids that no catalogue holds, and calls of t, t.rich or te whose values are not those that the text asks for. */
export function usageFaults(texts) {
  return sourceFiles().flatMap(({ path, code }) => faultsOfFile(code, path, texts).map((fault) => `${path}: ${fault}`));
}

/** The backend's error texts are named by its answers, and not by the code. */
export function unusedIds(texts) {
  const used = new Set(sourceFiles().flatMap(({ code }) => idsIn(code)));
  return Object.keys(texts).filter((id) => id.startsWith('~') && !used.has(id));
}
