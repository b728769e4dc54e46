import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type NodePath, parseSync, traverse } from '@babel/core';

const SOURCE = fileURLToPath(new URL('../../src/', import.meta.url));
/** Excludes test pages, and the modules that implement the storage. */
const isSearched = (module: string) =>
  /(?<!\.test)\.tsx?$/.test(module) && !/^(dev\/|platform\/storage\/|core\/storedRows)/.test(module);

/** Stands for the varying part of a key, such as a profile's id. */
const ANY = '*';

/**
 * Finds all keys under which the app's code stores data, with `*` for their varying parts. Traces the key of each write
 * back to the strings in the code, through constants, objects, functions and their callers. `untraced` lists the modules
 * with a key for which that fails.
 */
export function findStoredKeys(): { keys: string[]; untraced: string[] } {
  const exported = new Map<string, NodePath[]>();
  const importedUses = new Map<string, NodePath[]>();
  const add = (map: Map<string, NodePath[]>, name: string, paths: NodePath[]) =>
    map.set(name, [...(map.get(name) ?? []), ...paths]);
  const writes: { module: string; key: NodePath }[] = [];

  for (const module of readdirSync(SOURCE, { recursive: true, encoding: 'utf8' }).filter(isSearched)) {
    const code = readFileSync(join(SOURCE, module), 'utf8');
    // Saves time: other modules have nothing to do with the storage.
    if (!/storage|key/i.test(code)) continue;
    traverse(parseSync(code, { filename: module, parserOpts: { plugins: ['typescript', 'jsx'] } })!, {
      ExportNamedDeclaration(path) {
        for (const name of Object.keys(path.getOuterBindingIdentifiers())) {
          add(exported, name, [path.scope.getBinding(name)!.path]);
        }
      },
      ImportSpecifier(path) {
        const { name } = path.node.local;
        add(importedUses, name, path.scope.getBinding(name)!.referencePaths);
      },
      CallExpression(path) {
        const [first, second] = path.get('arguments') as NodePath[];
        const callee = path.get('callee').toString();
        if (callee === 'writeStoredRows') writes.push({ module, key: second! });
        else if (/\b(setItem|setJSON)$|^(storage|keyValueStore)\.set$/.test(callee))
          writes.push({ module, key: first! });
      },
    });
  }

  /** The value of a variable, or the function with that name. Several if more than one module exports the name. */
  function definitionsOf(path: NodePath): NodePath[] {
    if (!path.isIdentifier()) return [];
    const own = path.scope.getBinding(path.node.name)?.path;
    const found = own?.isImportSpecifier() ? exported.get(path.node.name) : own && [own];
    return (found ?? []).map((one) => (one.isVariableDeclarator() ? (one.get('init') as NodePath) : one));
  }

  /** Keys that callers pass for a parameter. Only functions with a name of their own have known callers. */
  function argumentsFor(path: NodePath, parameter: string): string[] {
    const { scope, identifier } = path.scope.getBinding(parameter)!;
    const declaration = scope.path.isFunctionDeclaration() ? scope.path : scope.path.parentPath!;
    const [name = ''] = Object.keys(declaration.getOuterBindingIdentifiers());
    const index = (scope.path.get('params') as NodePath[]).findIndex(({ node }) => node === identifier);
    if (!name || index < 0) return [ANY];
    const own = scope.path.parentPath!.scope.getBinding(name)!.referencePaths;
    const uses = exported.has(name) ? [...own, ...(importedUses.get(name) ?? [])] : own;
    return uses.flatMap(({ parentPath: call }) =>
      call?.isCallExpression() ? stringsOf(call.get('arguments')[index] as NodePath) : [],
    );
  }

  function resultsOf(path: NodePath): string[] {
    if (!path.isFunction()) return [];
    const body = path.get('body') as NodePath;
    if (!body.isBlockStatement()) return stringsOf(body);
    const results: string[] = [];
    body.traverse({
      Function: (inner) => inner.skip(),
      ReturnStatement: (statement) => void results.push(...stringsOf(statement.get('argument') as NodePath)),
    });
    return results;
  }

  function evaluate(path: NodePath): string[] {
    if (path.isStringLiteral()) return [path.node.value];
    if (path.isNullLiteral()) return [];
    if (path.isTemplateLiteral()) {
      const text = path.node.quasis.map(({ value }) => value.cooked).join(ANY);
      if (!text.startsWith(ANY)) return [text];
      return stringsOf(path.get('expressions')[0] as NodePath).map((start) => start + text.slice(1));
    }
    if (path.isBinaryExpression()) return stringsOf(path.get('left') as NodePath).map((start) => start + ANY);
    if (path.isConditionalExpression()) return [path.get('consequent'), path.get('alternate')].flatMap(stringsOf);
    if (path.isLogicalExpression()) {
      const { operator } = path.node;
      return [...(operator === '&&' ? [] : [path.get('left')]), path.get('right')].flatMap(stringsOf);
    }
    // The result of a hook may be what the function in its arguments selects.
    if (path.isCallExpression())
      return [...definitionsOf(path.get('callee')), ...(path.get('arguments') as NodePath[])].flatMap(resultsOf);
    if (path.isMemberExpression()) {
      const objects = definitionsOf(path.get('object')).filter((value) => value.isObjectExpression());
      const values = objects.flatMap((object) => object.get('properties')).map((one) => one.get('value') as NodePath);
      return values.length > 0 ? values.flatMap(stringsOf) : [ANY];
    }
    if (!path.isIdentifier()) return [ANY];
    if (path.scope.getBinding(path.node.name)?.kind === 'param') return argumentsFor(path, path.node.name);
    return definitionsOf(path).flatMap(stringsOf);
  }

  const evaluated = new Map<unknown, string[]>();
  function stringsOf(path: NodePath): string[] {
    const earlier = evaluated.get(path.node);
    if (earlier) return earlier;
    evaluated.set(path.node, []); // ends a recursion
    const strings = [...new Set(evaluate(path))];
    evaluated.set(path.node, strings);
    return strings;
  }

  const keys = writes.flatMap(({ key }) => stringsOf(key)).filter((key) => key !== ANY);
  const untraced = writes.filter(({ key }) => stringsOf(key).length === 0 || stringsOf(key).includes(ANY));
  return { keys: [...new Set(keys)], untraced: [...new Set(untraced.map(({ module }) => module))] };
}
