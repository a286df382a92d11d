import type { AnyShape, Vector } from 'replicad';
import type { ReplicadLibrary } from '../library/replicad-library.ts';
import type { OperationHooks } from '../library/operation-hooks.ts';
import { isUsedUp } from '../shapes.ts';
import { canonicalNumber } from './canonical.ts';

export interface Identities extends Pick<OperationHooks, 'elements'> {
  /** Undefined for an object that nobody named, that was deleted, or whose parts were exchanged. */
  idOf(value: object): string | undefined;
  assign(value: unknown, id: string): void;
  forget(value: object): void;
}

/** What a finder found in one shape at once. */
interface ElementGroup {
  readonly ownerId: string;
  readonly kind: 'edge' | 'face';
  /** Found out when the first element is used. */
  readonly ordinals: () => readonly number[] | undefined;
}

interface Name {
  readonly id: string;
  readonly partCount: number;
  readonly directions: string;
}

/** Names the library's objects by how they came about, without keeping them alive. */
export function createIdentities({
  CompoundSketch,
  Shape,
  Sketch,
  Sketches,
}: ReplicadLibrary): Identities {
  const ids = new WeakMap<object, Name>();
  const found = new WeakMap<object, { readonly group: ElementGroup; readonly index: number }>();

  function partsOf(value: object): readonly (readonly [suffix: string, part: object])[] {
    if (value instanceof Sketch) {
      const { wire, baseFace } = value;
      return [['.wire', wire], ...(baseFace ? [['.face', baseFace] as const] : [])];
    }
    if (!(value instanceof CompoundSketch || value instanceof Sketches)) return [];
    return value.sketches.map((sketch, index) => [`.s${index}`, sketch]);
  }

  /** Where a sketch will be extruded to. The model can turn these vectors at any time. */
  function directionsOf(value: object): string {
    if (!(value instanceof Sketch)) return '';
    const vectors: (Vector | undefined)[] = [value.defaultOrigin, value.defaultDirection];
    try {
      // A sketch gets them one after the other.
      return vectors.map((vector) => vector?.toTuple().map(canonicalNumber)).join(';');
    } catch {
      return 'deleted';
    }
  }

  function assign(value: unknown, id: string): void {
    if (typeof value !== 'object' || value === null) return;
    if (Array.isArray(value)) {
      for (const [index, element] of value.entries()) assign(element, `${id}[${index}]`);
      return;
    }
    const parts = partsOf(value);
    found.delete(value);
    ids.set(value, { id, partCount: parts.length, directions: directionsOf(value) });
    for (const [suffix, part] of parts) assign(part, id + suffix);
  }

  function idOf(value: object): string | undefined {
    if (value instanceof Shape && isUsedUp(value as AnyShape)) return undefined;
    const named = ids.get(value);
    if (!named) return idOfElement(value);
    const { id, partCount, directions } = named;
    const parts = partsOf(value);
    const isIntact =
      parts.length === partCount &&
      parts.every(([suffix, part]) => idOf(part) === id + suffix) &&
      directionsOf(value) === directions;
    return isIntact ? id : undefined;
  }

  function idOfElement(value: object): string | undefined {
    const element = found.get(value);
    const ordinals = element?.group.ordinals();
    if (!element || !ordinals) return undefined;
    const { ownerId, kind } = element.group;
    assign(value, `${ownerId}/${kind}#${ordinals[element.index]}`);
    return ids.get(value)?.id;
  }

  function forget(value: object): void {
    ids.delete(value);
    found.delete(value);
  }

  return {
    idOf,
    assign,
    forget,
    elements(owner, kind, elements, findOrdinals) {
      const ownerId = idOf(owner);
      if (ownerId === undefined) return;
      const group = { ownerId, kind, ordinals: once(findOrdinals) };
      for (const [index, element] of elements.entries()) {
        ids.delete(element);
        found.set(element, { group, index });
      }
    },
  };
}

/** Asks once; a failure is no answer. */
function once<Answer>(ask: () => Answer): () => Answer | undefined {
  let answer: { readonly value: Answer | undefined } | undefined;
  return () => {
    if (!answer) {
      answer = { value: undefined };
      try {
        answer = { value: ask() };
      } catch {
        // such as an owner that was deleted in the meantime
      }
    }
    return answer.value;
  };
}
