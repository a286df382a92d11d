import {
  adopt,
  extractShapeEdges,
  extractShapeFaces,
  type MeshTolerances,
} from '@zorlen/opencascade';
import type { Vector } from '@zorlen/kinematics/vectors';
import type { Native, OpenCascadeInstance, Shape } from './native-types.ts';
import { readCoordinates } from './native-values.ts';
import { ShapeMap } from './shape-map.ts';
import { exploredShapes } from './subshapes.ts';

type ShapeFaces = ReturnType<typeof extractShapeFaces>;
type ShapeEdges = ReturnType<typeof extractShapeEdges>;

/** Shells, their faces, their loops, and the loops' edges by their numbers within the shape. */
export type ShapeTopology = readonly (readonly (readonly (readonly number[])[])[])[];

export interface ShapeBounds {
  readonly min: Vector;
  readonly max: Vector;
}

/** What the engine measures, checks and meshes with OpenCascade. */
export interface NativeHelpers {
  /** Meshes the shape in its own frame. */
  mesh(shape: Shape, tolerances: MeshTolerances): ShapeFaces;
  /** The edges on the mesh that `mesh` has left for the same tolerances. */
  edges(shape: Shape, tolerances: MeshTolerances): ShapeEdges;
  topology(shape: Shape): ShapeTopology;
  volume(shape: Shape): number;
  area(shape: Shape): number;
  length(edge: Shape): number;
  centerOfMass(shape: Shape): Vector;
  /** The middle of a face. */
  centroid(face: Shape): Vector;
  isValid(shape: Shape): boolean;
  /** Whether nothing is left of a body. */
  isEmpty(shape: Shape): boolean;
  /** Undefined for a shape without a size. */
  bounds(shape: Shape): ShapeBounds | undefined;
  distance(a: Shape, b: Shape): number;
}

const helpers = new WeakMap<OpenCascadeInstance, NativeHelpers>();

export function helpersFor(oc: OpenCascadeInstance): NativeHelpers {
  return helpers.getOrInsertComputed(oc, () => createHelpers(oc));
}

function createHelpers(oc: OpenCascadeInstance): NativeHelpers {
  // These objects are kept for good: deleted ones leave what they found in native memory.
  const someShape = new oc.BRepPrimAPI_MakeBox(1, 1, 1).Shape();
  const analyzer = adopt(new oc.BRepCheck_Analyzer(someShape, true, false, false));
  const nearest = adopt(new oc.BRepExtrema_DistShapeShape());
  const range = adopt(new oc.Message_ProgressRange());

  type Measure = (shape: Shape, properties: Native<'GProp_GProps'>) => void;
  function measure(shape: Shape, add: Measure): Native<'GProp_GProps'> {
    const properties = new oc.GProp_GProps();
    add(shape, properties);
    return properties;
  }
  const inSpace: Measure = (shape, properties) =>
    oc.BRepGProp.VolumeProperties(shape, properties, false, false, false);

  const onSurface: Measure = (shape, properties) =>
    oc.BRepGProp.SurfaceProperties(shape, properties, false, false);

  return {
    mesh: (shape, tolerances) => extractShapeFaces(oc, shape, tolerances),
    edges: (shape, tolerances) => extractShapeEdges(oc, shape, tolerances),
    topology: (shape) => topologyOf(oc, shape),
    volume: (shape) => measure(shape, inSpace).Mass(),
    area: (shape) => measure(shape, onSurface).Mass(),
    centroid: (face) => readCoordinates(measure(face, onSurface).CentreOfMass()),
    length: (edge) =>
      measure(edge, (line, properties) =>
        oc.BRepGProp.LinearProperties(line, properties, false, false),
      ).Mass(),
    centerOfMass: (shape) => readCoordinates(measure(shape, inSpace).CentreOfMass()),
    isValid(shape) {
      analyzer.Init(shape, true);
      return analyzer.IsValid();
    },
    isEmpty: (shape) => shape.IsNull() || shape.NbChildren() === 0,
    bounds(shape) {
      const box = new oc.Bnd_Box();
      oc.BRepBndLib.AddOptimal(shape, box, false, false);
      if (box.IsVoid()) return undefined;
      return { min: readCoordinates(box.CornerMin()), max: readCoordinates(box.CornerMax()) };
    },
    distance(a, b) {
      nearest.LoadS1(a);
      nearest.LoadS2(b);
      if (!nearest.Perform(range)) throw new Error('The distance of two shapes has no result.');
      return nearest.Value();
    },
  };
}

function topologyOf(oc: OpenCascadeInstance, shape: Shape): ShapeTopology {
  const numbers = new ShapeMap<Shape, number>(oc);
  const loopsOf = (face: Shape) =>
    exploredShapes(oc, face, 'TopAbs_WIRE').map((wire) =>
      exploredShapes(oc, wire, 'TopAbs_EDGE').map((edge) =>
        numbers.getOrInsertComputed(edge, () => numbers.size),
      ),
    );
  const explorer = new oc.TopExp_Explorer(shape, 'TopAbs_FACE', 'TopAbs_SHELL');
  // Faces are numbered as they are explored, and loose ones may lie between shells.
  const shells = explorer.More() ? [shape] : exploredShapes(oc, shape, 'TopAbs_SHELL');
  return shells.map((shell) => exploredShapes(oc, shell, 'TopAbs_FACE').map(loopsOf));
}
