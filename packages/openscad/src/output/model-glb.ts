import {
  compactTriangleIndices,
  createLineMaterial,
  createSurfaceMaterial,
  detectEdges,
  edgeGroupUnit,
  formatPrimitiveSelector,
  groupEdges,
  joinSurfaces,
  LINES,
  srgbToLinear,
  transformVertexArray,
  TRIANGLES,
  uniqueShapeName,
  writeGlb,
  type EdgePrimitiveExtras,
  type GlbScenePrimitive,
  type LinearColor,
  type OutlineExtras,
  type UsedNames,
} from '@zorlen/gltf';
import type { Owner } from '../geometry/owners.ts';
import type { Color } from '../geometry/shapes.ts';
import type { Body, Surface } from './bodies.ts';

/** Under this key, nodes and primitives carry what the engine knows of them. */
export const extrasKey = 'openscad';

export interface NodeExtras {
  /** A solid or a flat shape; without it the node is a call of a module. */
  readonly solid?: true;
  readonly module?: string;
  /** Where the module is called. */
  readonly line?: number;
}

export interface PrimitiveExtras {
  /** The node of the module that made the primitive. */
  readonly owner?: number;
}

export interface ModelGlbOptions {
  readonly includeEdges: boolean;
  /** Go into a second scene, which only those show who know of it. */
  readonly marked?: readonly Body[];
  lineOf(owner: Owner): number;
}

interface Node {
  readonly name: string;
  readonly children: number[];
  readonly extras: NodeExtras;
  readonly body: Body | undefined;
}

/**
 * Writes the bodies with the modules that made them. A body stands below the module that all of it comes from. A module
 * that had no more than a share in a body stands below the module that called it, or else below the body.
 */
export function writeModelGlb(bodies: readonly Body[], options: ModelGlbOptions): Uint8Array {
  const nodes: Node[] = [];
  const nodeOf = new Map<Owner, number>();
  const usedNames: UsedNames = new Map();
  const counts = countBodies(bodies);
  const add = (node: Omit<Node, 'children'>, parent: number | undefined): number => {
    const index = nodes.push({ ...node, children: [] }) - 1;
    if (parent !== undefined) nodes[parent]!.children.push(index);
    return index;
  };
  const addOwner = (owner: Owner, below: number | undefined): number => {
    const known = nodeOf.get(owner);
    if (known !== undefined) return known;
    const parent = owner.parent && nodeOf.get(owner.parent);
    const extras = { module: owner.name, line: options.lineOf(owner) };
    const index = add({ name: owner.name, extras, body: undefined }, parent ?? below);
    nodeOf.set(owner, index);
    return index;
  };

  for (const body of bodies) for (const owner of outerFirst(body.owner)) addOwner(owner, undefined);
  for (const body of bodies) {
    const name = uniqueShapeName(nameOf(body, counts), usedNames);
    const home = body.owner && nodeOf.get(body.owner);
    const index = add({ name, extras: { solid: true }, body }, home);
    for (const { origin } of body.surfaces) {
      for (const owner of outerFirst(origin.owner)) {
        if (owner !== body.owner) addOwner(owner, index);
      }
    }
  }
  const modelNodes = nodes.map(({ name, children, extras, body }, index) => ({
    name,
    children,
    extras: { [extrasKey]: extras },
    primitives: body ? primitivesOf(body, index, nodeOf, options) : [],
  }));
  const { marked = [] } = options;
  const markedNodes = marked.map((body, index) => ({
    name: nameOf(body, counts),
    primitives: primitivesOf(body, nodes.length + index, nodeOf, {
      ...options,
      includeEdges: false,
    }),
  }));
  return writeGlb({
    nodes: [...modelNodes, ...markedNodes],
    ...(marked.length > 0 && { asideRoots: marked.map((_body, index) => nodes.length + index) }),
  });
}

function outerFirst(owner: Owner | undefined): Owner[] {
  return owner === undefined ? [] : [...outerFirst(owner.parent), owner];
}

/** How many bodies came from each module and those that it calls. */
function countBodies(bodies: readonly Body[]): ReadonlyMap<Owner, number> {
  const counts = new Map<Owner, number>();
  for (const owner of bodies.flatMap((body) => outerFirst(body.owner))) {
    counts.set(owner, (counts.get(owner) ?? 0) + 1);
  }
  return counts;
}

/** Names a body by the module that made nothing else, or by the one statement. */
function nameOf({ owner, surfaces }: Body, counts: ReadonlyMap<Owner, number>): string {
  if (owner !== undefined && counts.get(owner) === 1) return owner.name;
  const names = new Set(
    surfaces.map(({ origin }) => (origin.owner === owner ? origin.name : undefined)),
  );
  return (names.size === 1 && [...names][0]) || 'Solid';
}

function primitivesOf(
  { surfaces, isOpen = false }: Body,
  index: number,
  nodeOf: ReadonlyMap<Owner, number>,
  { includeEdges }: ModelGlbOptions,
): GlbScenePrimitive[] {
  const primitives: GlbScenePrimitive[] = surfaces.flatMap((surface) => {
    const { origin } = surface;
    const owner = origin.owner && nodeOf.get(origin.owner);
    const positions = transformVertexArray(surface.positions);
    // The geometry was computed with more digits, with which corners in one place lay beside each other.
    const { indices } = compactTriangleIndices({ positions, indices: surface.indices });
    if (indices.length === 0) return [];
    return {
      mode: TRIANGLES,
      positions,
      indices,
      material: createSurfaceMaterial({ color: toLinear(origin.color), isClosed: !isOpen }),
      ...((owner !== undefined || surface.outlines) && {
        extras: {
          ...(owner !== undefined && { [extrasKey]: { owner } satisfies PrimitiveExtras }),
          ...(surface.outlines && outlineExtras(surface.outlines)),
        },
      }),
    };
  });
  const { lines, edgeGroups } = groupEdges(includeEdges ? edgesOf(surfaces) : [], {
    millimetre: 0.001,
  });
  if (edgeGroups.length > 0) {
    const extras: EdgePrimitiveExtras = {
      qivComponentKind: 'line',
      qivComponentSelector: formatPrimitiveSelector(index, 'edges'),
      edgeGroups,
      qivEdgeGroupUnit: edgeGroupUnit,
    };
    primitives.push({ mode: LINES, positions: lines, material: createLineMaterial(), extras });
  }
  return primitives;
}

function outlineExtras(outlines: readonly Float32Array[]): OutlineExtras {
  // Numbers with single precision would be texts three times as long.
  const shorten = (value: number) => Number(value.toPrecision(7));
  return {
    qivOutlines: outlines.map((points) => Array.from(transformVertexArray(points), shorten)),
  };
}

function toLinear(color: Color | undefined): LinearColor | undefined {
  if (color === undefined) return undefined;
  const [red, green, blue, alpha] = color;
  return [srgbToLinear(red), srgbToLinear(green), srgbToLinear(blue), alpha];
}

function edgesOf(surfaces: readonly Surface[]): Float32Array {
  const whole = joinSurfaces(
    surfaces.map(({ positions, indices }) => ({ positions, triangles: indices })),
  );
  return detectEdges(transformVertexArray(whole.positions), whole.triangles).positions;
}
