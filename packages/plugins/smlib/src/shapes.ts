import { isPlainRecord } from '@zorlen/core';
import { normalizeColor, resolveShapeName, uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import type { ShapeAppearance } from '@zorlen/gltf/shape-scene';
import type { GivenNames } from '@zorlen/kinematics';
import { z } from 'zod';
import type { DrawnShape, MeshableShape, ShapeConfig } from './handle.ts';
import type { KestrelioLibrary } from './library.ts';

export interface NamingOptions {
  /** Of shapes that the model gives no name. */
  readonly defaultName?: string | undefined;
  /** Gets to know what the names of the shapes became. */
  readonly givenNames?: GivenNames;
}

/** The shapes in what a model's `main` returned, each with its own name and looks. */
export function normalizeRenderShapes(
  library: KestrelioLibrary,
  output: unknown,
  { defaultName, givenNames }: NamingOptions = {},
): readonly ShapeConfig[] {
  const usedNames: UsedNames = new Map();
  const items = flattenOutput(output).flatMap((item, index) =>
    membersOf(library, item, index, usedNames),
  );
  return items.map(({ item, group }, index): ShapeConfig => {
    const { shape, ...presentation } = toConfig(library, item, index);
    if (!isMeshableShape(library, shape) && !isDrawingShape(library, shape)) {
      throw new TypeError(
        `SMLib cannot display a ${shape.constructor.name} (index ${index}); return a body, face, mesh, edge or wire.`,
      );
    }
    const { name, strokeType, ...looks } = readPresentation(presentation, index);
    const resolved = resolveShapeName({
      index,
      name: name ?? ownName(shape) ?? defaultName,
      source: 'authored',
    });
    return {
      ...normalizeAppearance(looks, colorOf(library, shape)),
      ...(strokeType !== undefined && { strokeType }),
      shape,
      name: uniqueShapeName(resolved, usedNames, givenNames),
      ...(group !== undefined && { group }),
    };
  });
}

function flattenOutput(output: unknown): unknown[] {
  return Array.isArray(output) ? Array.from(output).flatMap(flattenOutput) : [output];
}

/**
 * What stands for one item: the shapes of a list that the library gave, such as those of a STEP file, or the item itself.
 * The name of a list is that of their group, and they keep their own.
 */
function membersOf(
  { ShapeList }: KestrelioLibrary,
  item: unknown,
  index: number,
  usedNames: UsedNames,
): readonly { readonly item: unknown; readonly group?: string }[] {
  if (!isPlainRecord(item) || !(item['shape'] instanceof ShapeList)) return [{ item }];
  const { shape: shapes, name: ownName, ...looks } = item;
  const { name } = readPresentation({ name: ownName }, index);
  const group =
    name === undefined
      ? {}
      : {
          group: uniqueShapeName(resolveShapeName({ index, name, source: 'authored' }), usedNames),
        };
  return Array.from(shapes as Iterable<unknown>, (shape) => ({
    item: { ...looks, shape },
    ...group,
  }));
}

function toConfig(library: KestrelioLibrary, item: unknown, index: number) {
  if (isSmlibShape(library, item)) return { shape: item };
  if (!isPlainRecord(item) || !('shape' in item)) {
    throw new TypeError(
      `SMLib main() returned an unsupported value at index ${index}: expected a Part, Shell, Sketch, Face, Mesh, Edge or Wire, a ShapeConfig, or an array of them.`,
    );
  }
  const { shape } = item;
  if (!isSmlibShape(library, shape)) {
    throw new TypeError(
      `SMLib ShapeConfig at index ${index} has a shape that is not an SMLib shape or mesh.`,
    );
  }
  return { ...item, shape };
}

function isSmlibShape({ Mesh, Shape }: KestrelioLibrary, value: unknown): value is object {
  return value instanceof Shape || value instanceof Mesh;
}

export function isMeshableShape(
  { Face, Mesh, Part, Shell }: KestrelioLibrary,
  shape: unknown,
): shape is MeshableShape {
  return [Part, Shell, Face, Mesh].some((kind) => shape instanceof kind);
}

function isDrawingShape({ Edge, Wire }: KestrelioLibrary, shape: unknown): shape is DrawnShape {
  return shape instanceof Edge || shape instanceof Wire;
}

const fraction = z.number().min(0).max(1).optional();
const presentationSchema = z.object({
  name: z.string().optional(),
  material: z.looseObject({}).optional(),
  color: z.union([z.string(), z.array(z.number()).min(3)]).optional(),
  opacity: fraction,
  metalness: fraction,
  roughness: fraction,
  strokeType: z.string().optional(),
});

function readPresentation(presentation: object, index: number) {
  const { success, data, error } = presentationSchema.safeParse(presentation);
  if (success) return data;
  const [{ path, message }] = error.issues as [z.core.$ZodIssue];
  throw new TypeError(
    `SMLib ShapeConfig at index ${index} has a wrong value for "${path.join('.')}": ${message}.`,
  );
}

type AuthoredLooks = Omit<z.output<typeof presentationSchema>, 'name' | 'strokeType'>;

/** The looks as scenes take them. A colour's alpha is the opacity, unless the model gives one. */
export function normalizeAppearance(
  { material, color, opacity, metalness, roughness }: AuthoredLooks,
  ownColor?: string,
): ShapeAppearance {
  const factors = { metalness, roughness };
  if (material) {
    if ([color, opacity, metalness, roughness].some((value) => value !== undefined)) {
      throw new TypeError('Use material or legacy color/opacity/metalness/roughness, not both.');
    }
    return { material };
  }
  const css = smlibColorToCss(color) ?? ownColor;
  const normalized = css === undefined ? undefined : normalizeColor(css);
  const alpha = normalized?.alpha === 1 ? undefined : normalized?.alpha;
  const looks = { color: normalized?.color, opacity: opacity ?? alpha, ...factors };
  return Object.fromEntries(Object.entries(looks).filter(([, value]) => value !== undefined));
}

/** The name that the model gave the shape itself. */
function ownName(shape: object): string | undefined {
  const { name } = shape as { readonly name?: unknown };
  return typeof name === 'string' ? name : undefined;
}

/** The colour that the model gave the shape itself. The library knows more ways to write one than CSS. */
function colorOf({ toRgb }: KestrelioLibrary, shape: object): string | undefined {
  const { color } = shape as { readonly color?: unknown };
  if (typeof color !== 'string') return smlibColorToCss(color);
  try {
    return smlibColorToCss(toRgb(color));
  } catch {
    return color;
  }
}

/** A colour text as it is, or red, green and blue, which are fractions where none is above 1. */
export function smlibColorToCss(color: unknown): string | undefined {
  if (typeof color === 'string') return color;
  if (!Array.isArray(color) || color.length < 3) return undefined;
  if (!color.every((channel) => typeof channel === 'number')) return undefined;
  const channels = color.slice(0, 3);
  const scale = channels.every((channel) => channel <= 1) ? 255 : 1;
  const bytes = channels.map((channel) => Math.round(Math.min(255, Math.max(0, channel * scale))));
  return `rgb(${bytes.join(', ')})`;
}
