import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { AnyShape, Face, FaceFinder, Point, SurfaceType, Vector } from 'replicad';
import type { TopoDS_Face, TopoDS_Shape } from 'replicad-opencascadejs';
import type { ReplicadContext } from '../context.ts';
import type { ReplicadLibrary } from '../library/load-library.ts';

/** What the interfaces of one shape are looked for with. */
export interface EntryFaceQueries {
  createFinder(): FaceFinder;
  /** The shape's distinct faces in the order in which OpenCascade explores them. */
  listFaces(): readonly Face[];
}

/** Lets many finders look at the faces of one shape. */
export function createEntryFaceQueries(
  { wrapped }: AnyShape,
  { openCascade, replicadLibrary }: Pick<ReplicadContext, 'openCascade' | 'replicadLibrary'>,
): EntryFaceQueries {
  const { LazyNormalFaceFinder, MeasuredFace } = classes.getOrInsertComputed(
    replicadLibrary,
    extendLibrary,
  );
  let faces: readonly Face[] | undefined;
  return {
    createFinder: () => new LazyNormalFaceFinder(),
    listFaces: () =>
      (faces ??= listDistinctFaces(openCascade, wrapped).map((face) => new MeasuredFace(face))),
  };
}

const classes = new WeakMap<ReplicadLibrary, ReturnType<typeof extendLibrary>>();

function extendLibrary({ FaceFinder, Face, Vector }: ReplicadLibrary) {
  /** Asks for a face's normal only when one of its filters does. */
  class LazyNormalFaceFinder extends FaceFinder {
    override shouldKeep(element: Face): boolean {
      const candidate = {
        element,
        get normal() {
          return element.normalAt();
        },
      };
      return this.filters.every((filter) => filter(candidate));
    }
  }

  /** Measures itself once. Whoever gets a vector may change or delete it. */
  class MeasuredFace extends Face {
    #type: SurfaceType | undefined;
    #center: Vector | undefined;
    #normal: Vector | undefined;

    override get geomType(): SurfaceType {
      return (this.#type ??= super.geomType);
    }

    override get center(): Vector {
      return new Vector((this.#center ??= super.center));
    }

    override normalAt(place?: Point): Vector {
      if (place) return super.normalAt(place);
      return new Vector((this.#normal ??= super.normalAt()));
    }
  }

  return { LazyNormalFaceFinder, MeasuredFace };
}

/** The numbering behind the face indices of interfaces. The caller owns the faces. */
export function listDistinctFaces(oc: OpenCascadeInstance, shape: TopoDS_Shape): TopoDS_Face[] {
  using faces = new oc.TopTools_IndexedMapOfShape();
  oc.TopExp.MapShapes(shape, oc.TopAbs_ShapeEnum.TopAbs_FACE, faces);
  return Array.from({ length: faces.Extent() }, (_, index) =>
    oc.TopoDS.Face(faces.FindKey(index + 1)),
  );
}
