import { composed, identity, invertedRigid, type Matrix } from '../../placements.ts';
import type { Surface } from '../../surfaces/data.ts';
import type { Vector } from '../../vectors.ts';
import { readCurve, readSurface, type CurveShape } from './geometry.ts';
import { Tokens } from './tokens.ts';

/**
 * What OpenCascade's text of a shape holds. Its classes tell much less (nothing of tori, cones and tolerances), and
 * each call of them costs microseconds, while a whole body is read in a fraction of a millisecond.
 *
 * Entries are numbered from 1, and 0 is none.
 */
export interface ShapeText {
  readonly locations: readonly Location[];
  readonly curves2d: readonly CurveShape[];
  readonly curves: readonly CurveShape[];
  readonly surfaces: readonly Surface[];
  readonly nodes: readonly ShapeNode[];
  readonly root: ShapeUse;
}

export interface Location {
  readonly matrix: Matrix;
  /** Numbers of the moves that it is composed of, negative for those taken back: equal for equal locations. */
  readonly steps: readonly number[];
}

export const nowhere: Location = { matrix: identity, steps: [] };

interface NodeBase {
  readonly parts: readonly ShapeUse[];
}

export type ShapeNode =
  | (NodeBase & { readonly kind: 'Ve'; readonly tolerance: number; readonly point: Vector })
  | (NodeBase & {
      readonly kind: 'Ed';
      readonly tolerance: number;
      /** Numbers of the curve in space and of its location. */
      readonly curve: {
        readonly curve: number;
        readonly location: number;
        readonly range: Stretch;
      } | null;
      readonly onSurfaces: readonly CurveOnSurface[];
    })
  | (NodeBase & {
      readonly kind: 'Fa';
      readonly tolerance: number;
      readonly surface: number;
      readonly location: number;
    })
  | (NodeBase & { readonly kind: 'Wi' | 'Sh' | 'So' | 'CS' | 'Co' });

type Stretch = readonly [from: number, to: number];

export interface CurveOnSurface {
  /** Of a seam, the curve of the edge as it runs forward. */
  readonly curve: number;
  /** Of a seam, the curve of the edge as it runs backward; else the same. */
  readonly backward: number;
  readonly surface: number;
  readonly location: number;
  readonly range: Stretch;
}

/** How a shape takes part in another: which one, which way round, and where. */
export interface ShapeUse {
  readonly node: number;
  /** False for what lies within the other shape instead of bounding it: an edge inside a face, where a Boolean left one. */
  readonly isBorder: boolean;
  readonly forward: boolean;
  readonly location: number;
}

export function readShapeText(text: string): ShapeText {
  const tokens = new Tokens(text);
  const locations = readLocations(tokens);
  const curves2d = tokens.times(tokens.section('Curve2ds'), () => readCurve(tokens, 2));
  const curves = tokens.times(tokens.section('Curves'), () => readCurve(tokens, 3));
  const surfaces = tokens.times(tokens.section('Surfaces'), () => readSurface(tokens));
  // The first one has the highest number.
  const nodes = tokens.times(tokens.section('TShapes'), () => readNode(tokens)).toReversed();
  return { locations, curves2d, curves, surfaces, nodes, root: readUse(tokens.word(), tokens) };
}

function readLocations(tokens: Tokens): Location[] {
  const locations = [nowhere];
  for (let left = tokens.section('Locations'); left > 0; left -= 1) {
    if (tokens.number() === 1) {
      const matrix = [...tokens.numbers(12), 0, 0, 0, 1];
      locations.push({ matrix, steps: [locations.length] });
      continue;
    }
    // The innermost step stands first.
    let location = nowhere;
    for (let index = tokens.number(); index !== 0; index = tokens.number()) {
      const power = tokens.number();
      const step = power < 0 ? inverted(locations[index]!) : locations[index]!;
      for (let times = Math.abs(power); times > 0; times -= 1) location = placed(step, location);
    }
    locations.push(location);
  }
  return locations;
}

const inverted = ({ matrix, steps }: Location): Location => ({
  matrix: invertedRigid(matrix),
  steps: steps.toReversed().map((step) => -step),
});

/** Where something at `inner` is when all of it is moved to `outer`. */
export function placed(outer: Location, inner: Location): Location {
  if (inner === nowhere) return outer;
  if (outer === nowhere) return inner;
  const steps = [...outer.steps];
  for (const step of inner.steps) {
    if (steps.at(-1) === -step) steps.pop();
    else steps.push(step);
  }
  return steps.length > 0 ? { matrix: composed(outer.matrix, inner.matrix), steps } : nowhere;
}

function readNode(tokens: Tokens): ShapeNode {
  const kind = tokens.word() as ShapeNode['kind'];
  switch (kind) {
    case 'Ve': {
      const tolerance = tokens.number();
      const point: Vector = [tokens.number(), tokens.number(), tokens.number()];
      skipPlacesOnCurves(tokens);
      return { kind, tolerance, point, parts: readParts(tokens) };
    }
    case 'Ed':
      return { kind, ...readEdge(tokens), parts: readParts(tokens) };
    case 'Fa': {
      tokens.word(); // whether the surface's own bounds are the face's
      const [tolerance, surface, location] = [tokens.number(), tokens.number(), tokens.number()];
      if (tokens.peek() === '2') tokens.numbers(2); // a mesh
      return { kind, tolerance, surface, location, parts: readParts(tokens) };
    }
    default:
      return { kind, parts: readParts(tokens) };
  }
}

/** Where the vertex lies on curves and surfaces: a parameter and a kind, then what depends on the kind. */
function skipPlacesOnCurves(tokens: Tokens): void {
  for (;;) {
    tokens.number();
    const kind = tokens.number();
    if (kind === 0) return;
    tokens.numbers(kind === 1 ? 2 : 3);
  }
}

function readEdge(tokens: Tokens) {
  const tolerance = tokens.number();
  tokens.numbers(3); // how well the curves agree, and whether the edge has a length
  let curve: { curve: number; location: number; range: Stretch } | null = null;
  const onSurfaces: CurveOnSurface[] = [];
  const readRange = (): Stretch => [tokens.number(), tokens.number()];
  for (let kind = tokens.number(); kind !== 0; kind = tokens.number()) {
    if (kind === 1) {
      const entry = { curve: tokens.number(), location: tokens.number(), range: readRange() };
      if (entry.curve > 0) curve = entry;
    } else if (kind === 2 || kind === 3) {
      const forward = tokens.number();
      // The smoothness across a seam follows without a blank, as in "4CN".
      const backward = kind === 3 ? Number.parseInt(tokens.word(), 10) : forward;
      const [surface, location] = [tokens.number(), tokens.number()];
      onSurfaces.push({ curve: forward, backward, surface, location, range: readRange() });
    } else if (kind === 4) {
      tokens.times(5, () => tokens.word()); // the smoothness between two faces
    } else {
      tokens.numbers(kind - 3); // polygons of a mesh
    }
  }
  return { tolerance, curve, onSurfaces };
}

function readParts(tokens: Tokens): ShapeUse[] {
  tokens.word(); // seven flags
  const parts: ShapeUse[] = [];
  for (let word = tokens.word(); word !== '*'; word = tokens.word())
    parts.push(readUse(word, tokens));
  return parts;
}

/** A sign and a number, such as "+13", then a location. Inner items have the letter "i" or "e" for a sign. */
function readUse(word: string, tokens: Tokens): ShapeUse {
  const sign = word[0]!;
  return {
    node: Number(word.slice(1)),
    isBorder: '+-'.includes(sign),
    forward: sign !== '-',
    location: tokens.number(),
  };
}
