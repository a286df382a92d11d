import type { NativeObject } from '@zorlen/opencascade';
import type { AnyShape } from 'replicad';
import type { ReplicadLibrary } from '../load-library.ts';
import { addCurvesAroundHoles } from '../subshapes.ts';
import { cutLocally, readSolid, type CutResult, type KnownSolid } from './local-cut.ts';
import type { TopoDS_Shape } from './solid-faces.ts';

/** What is known of a shape that a cut gave. */
interface Memory {
  /** A copy, since models can turn the shape inside out. */
  readonly shape: TopoDS_Shape;
  readonly solid?: KnownSolid;
  /** How many local cuts have failed since the last one that didn't. */
  readonly failures: number;
  /** How many cuts to wait until the next try. */
  readonly pause: number;
}

/** Solids whose faces have fewer are cut as quickly in the plain way. */
const MIN_WIRES = 9;

/**
 * Makes the cuts of a solid with many holes quicker. OpenCascade looks at all holes of a face for each new one, so the
 * hundredth hole of a plate takes five times as long as the tenth. Here it is shown only those in the tool's reach. The
 * result is the same to the last byte, also in the order of its faces and edges, since models choose some by number.
 */
export function createLocalCuts(library: ReplicadLibrary) {
  const memories = new WeakMap<AnyShape, Memory>();

  function recall(shape: AnyShape): Memory | undefined {
    const memory = memories.get(shape);
    const isGone = (memory?.shape as NativeObject | undefined)?.isDeleted?.(); // with an earlier build
    return memory && !isGone && memory.shape.IsEqual(shape.wrapped) ? memory : undefined;
  }

  return function cut(
    shape: AnyShape,
    tool: TopoDS_Shape,
    cutPlainly: (shape: TopoDS_Shape) => CutResult,
  ): AnyShape {
    const memory = recall(shape);
    let { failures, pause } = memory ?? { failures: 0, pause: 0 };
    if (memory && pause === 0) {
      const solid = tryToCutLocally(library, memory, tool, cutPlainly);
      if (solid) {
        const result = library.cast(solid.shape);
        memories.set(result, { shape: solid.shape, solid, failures: 0, pause: 0 });
        return result;
      }
      failures += 1;
      pause = 2 ** failures; // so that a model without use for local cuts is hardly slower
    }

    using cutShape = cutPlainly(shape.wrapped);
    const mostWires = addCurvesAroundHoles(library, cutShape.shape, [shape.wrapped, tool]);
    const result = library.cast(cutShape.shape);
    if (!cutShape.isSimplified && mostWires >= MIN_WIRES) {
      const copy = result.wrapped.Oriented(result.wrapped.Orientation());
      memories.set(result, { shape: copy, failures, pause: Math.max(0, pause - 1) });
    }
    return result;
  };
}

function tryToCutLocally(
  library: ReplicadLibrary,
  memory: Memory,
  tool: TopoDS_Shape,
  cut: (shape: TopoDS_Shape) => CutResult,
): KnownSolid | undefined {
  try {
    const solid = memory.solid ?? readSolid(library, memory.shape);
    return solid && cutLocally(library, solid, tool, cut);
  } catch {
    return undefined; // if the shape or the tool is at fault, the plain cut tells
  }
}
