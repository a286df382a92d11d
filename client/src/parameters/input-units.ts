import { getOwn, isAtOrBelow, isPlainRecord, type JsonObject } from '@zorlen/core';

/** The units in which the person wants to see and type the lengths of one model, by the pointers of its fields. */
export interface InputUnits {
  read(): ReadonlyMap<string, string>;
  keep(units: ReadonlyMap<string, string>): void;
}

const key = 'qiv.units';

/** Keeps them on this computer: what a record of values says of units is what the model's own numbers mean. */
export function keptInputUnits(root: string, path: string): InputUnits {
  const file = `${root}/${path}`;
  return {
    read() {
      const units = getOwn(readAll(), file);
      return new Map(isPlainRecord(units) ? Object.entries(units as Record<string, string>) : []);
    },
    keep: (units) => writeAll({ ...readAll(), [file]: Object.fromEntries(units) }),
  };
}

/** A model or its folder has another name now. */
export function moveInputUnits(root: string, from: string, to: string): void {
  const [before, after] = [`${root}/${from}`, `${root}/${to}`];
  const moved = Object.entries(readAll()).map(([file, units]) =>
    isAtOrBelow(file, before) ? [after + file.slice(before.length), units] : [file, units],
  );
  writeAll(Object.fromEntries(moved));
}

function readAll(): JsonObject {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(key) ?? '{}');
    return isPlainRecord(stored) ? (stored as JsonObject) : {};
  } catch {
    return {};
  }
}

function writeAll(units: JsonObject): void {
  localStorage.setItem(key, JSON.stringify(units));
}
