import type {
  OpenCascadeInstance as Bindings,
  TopAbs_Orientation,
  TopAbs_ShapeEnum,
  TopoDS_Shape,
} from 'replicad-opencascadejs';
import type { ShapeEdges } from './shape-edges.ts';
import type { ShapeFaces } from './shape-faces.ts';

export type { Bindings };

/** A loaded build of OpenCascade: its classes, its packages of static functions and its in-memory files. */
export type OpenCascadeInstance = Bindings & NativeExtensions;

/** What not every build has. Where something is missing, `addExtensions` puts a stand-in of the same name. */
export interface NativeExtensions {
  readonly TopExp: {
    /** Adds the subshapes of one kind in the order in which OpenCascade explores them. */
    MapShapes(shape: TopoDS_Shape, kind: TopAbs_ShapeEnum, map: IndexedShapeMap): void;
  };
  readonly TopTools_IndexedMapOfShape: new () => IndexedShapeMap;
  /** Format versions that `BinTools.Write` takes. */
  readonly BinTools_FormatVersion: { readonly BinTools_FormatVersion_CURRENT: unknown };
  readonly ReplicadShapeIdentity: {
    Inspect(shape: TopoDS_Shape): ShapeIdentityData;
    /** Lets go of the solid behind a partner key. When it is inspected again, it gets another key. */
    Forget(partnerKey: string): void;
  };
  /** Meshes shapes in their own frame, without their top-level location. Angles are radians. */
  readonly ReplicadPrototypeMeshExtractor: {
    ExtractFaces(
      shape: TopoDS_Shape,
      linearTolerance: number,
      angularTolerance: number,
    ): ShapeFaces;
    /** Takes the lines from the mesh that `ExtractFaces` has left on the shape for the same tolerances. */
    ExtractEdges(
      shape: TopoDS_Shape,
      linearTolerance: number,
      angularTolerance: number,
    ): ShapeEdges;
  };
}

/** A set of shapes that numbers them from 1. Shapes that differ only in their orientation are one. */
export interface IndexedShapeMap extends Disposable {
  Extent(): number;
  Contains(shape: TopoDS_Shape): boolean;
  /** Gives the shape's number, be it new or known. */
  Add(shape: TopoDS_Shape): number;
  /** Gives 0 for a shape that isn't there. */
  FindIndex(shape: TopoDS_Shape): number;
  /** Gives a shape that goes on belonging to the map. */
  FindKey(index: number): TopoDS_Shape;
  delete(): void;
}

export interface ShapeIdentityData {
  /** A text that is equal for shapes that are the same solid, wherever they are placed. */
  readonly prototypeHash: string;
  /** Names that solid until it is forgotten, and never another one. Empty for a null shape. */
  readonly partnerKey: string;
  readonly orientation: TopAbs_Orientation;
  /** The four rows of the top-level location. */
  readonly matrix: readonly number[];
  /** The determinant of the location's linear part: negative for a mirrored shape. */
  readonly determinant: number;
  /** Whether the mesh of the solid in its own frame, once placed, is the mesh of the shape. */
  readonly canPrototypeMesh: boolean;
}

/** Makes an instance of one build. */
export type BindingsFactory = (options?: InstanceOptions) => Promise<Bindings>;

/** What the module that loads a build is given: a type alias, since interfaces are no records. */
export type InstanceOptions = {
  /** How many threads a multi-threaded build works with. */
  readonly threadCount?: number;
  instantiateWasm?(
    imports: WebAssembly.Imports,
    done: (instance: WebAssembly.Instance, module: WebAssembly.Module) => void,
  ): object;
  /** Take what the build writes, line by line. */
  print?(line: string): void;
  printErr?(line: string): void;
};
