/*
 * Parses a message and walks its syntax tree once, gathering what a translation or a call must
 * match into one shape object that the recursive walk fills.
 */
import { IntlMessageFormat } from 'intl-messageformat';

// Element types of the message parser.
const TYPE = { literal: 0, argument: 1, select: 5, plural: 6, pound: 7, tag: 8 };

/** Returns the placeholders, tags, selects and plurals of a message. Throws on a syntax error. */
export function shapeOf(text) {
  // An argument used twice counts once, but a tag used twice is listed twice.
  const shape = { values: new Set(), tags: [], selects: new Map(), plurals: [], hasOtherForms: false };
  const visit = (elements, isInBranch) => {
    for (const { type, value, options, children, offset, pluralType } of elements) {
      if (type === TYPE.literal || type === TYPE.pound) continue;
      if (type === TYPE.tag) {
        shape.tags.push(value);
        visit(children, isInBranch);
        continue;
      }
      shape.values.add(value);
      if (type === TYPE.argument) continue;
      const keys = Object.keys(options ?? {});
      if (type === TYPE.select) shape.selects.set(value, keys);
      if (type === TYPE.plural) shape.plurals.push({ name: value, keys });
      // A typed argument such as {n, number} has no options. A choice inside a tag doesn't count
      // as nested, unless that tag is itself in a branch.
      if (!options || isInBranch || offset || pluralType === 'ordinal') shape.hasOtherForms = true;
      for (const branch of Object.values(options ?? {})) visit(branch.value, true);
    }
  };
  visit(new IntlMessageFormat(text, 'en').getAst(), false);
  return shape;
}
