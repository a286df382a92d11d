import { getOwn, isAtOrBelow, isJsonObject, setOwn, type JsonValue } from '@zorlen/core';
import { agentToolNamed } from './agent-tools.ts';

/**
 * Brings the paths that a model wrote into the one form that the project uses. What can't be repaired stays. Whole paths
 * are known by the `folders` that the agent works in: it has them from its own commands.
 */
export function normalizeToolInput(
  toolName: string,
  input: JsonValue,
  folders: readonly string[] = [],
): JsonValue {
  if (!isJsonObject(input)) return input;
  const folded = toolName === 'test_model' ? foldBracketedKeys(input) : input;
  if (toolName === 'test_model' && Array.isArray(folded.files)) {
    const files = folded.files.map((file: JsonValue) => repairedPath(file, folders) ?? file);
    const isRepaired = files.some((file, index) => file !== (folded.files as JsonValue[])[index]);
    return isRepaired ? { ...folded, files } : folded;
  }
  if (toolName === 'arrange_workbench') return withRepairedViews(folded, folders);
  const argument = agentToolNamed(toolName)?.path;
  const repaired = argument !== undefined && repairedPath(getOwn(folded, argument), folders);
  return typeof repaired === 'string' ? { ...folded, [argument!]: repaired } : folded;
}

type Fields = { readonly [key: string]: JsonValue };

/** Its paths stand in lists of views and tabs. */
function withRepairedViews(input: Fields, folders: readonly string[]): Fields {
  const repaired = (item: JsonValue, key: string) => {
    const path = isJsonObject(item) && item['kind'] !== 'view' && repairedPath(item[key], folders);
    return typeof path === 'string' ? { ...(item as Fields), [key]: path } : item;
  };
  const lists = { views: 'entryPath', open: 'target', close: 'target' };
  return Object.entries(lists).reduce((result: Fields, [name, key]) => {
    const items = getOwn(result, name);
    if (!Array.isArray(items)) return result;
    return { ...result, [name]: items.map((item: JsonValue) => repaired(item, key)) };
  }, input);
}

/** Some models write the items of a list as members of their own, such as "files[0]" and "files[1]". */
function foldBracketedKeys(input: Fields): Fields {
  const lists = new Map<string, Map<number, JsonValue>>();
  const others: Record<string, JsonValue> = {};
  for (const [key, value] of Object.entries(input)) {
    const [, name, index] = /^(.+)\[(0|[1-9]\d*)\]$/.exec(key) ?? [];
    if (name === undefined) setOwn(others, key, value);
    else lists.getOrInsertComputed(name, () => new Map()).set(Number(index), value);
  }
  for (const [name, items] of lists) {
    const isWhole = Array.from(items, (_, index) => items.has(index)).every(Boolean);
    if (Object.hasOwn(others, name) || !isWhole) return input;
  }
  if (lists.size === 0) return input;
  for (const [name, items] of lists) {
    setOwn(
      others,
      name,
      Array.from(items, (_, index) => items.get(index)!),
    );
  }
  return others;
}

/** Returns the path as the project writes it. Nothing when it is fine as it is, or leads out of the project. */
function repairedPath(path: unknown, folders: readonly string[]): string | undefined {
  if (typeof path !== 'string') return undefined;
  const rest = withoutFolder(path, folders).replace(/^\/(?!\/)/, '');
  if (/^\/|\\|^[a-z][a-z\d+.-]*:|[\u0000-\u001f\u007f-\u009f]/i.test(rest)) return undefined;
  const segments: string[] = [];
  for (const segment of rest.split('/')) {
    if (segment === '' || segment === '.') continue;
    if (segment !== '..') segments.push(segment);
    else if (segments.pop() === undefined) return undefined;
  }
  const repaired = segments.join('/');
  return repaired === path ? undefined : repaired;
}

function withoutFolder(path: string, folders: readonly string[]): string {
  const isOfWindows = /^[a-z]:[\\/]/i.test(path);
  const slashed = (text: string) => (isOfWindows ? text.replaceAll('\\', '/') : text);
  const folded = (text: string) => (isOfWindows ? slashed(text).toLowerCase() : text);
  const folder = folders.find((one) => isAtOrBelow(folded(path), folded(one)));
  return folder === undefined ? path : slashed(path).slice(folder.length);
}
