import type { JsonValue } from '@zorlen/core';
import { canonicalNumber } from './canonical.ts';

interface SceneRecord<Scene> {
  readonly code: string;
  readonly parameters: string;
  readonly scene: Scene;
}

export type SceneTable<Scene> = ReturnType<typeof createSceneTable<Scene>>;

/** Keeps the last models that were built, by their code and parameters. */
export function createSceneTable<Scene>(cap: number, release: (scene: Scene) => void) {
  let records: readonly SceneRecord<Scene>[] = []; // the oldest first

  function find(code: string, parameters: JsonValue | undefined): SceneRecord<Scene> | undefined {
    const key = canonicalParameters(parameters);
    return records.find((record) => record.code === code && record.parameters === key);
  }

  /** Drops all scenes but these. */
  function keep(kept: readonly SceneRecord<Scene>[]): void {
    const dropped = records.filter((record) => !kept.includes(record));
    records = kept;
    for (const { scene } of dropped) release(scene);
  }

  return {
    lookup(code: string, parameters: JsonValue | undefined): Scene | undefined {
      const found = find(code, parameters);
      if (found) records = [...records.filter((record) => record !== found), found];
      return found?.scene;
    },
    /** The table owns the scene from now on. */
    admit(code: string, parameters: JsonValue | undefined, scene: Scene): void {
      const equal = find(code, parameters);
      keep(records.filter((record) => record !== equal));
      records = [...records, { code, parameters: canonicalParameters(parameters), scene }];
      keep(records.slice(-cap));
    },
    get size() {
      return records.length;
    },
    dispose(): void {
      keep([]);
    },
  };
}

/** Equal for parameters that differ only in the order of their keys. 0 and -0 are two numbers. */
export function canonicalParameters(value: unknown): string {
  if (typeof value === 'number') return canonicalNumber(value);
  if (value === undefined) return 'u';
  if (value === null || typeof value !== 'object') return JSON.stringify(value);
  if (Array.isArray(value)) return `[${value.map(canonicalParameters).join(',')}]`;
  const members = Object.entries(value).toSorted(([one], [other]) => (one < other ? -1 : 1));
  const texts = members.map(
    ([key, member]) => `${JSON.stringify(key)}:${canonicalParameters(member)}`,
  );
  return `{${texts.join(',')}}`;
}
