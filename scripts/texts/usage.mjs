/*
 * Parses each text found in the code and compares the placeholders it asks for with the property
 * names in the call's second argument, without running the code.
 */
import { relative } from 'node:path';
import { root } from '../prepare.mjs';
import { withoutContext } from './catalogs.mjs';
import { shapeOf } from './messageShape.mjs';
import { textCalls } from './textsInCode.mjs';

function faultsOfText(text, lookup, values) {
  let wanted;
  try {
    wanted = shapeOf(withoutContext(text));
  } catch (error) {
    return [`does not parse: ${error.message}`];
  }
  // A text in message() is checked for syntax only, and a variable's properties can't be read
  // here. A missing argument goes on as an empty list, so t('Hi {name}') lacks name.
  if (lookup === 'message' || (values && values.type !== 'ObjectExpression')) return [];
  const properties = values?.properties ?? [];
  const given = properties.filter(({ key }) => key).map(({ key }) => key.name ?? key.value);
  // A spread has no key, so it makes the two lengths differ. It may supply any name, so nothing is
  // then reported as lacking.
  const isWhole = given.length === properties.length;
  const known = [...wanted.values, ...(lookup === 't.rich' ? wanted.tags : [])];
  return [
    ...(isWhole ? known.filter((name) => !given.includes(name)).map((name) => `lacks ${name}`) : []),
    ...given.filter((name) => !known.includes(name)).map((name) => `does not ask for ${name}`),
    ...(lookup === 't' && wanted.tags.length > 0 ? ['has tags: use t.rich'] : []),
  ];
}

/** Finds texts with a syntax error, and calls of t, t.rich or te whose values don't match the text's placeholders. */
export function usageFaults({ path, code }) {
  return textCalls(code, path).flatMap(({ lookup, node, literals }) =>
    literals.flatMap(({ value, start }) => {
      const place = `${relative(root, path)}:${code.slice(0, start).split('\n').length}`;
      return faultsOfText(value, lookup, node.arguments[1]).map((fault) => `${place}: "${value}" ${fault}`);
    }),
  );
}
