import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import type { BooleanKind } from './contradictions.ts';
import { recallVolume } from './known-volumes.ts';
import { measureVolume, measureVolumeClosely } from './measures.ts';

interface Combination {
  readonly kind: BooleanKind;
  readonly part: TopoDS_Shape;
  readonly tools: readonly TopoDS_Shape[];
}

/** What is known of a result after it was looked at. */
export interface Possibility {
  readonly isPossible: boolean;
  readonly volume?: number | undefined;
}

/**
 * Tells whether these solids can have given the result. A union has at least the largest of them and at most all of them,
 * a cut nothing more than the part, and none of them opens what was closed. OpenCascade may turn one of two solids that
 * touch along a line inside out, or lose a face, and doesn't tell.
 */
export function testPossibility(
  oc: OpenCascadeInstance,
  combination: Combination,
  result: TopoDS_Shape,
  isCertain = false,
): Possibility {
  const operands = [combination.part, ...combination.tools];
  if (!isClosed(oc, result) && operands.every((operand) => isClosed(oc, operand))) {
    return { isPossible: false };
  }
  // Of a thousand cuts whose edges looked right, all were. The volume takes a tenth of the time of one more bore in a plate.
  if (isCertain && combination.kind !== 'fuse') return { isPossible: true };
  const test = (volumeOf: (shape: TopoDS_Shape) => number): Possibility => {
    const volumes = operands.map((operand) =>
      Array.from(exploreShapes(oc, operand, 'TopAbs_SOLID'), volumeOf),
    );
    // Volumes tell nothing of faces, nor of solids that are inside out.
    if (volumes.some((some) => some.length === 0 || some.some((one) => one <= 0))) {
      return { isPossible: true };
    }
    const [least, most] = possibleVolumes(combination.kind, volumes);
    const tolerance = VOLUME_TOLERANCE * volumes.flat().reduce(add);
    const volume = volumeOf(result);
    return { isPossible: volume > least - tolerance && volume < most + tolerance, volume };
  };
  const quick = test((shape) => recallVolume(oc, shape) ?? measureVolume(oc, shape).size);
  return quick.isPossible ? quick : test((shape) => measureVolumeClosely(oc, shape).size);
}

/** Of all volumes together. OpenCascade's are this exact, unless there are free forms. */
const VOLUME_TOLERANCE = 1e-6;

/** Solids of one operand may overlap, so that it has less than all of them. */
function possibleVolumes(
  kind: BooleanKind,
  volumes: readonly (readonly number[])[],
): readonly [least: number, most: number] {
  const [part, ...tools] = volumes.map((some) => some.reduce(add));
  const allTools = tools.reduce(add, 0);
  switch (kind) {
    case 'fuse':
      return [Math.max(...volumes.flat()), part! + allTools];
    case 'cut':
      return [Math.max(...volumes[0]!) - allTools, part!];
    case 'common':
      return [0, Math.min(part!, allTools)];
  }
}

const add = (a: number, b: number) => a + b;

function isClosed(oc: OpenCascadeInstance, shape: TopoDS_Shape): boolean {
  return exploreShapes(oc, shape, 'TopAbs_SHELL').every((shell) => oc.BRep_Tool.IsClosed(shell));
}
