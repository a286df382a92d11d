import type { NativeObject } from '@zorlen/opencascade';
import type { AnyShape } from 'replicad';
import type { ReplicadLibrary } from '../replicad-library.ts';
import { addCurvesAroundHoles } from '../subshapes.ts';
import { combineLocally, readSolid, type Combine, type KnownSolid } from './combine-locally.ts';
import type { TopoDS_Shape } from './solid-faces.ts';

/** What is known of the result of an operation. */
interface Memory {
  /** A copy, since models can turn the shape inside out. */
  readonly shape: TopoDS_Shape;
  readonly solid?: KnownSolid;
  /** How many local operations have failed since the last one that didn't. */
  readonly failures: number;
  /** How many operations to wait until the next try. */
  readonly pause: number;
}

/** Solids whose faces have fewer are combined as quickly as a whole. */
const MIN_WIRES = 9;

/**
 * Cuts and joins solids with many holes or posts more quickly. OpenCascade looks at all holes of a face for each new one,
 * so the hundredth hole of a plate takes five times as long as the tenth. Here it is shown only those in the tool's reach.
 * The result is the same solid with its faces and edges in the same order, since models choose some by number. Only
 * where the solid was moved before, some wires hold the move that their edges would hold, so that the bytes differ.
 */
export function createLocalBooleans(library: ReplicadLibrary) {
  const memories = new WeakMap<AnyShape, Memory>();

  function recall(shape: AnyShape): Memory | undefined {
    const memory = memories.get(shape);
    const isGone = (memory?.shape as NativeObject | undefined)?.isDeleted?.(); // with an earlier build
    return memory && !isGone && memory.shape.IsEqual(shape.wrapped) ? memory : undefined;
  }

  return (shape: AnyShape, tool: TopoDS_Shape, combine: Combine): AnyShape => {
    const memory = recall(shape);
    let { failures, pause } = memory ?? { failures: 0, pause: 0 };
    if (memory && pause === 0) {
      const solid = tryLocally(library, memory, tool, combine);
      if (solid) {
        const result = library.cast(solid.shape);
        memories.set(result, { shape: solid.shape, solid, failures: 0, pause: 0 });
        return result;
      }
      failures += 1;
      pause = 2 ** failures; // so that a model for which it never works is hardly slower
    }

    using combined = combine(shape.wrapped);
    const mostWires = addCurvesAroundHoles(library, combined.shape, [shape.wrapped, tool]);
    const result = library.cast(combined.shape);
    if (!combined.isSimplified && mostWires >= MIN_WIRES) {
      const copy = result.wrapped.Oriented(result.wrapped.Orientation());
      memories.set(result, { shape: copy, failures, pause: Math.max(0, pause - 1) });
    }
    return result;
  };
}

function tryLocally(
  library: ReplicadLibrary,
  memory: Memory,
  tool: TopoDS_Shape,
  combine: Combine,
): KnownSolid | undefined {
  try {
    const solid = memory.solid ?? readSolid(library, memory.shape);
    return solid && combineLocally(library, solid, tool, combine);
  } catch {
    return undefined; // if the shape or the tool is at fault, the operation on the whole tells
  }
}
