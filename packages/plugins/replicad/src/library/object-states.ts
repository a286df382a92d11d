import { writeBrep, type OpenCascadeInstance } from '@zorlen/opencascade';
import type {
  CompoundSketch,
  Curve2D,
  Drawing,
  Edge,
  Face,
  Plane,
  Shape2D,
  Sketch,
  Sketches,
  Vector,
} from 'replicad';
import { outlinesOf } from './drawing-state.ts';
import type { ReplicadLibrary } from './replicad-library.ts';

/** Pens that draw curves. The library declares what they hold as protected. */
export interface CurvePen {
  readonly pendingCurves: readonly Curve2D[];
}

export interface FacePen extends CurvePen {
  readonly face: Face;
}

/** Draws edges in space. */
export interface EdgePen {
  readonly plane: Plane;
  readonly pointer: Vector;
  readonly firstPoint: Vector;
  readonly pendingEdges: readonly Edge[];
  readonly _mirrorWire: boolean;
}

/** Tells all that an operation takes from its receiver: equal states give equal results. */
export function createStates(library: ReplicadLibrary) {
  const { Drawing, Blueprint, Sketch } = library;

  const ofOutlines = (outlines: Shape2D): unknown => outlines && new Drawing(outlines).serialize();
  const ofCurvePen = ({ pendingCurves }: CurvePen) => ofOutlines(new Blueprint([...pendingCurves]));

  return {
    ofOutlines,
    /** A drawing's state has its box, from which it is scaled: a model may have added others to that of its curves. */
    ofDrawing(drawing: Drawing) {
      const outlines = outlinesOf(drawing);
      return outlines && [ofOutlines(outlines), outlines.boundingBox.bounds];
    },
    ofCurvePen,
    ofFacePen: (pen: FacePen) => [pen.face, ofCurvePen(pen)],

    ofEdgePen({ pendingEdges, ...pen }: EdgePen) {
      const edges = library.makeCompound(pendingEdges.map((edge) => edge.clone()));
      const bytes = writeBrep(library.getOC() as OpenCascadeInstance, edges.wrapped);
      return { ...pen, edges: bytes ?? pendingEdges };
    },

    ofSketch: function ofSketch(sketch: Sketch | CompoundSketch | Sketches): unknown {
      if (!(sketch instanceof Sketch)) return sketch.sketches.map(ofSketch);
      const { wire, defaultOrigin, defaultDirection, baseFace } = sketch;
      return { wire, defaultOrigin, defaultDirection, baseFace };
    },
  };
}
