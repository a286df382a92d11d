/*
 * Turns what a model returned into named shape configs with checked looks, and sorts these for
 * display. The items are listed first, then each one is unwrapped, sketches become wires or faces,
 * and anything that is still neither shape nor drawing throws. Names are given out in list order
 * through one shared map. Emptiness is judged last, so an empty shape ends as a warning and not as
 * an error. The helpers further down tell used-up solids and drawings apart by probing the objects
 * themselves.
 */
import { isPlainRecord } from '@zorlen/core';
import { normalizeColor, resolveShapeName, uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import type { ShapeAppearance } from '@zorlen/gltf/shape-scene';
import type { GivenNames } from '@zorlen/kinematics';
import { createEmptyShapeIssue } from '@zorlen/opencascade';
import { createNothingReturnedIssue } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import type { AnyShape, Drawing } from 'replicad';
import { z } from 'zod';
import type { ReplicadShapeConfig } from './handle.ts';
import { kernelId } from './identity.ts';
import type { ReplicadLibrary } from './library/replicad-library.ts';
import { originOf } from './library/routing.ts';
import { describeUncalled } from './library/shape-arguments.ts';
import { wayOnFromUsedShapes } from './library/used-shapes.ts';

/**
 * The shapes in what a model returned, and warnings of those that hold nothing, which are left out. A model returns
 * one shape, a list, or a record with a list "shapes". Each shape may have a record around it that says how it looks.
 */
export function createBasicShapeConfig(
  returned: unknown,
  library: ReplicadLibrary,
): {
  readonly shapes: readonly ReplicadShapeConfig[];
  readonly givenNames: GivenNames;
  readonly issues: readonly KernelIssue[];
} {
  const givenNames: GivenNames = new Map();
  if (returned === undefined || returned === null) {
    return { shapes: [], givenNames, issues: [createNothingReturnedIssue(kernelId)] };
  }
  const usedNames: UsedNames = new Map();
  // Null and undefined items go before the numbering, so the index that names are resolved with
  // counts only what is left.
  const shapes = deliveredItems(returned)
    .filter((item) => item !== undefined && item !== null)
    .map((item, index): ReplicadShapeConfig => {
      // A bare shape gets a record around it, so its presentation is an empty object and takes the
      // same path as one with looks.
      const { shape: given, ...presentation } = isInputShape(item) ? item : { shape: item };
      // This has to come before the check below, which accepts only Shape and Drawing and would
      // refuse a sketch.
      const shape = showSketch(given, library);
      if (!(shape instanceof library.Shape || shape instanceof library.Drawing)) {
        throw new TypeError(
          `Invalid shape: what the model returned at place ${index + 1} is ${describeOther(shape, library)}.`,
        );
      }
      const { name: authored, ...looks } = readPresentation(presentation, index);
      const name = resolveShapeName({ index, name: authored, source: 'authored' });
      return {
        ...looks,
        origin: originOf(shape),
        shape: shape as AnyShape | Drawing,
        name: uniqueShapeName(name, usedNames, givenNames),
      };
    });
  // Each config is judged once, and both the filter and the warnings read the answer from here, so
  // a config lands in exactly one of the two. Names are settled by now, so the warning can give
  // the name of a shape that is left out.
  const reasons = new Map(shapes.map((config) => [config, emptinessOf(config.shape)]));
  return {
    shapes: shapes.filter((config) => reasons.get(config) === undefined),
    givenNames,
    issues: shapes.flatMap((config) => {
      const reason = reasons.get(config);
      return reason === undefined
        ? []
        : [createEmptyShapeIssue({ kernelId, name: config.name, reason })];
    }),
  };
}

/** Sketches have no body yet. What they go around is shown as a flat sheet, as in the library's own workbench. */
function showSketch(value: unknown, library: ReplicadLibrary): unknown {
  const { CompoundSketch, Sketch, Sketches } = library;
  if (value instanceof Sketch) {
    const { wire } = value;
    // A used-up wire is handed on as it is, so that emptinessOf can warn of it. It is asked for
    // first because isClosed would need the kernel object that is gone. An open wire bounds no
    // area, so it is shown as a line.
    return isUsedUp(wire) || !wire.isClosed ? wire : value.face();
  }
  if (value instanceof CompoundSketch) return value.face();
  return value instanceof Sketches ? value.faces() : value;
}

/**
 * The texts finish the caller's sentence, which puts the full stop, so they end without one.
 */
function describeOther(value: unknown, { BaseSketcher2d, Sketcher }: ReplicadLibrary): string {
  if (value instanceof BaseSketcher2d || value instanceof Sketcher) {
    return 'an unfinished sketch. Call its close() or done(), and extrude what that gives';
  }
  return typeof value === 'function' ? describeUncalled() : 'no shape and no drawing';
}

function deliveredItems(returned: unknown): readonly unknown[] {
  // A record without "shapes" falls back to itself, isn't an array and becomes a list of one, as
  // does a single shape. An array is no plain record and comes through the same default as the
  // list.
  const { shapes = returned } = isPlainRecord(returned) ? returned : {};
  return Array.isArray(shapes) ? shapes : [returned];
}

/**
 * The key alone decides, so `{ shape: undefined }` counts as a wrapped shape and then fails the
 * check for Shape or Drawing.
 */
function isInputShape(item: unknown): item is { readonly shape: unknown } {
  return isPlainRecord(item) && 'shape' in item;
}

const fraction = z.number().min(0).max(1);
/**
 * Loose objects keep keys that aren't named here, so further fields of a model reach the config
 * unchecked.
 */
const presentationSchema = z.looseObject({
  name: z.string().optional(),
  material: z.looseObject({}).optional(),
  color: z.string().optional(),
  opacity: fraction.optional(),
  metalness: fraction.optional(),
  roughness: fraction.optional(),
  strokeType: z.string().optional(),
});

function readPresentation(presentation: object, index: number) {
  const { success, data, error } = presentationSchema.safeParse(presentation);
  if (!success) {
    // A failed parse has at least one issue, and only the first is reported. An opacity of 1.5 on
    // the second item names shape 2 and "opacity".
    const [{ path, message }] = error.issues as [z.core.$ZodIssue];
    throw new TypeError(
      `The model's shape ${index + 1} has a wrong value for "${path.join('.')}": ${message}.`,
    );
  }
  const { name, ...looks } = data;
  // `{ opacity: undefined }` gives the same config as no opacity at all.
  const known = Object.entries(looks).filter(([, value]) => value !== undefined);
  return { name, ...normalizeColorAndOpacity(Object.fromEntries(known)) };
}

/** Takes the opacity from the colour where the model says nothing else. */
function normalizeColorAndOpacity({ color, ...looks }: ShapeAppearance): ShapeAppearance {
  const { material, opacity, metalness, roughness } = looks;
  const others = [color, opacity, metalness, roughness];
  if (material && others.some((value) => value !== undefined)) {
    throw new TypeError('Use material or legacy color/opacity/metalness/roughness, not both.');
  }
  if (!color) return looks;
  const { color: hex, alpha } = normalizeColor(color);
  // An opacity of its own wins, even 0. With a colour of alpha 0.5, no opacity gives 0.5, and an
  // opacity of 0.8 stays 0.8. An opaque colour adds no opacity.
  return { ...looks, color: hex, ...(alpha !== 1 && { opacity: opacity ?? alpha }) };
}

/**
 * Gives the end of a warning, or undefined for a shape that can be shown. The order matters:
 * drawings go first because isUsedUp looks at `wrapped`, which solids have, and isNull is read
 * only once the kernel object is known to be there.
 */
function emptinessOf(shape: AnyShape | Drawing): string | undefined {
  if (isDrawing(shape)) return shape.toSVGViewBox() === '' ? 'it has no lines' : undefined;
  if (isUsedUp(shape)) return `the model has used it up. ${wayOnFromUsedShapes}`;
  return shape.isNull ? 'the operation that makes it has no result' : undefined;
}

/**
 * Reading `wrapped` can throw once the object was deleted, so an error means the same as a missing
 * value.
 */
export function isUsedUp(shape: AnyShape): boolean {
  try {
    return !shape.wrapped;
  } catch {
    return true;
  }
}

export type DrawingConfig = ReplicadShapeConfig & { readonly shape: Drawing };
export type SolidConfig = ReplicadShapeConfig & { readonly shape: AnyShape };

/** Drawings become pictures, everything else a mesh. */
export function partitionRenderConfigs(shapes: readonly ReplicadShapeConfig[]): {
  readonly svgConfigs: readonly DrawingConfig[];
  readonly meshConfigs: readonly SolidConfig[];
} {
  // Both filters ask the same question, one negated, so no config is lost or doubled and each list
  // keeps the model's order.
  return {
    svgConfigs: shapes.filter((config): config is DrawingConfig => isDrawing(config.shape)),
    meshConfigs: shapes.filter((config): config is SolidConfig => !isDrawing(config.shape)),
  };
}

/** What the picture of all drawings together is called, as for a laser that cuts one and engraves another. */
export function nameAllDrawings(drawings: readonly DrawingConfig[]): string {
  // The map is thrown away afterwards. The drawings' names are entered first, so that "All" is
  // made unique against them.
  const usedNames: UsedNames = new Map();
  for (const { name } of drawings) uniqueShapeName(name, usedNames);
  return uniqueShapeName('All', usedNames);
}

/**
 * Goes by a method that drawings have, so callers need no library at hand for an instanceof.
 */
export function isDrawing(shape: AnyShape | Drawing): shape is Drawing {
  return 'toSVGPaths' in shape;
}
