import type { ShapeAppearance } from '@zorlen/gltf/shape-scene';
import type { TopoDS_Shape } from 'replicad-opencascadejs';

/** A shape where it stands, with what a STEP file tells of it. */
export interface StepSolid extends ShapeAppearance {
  readonly name: string;
  readonly shape: TopoDS_Shape;
  /** Grams per cubic centimetre. */
  readonly density?: number | undefined;
  readonly interfaces?: readonly ResolvedInterface[] | undefined;
  /** Tells apart what equal calls of a model gave. Absent where each call gives a solid of its own. */
  readonly origin?: number | undefined;
}

type Triple = readonly [x: number, y: number, z: number];

/** A face or a frame of a shape that the model has named. */
export type ResolvedInterface =
  | {
      readonly kind: 'face' | 'axis';
      readonly name: string;
      /** The face's place among the shape's distinct faces, in the order in which OpenCascade explores them. */
      readonly faceIndex: number;
    }
  | {
      readonly kind: 'datum';
      readonly name: string;
      readonly origin: Triple;
      readonly xAxis: Triple;
      readonly zAxis: Triple;
    };
