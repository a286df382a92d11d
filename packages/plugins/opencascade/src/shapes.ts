import { normalizeColor, resolveShapeName, uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import {
  adopt,
  createEmptyShapeIssue,
  createModelWarning,
  release,
  type NativeObject,
  type TopoDS_Shape,
} from '@zorlen/opencascade';
import { createNothingReturnedIssue } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import type { OpencascadeContext } from './context.ts';
import { kernelId } from './identity.ts';

/** One shape of a model, and how it looks. */
export interface ShapeEntry extends ShapePresentation {
  readonly shape: TopoDS_Shape;
  /** Unique among the entries. */
  readonly name: string;
}

export interface ShapePresentation {
  readonly name?: string;
  /** A CSS colour. */
  readonly color?: string;
  readonly opacity?: number;
  readonly metalness?: number;
  readonly roughness?: number;
  readonly density?: number;
}

/** The shapes in the order in which the model returned them. Each is adopted until the handle is disposed of. */
export type OpencascadeHandle = readonly ShapeEntry[];

export function retainShapeEntries(handle: OpencascadeHandle): OpencascadeHandle {
  for (const { shape } of handle) adopt(shape);
  return handle;
}

export function releaseShapeEntries(handle: OpencascadeHandle): void {
  for (const { shape } of handle) release(shape);
}

/** The shapes in what a model returned, and warnings of those that hold nothing. Anything else is left out. */
export function normalizeShapes(
  returned: unknown,
  context: Pick<OpencascadeContext, 'occt' | 'unwrap'>,
): { readonly entries: readonly ShapeEntry[]; readonly issues: readonly KernelIssue[] } {
  if (returned === undefined || returned === null) {
    return { entries: [], issues: [createNothingReturnedIssue(kernelId)] };
  }
  const items = [returned].flat().filter(Boolean);
  const shapes = items.flatMap((item) => shapeEntryFromKernelReturnItem(item, context) ?? []);
  if (shapes.length === 0 && items.length > 0) {
    const message =
      'The model returned something else than shapes. What makes a shape gives it by its method Shape().';
    return { entries: [], issues: [createModelWarning(kernelId, message)] };
  }
  const usedNames: UsedNames = new Map();
  const named = shapes.map((entry, index) => {
    const name = resolveShapeName({ index, name: entry.name, source: 'authored' });
    return { ...entry, name: uniqueShapeName(name, usedNames) };
  });
  for (const entry of named) checkLooks(entry);
  const issues = named.flatMap(({ name, shape }) => {
    const reason = emptinessOf(shape);
    return reason === undefined ? [] : [createEmptyShapeIssue({ kernelId, name, reason })];
  });
  return { entries: named.filter(({ shape }) => emptinessOf(shape) === undefined), issues };
}

/** A model may return a shape alone, or with its presentation in a record around it. */
function shapeEntryFromKernelReturnItem(
  item: unknown,
  { occt: { TopoDS_Shape }, unwrap }: Pick<OpencascadeContext, 'occt' | 'unwrap'>,
): (ShapePresentation & Pick<ShapeEntry, 'shape'>) | undefined {
  const value = unwrap(item);
  if (value instanceof TopoDS_Shape) return { shape: value };
  const shape = unwrap((value as Partial<ShapeEntry> | null | undefined)?.shape);
  return shape instanceof TopoDS_Shape ? { ...presentationOf(value as object), shape } : undefined;
}

const texts = ['name', 'color'];
const numbers = ['opacity', 'metalness', 'roughness', 'density'];

/** What a record says of a shape's looks. Values of another type say nothing. */
export function presentationOf(record: object): ShapePresentation {
  const understood = Object.entries(record).filter(([key, value]) =>
    typeof value === 'string'
      ? texts.includes(key)
      : numbers.includes(key) && Number.isFinite(value),
  );
  return Object.fromEntries(understood);
}

/** Refuses looks that make no sense while the model runs, since no view can be made of them. */
function checkLooks({ name, color, opacity, metalness, roughness }: ShapeEntry): void {
  if (color) normalizeColor(color);
  for (const [key, value = 0] of Object.entries({ opacity, metalness, roughness })) {
    if (value < 0 || value > 1) {
      throw new RangeError(
        `The shape "${name}" has the ${key} ${value}. Give it a number from 0 to 1.`,
      );
    }
  }
}

function emptinessOf(shape: TopoDS_Shape): string | undefined {
  if ((shape as NativeObject).isDeleted?.() === true) return 'the model has deleted it';
  return shape.IsNull() ? 'the operation that makes it has no result' : undefined;
}
