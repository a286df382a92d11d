/*
 * Turns the parts of a model into one GLB, with warnings and counts for it. `createPartsGlb` has
 * each part drawn by itself: solids become a surface, with lines for their creases if wanted, and
 * outlines and paths become lines. Parts without anything to draw get no node but leave a warning,
 * whereas an error in one part ends the whole build. The same options go into each transformation,
 * so that all positions share one space.
 */
import { messageOf } from '@zorlen/core';
import {
  cadMaterialDefaults,
  createLineMaterial,
  createSurfaceMaterial,
  detectEdges,
  LINES,
  smoothSurface,
  srgbToLinear,
  transformVectorArrayChecked,
  transformVertexArray,
  TRIANGLES,
  writeGlb,
  type GlbScenePrimitive,
  type LinearColor,
  type VertexTransformOptions,
} from '@zorlen/gltf';
import type { KernelIssue } from '@zorlen/types';
import { JscadBuildError } from './build-error.ts';
import { kernelId } from './identity.ts';
import type { Modeling, Shape, Solid } from './modeling.ts';
import type { JscadPart } from './parts.ts';
import { normalizeJscadShapeForRenderMesh } from './solid-mesh.ts';
import { jscadPartIssue } from './solid-validation.ts';

export interface GlbOptions extends VertexTransformOptions {
  /** Draws the creases of solids. */
  readonly includeEdges: boolean;
}

export interface PartsGlb {
  readonly glb: Uint8Array;
  /** Warnings of parts that are empty or no closed solids. */
  readonly issues: readonly KernelIssue[];
  /**
   * Faces only: lines of outlines, paths and creases don't count, here or in `vertices`.
   */
  readonly triangles: number;
  readonly vertices: number;
}

/** Writes the parts with anything to show: solids as faces, outlines and paths as lines. */
export function createPartsGlb(
  modeling: Modeling,
  parts: readonly JscadPart[],
  options: GlbOptions,
): PartsGlb {
  const drawn = parts.map((part) => {
    const { primitives, issue } = drawPart(modeling, part, options);
    // An issue from drawing goes before the warning of an empty part, so a part has one issue at
    // most.
    const isEmpty = primitives.length === 0;
    return {
      name: part.name,
      primitives,
      issue: issue ?? (isEmpty ? createPartIssue(part, 'warning', 'is empty.') : undefined),
    };
  });
  const nodes = drawn.filter(({ primitives }) => primitives.length > 0);
  const surfaces = nodes
    .flatMap(({ primitives }) => primitives)
    .filter(({ mode }) => mode === TRIANGLES);
  // Both lists hold three numbers for each thing counted: 36 indices are 12 triangles, and 24
  // positions have 72 coordinates.
  const sumOf = (list: (surface: GlbScenePrimitive) => ArrayLike<number>) =>
    surfaces.reduce((sum, surface) => sum + list(surface).length / 3, 0);
  return {
    glb: writeGlb({ nodes: nodes.map(({ name, primitives }) => ({ name, primitives })) }),
    issues: drawn.flatMap(({ issue }) => issue ?? []),
    triangles: sumOf(({ indices = [] }) => indices),
    vertices: sumOf(({ positions }) => positions),
  };
}

/**
 * Without primitives there is nothing to show. An issue can come with or without them.
 */
interface DrawnPart {
  readonly primitives: readonly GlbScenePrimitive[];
  readonly issue?: KernelIssue | undefined;
}

function drawPart(modeling: Modeling, part: JscadPart, options: GlbOptions): DrawnPart {
  const { geom2, geom3, path2 } = modeling.geometries;
  const { shape } = part;
  try {
    if (geom3.isA(shape)) {
      // No issue is given here, so the caller adds the warning that the part is empty.
      return shape.polygons.length === 0
        ? { primitives: [] }
        : drawSolid(modeling, part, shape, options);
    }
    // What is neither solid nor outline has to be a path, as `normalizeJscadParts` lets only these
    // three kinds through. Both branches give pairs of points, which `flat` joins into one list of
    // ends.
    const lines = geom2.isA(shape)
      ? geom2.toSides(shape)
      : linesOfPath(path2.toPoints(shape), shape.isClosed);
    return { primitives: drawLines(lines.flat(), colorOf(shape), options) };
  } catch (error) {
    // The message ends with the cause, as in "can't be shown: a point has coordinates that are not
    // finite".
    const issue = createPartIssue(part, 'error', `can't be shown: ${messageOf(error)}`);
    throw new JscadBuildError([issue], { cause: error });
  }
}

/**
 * `fault` goes on with the sentence that the part's name begins, so it starts with a verb.
 */
function createPartIssue(
  { name, index }: JscadPart,
  severity: KernelIssue['severity'],
  fault: string,
): KernelIssue {
  return {
    message: `JSCAD part '${name}' ${fault}`,
    code: 'GEOMETRY_INVALID',
    type: 'kernel',
    severity,
    details: { producer: { kernelId }, geometry: { partName: name, partIndex: index } },
  };
}

function drawSolid(
  modeling: Modeling,
  part: JscadPart,
  solid: Solid,
  options: GlbOptions,
): DrawnPart {
  const mesh = normalizeJscadShapeForRenderMesh(modeling, solid);
  const issue = jscadPartIssue(modeling, part, solid, mesh);
  // A solid with polygons can still give a mesh without any positions. Its issue is passed on.
  if (mesh.positions.length === 0) return { primitives: [], issue };

  const positions = transformVertexArray(mesh.positions, options);
  const surface = {
    mode: TRIANGLES,
    ...smoothSurface({ positions }),
    material: createSurfaceMaterial({ color: colorOf(solid), isClosed: mesh.isClosed }),
  } as const;
  // Creases are sought in the transformed positions, before smoothing, so they lie on the surface
  // as it is drawn.
  const edges = options.includeEdges ? detectEdges(positions).positions : new Float32Array();
  const overlay = { mode: LINES, positions: edges, material: createLineMaterial() } as const;
  // Leaves out the overlay both when edges aren't wanted and when the solid has no creases.
  return { primitives: edges.length === 0 ? [surface] : [surface, overlay], issue };
}

type Point = readonly [x: number, y: number];

/**
 * Points a, b, c give the lines ab and bc, and ca if the path is closed. A single point gives
 * none, even if closed, so such a part counts as empty.
 */
function linesOfPath(points: readonly Point[], isClosed: boolean): Point[][] {
  const lines = points.slice(1).map((end, index) => [points[index]!, end]);
  return isClosed && lines.length > 0 ? [...lines, [points.at(-1)!, points[0]!]] : lines;
}

function drawLines(ends: readonly Point[], color: LinearColor | undefined, options: GlbOptions) {
  if (ends.length === 0) return [];
  // Each two positions are one line, so their order matters. Outlines and paths are flat and get 0
  // as their third coordinate.
  const positions = transformVectorArrayChecked({
    vectors: ends.flatMap(([x, y]) => [x, y, 0]),
    kind: 'position',
    options,
    invalidMessage: 'a point has coordinates that are not finite',
  });
  const material = createLineMaterial(color ?? cadMaterialDefaults.baseColorFactor);
  return [{ mode: LINES, positions, material }] as const;
}

/** Models give colours in sRGB, from 0 to 1, and may leave out the alpha. */
function colorOf({ color }: Shape): LinearColor | undefined {
  if (!Array.isArray(color)) return undefined;
  // A channel that is missing or no number becomes 1, so [1, 0.5, 0] is opaque; 1.2 is cut to 1.
  const [red, green, blue, alpha] = [0, 1, 2, 3].map((channel) => {
    const value = Number(color[channel]);
    return Number.isNaN(value) ? 1 : Math.min(1, Math.max(0, value));
  }) as [number, number, number, number];
  // Alpha is no amount of light and stays as it is.
  return [srgbToLinear(red), srgbToLinear(green), srgbToLinear(blue), alpha];
}
