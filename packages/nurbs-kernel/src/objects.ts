import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from './bodies/body.ts';
import type { Curve } from './curves/data.ts';
import type { PolygonMesh } from './meshes/data.ts';
import { invalidInput } from './runtime/failures.ts';
import type { Surface } from './surfaces/data.ts';

/** What the calls work on: the objects behind the numbers that callers hold. */
export interface Kernel {
  readonly oc: OpenCascadeInstance;
  readonly bodies: ObjectTable<Body>;
  readonly curves: ObjectTable<Curve>;
  readonly surfaces: ObjectTable<Surface>;
  readonly polys: ObjectTable<PolygonMesh>;
}

/** Objects of one kind by their ids. */
export interface ObjectTable<Value> {
  /** How many are alive. */
  readonly size: number;
  add(value: Value): number;
  has(id: number): boolean;
  get(id: number): Value;
  /** Puts another value under the id, for calls that change an object in place. */
  replace(id: number, value: Value): void;
  /** Gives what was there, if anything was. */
  delete(id: number): Value | undefined;
}

/** Makes tables that never give an id twice, so that a number left over from a freed object finds nothing. */
export function createTables() {
  let lastId = 0;
  return <Value>(kind: string): ObjectTable<Value> => {
    const values = new Map<number, Value>();
    const get = (id: number): Value => {
      const value = values.get(id);
      if (value === undefined) throw invalidInput(`there is no ${kind} ${id}: it was freed`);
      return value;
    };
    return {
      get size() {
        return values.size;
      },
      add(value) {
        lastId += 1;
        values.set(lastId, value);
        return lastId;
      },
      has: (id) => values.has(id),
      get,
      replace(id, value) {
        get(id);
        values.set(id, value);
      },
      delete(id) {
        const value = values.get(id);
        values.delete(id);
        return value;
      },
    };
  };
}
