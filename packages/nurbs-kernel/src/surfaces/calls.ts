/*
 * Answers the calls on stored surfaces: each looks its surface up by id in the kernel's `surfaces`
 * and leaves the description or the search to the geometry code. Nothing but that store is kept
 * between calls.
 */
import type {
  NurbsSurfaceRecord,
  Point,
  SurfaceId,
  SurfaceKind,
  SurfaceRecord,
  UV,
} from '../records.ts';
import type { Kernel } from '../objects.ts';
import { closestOnSurface } from './closest.ts';
import { nurbsSurfaceOf } from './nurbs-form.ts';
import { surfaceRecordOf } from './record.ts';

export interface SurfaceCalls {
  delete_surface(surface: SurfaceId): void;
  /** With `nurbs`, the exact NURBS form: without poles where there is none. */
  surface_data(
    surface: SurfaceId,
    nurbs: true,
  ): Partial<NurbsSurfaceRecord> & { kind: SurfaceKind };
  surface_data(surface: SurfaceId, nurbs?: boolean): SurfaceRecord;
  surface_closest_point(
    surface: SurfaceId,
    point: Point,
  ): readonly [point: Point, parameters: readonly UV[], distance: number];
}

export function surfaceCalls({ surfaces }: Kernel): SurfaceCalls {
  return {
    delete_surface: (id) => void surfaces.delete(id),
    surface_data: ((id: number, nurbs = false) => {
      const surface = surfaces.get(id);
      if (!nurbs) return surfaceRecordOf(surface);
      // The kind comes from the stored surface, so the answer carries it even where there is no
      // NURBS form to spread.
      return { kind: surface.kind, ...nurbsSurfaceOf(surface) };
    }) as SurfaceCalls['surface_data'],
    surface_closest_point(id, target) {
      const { point, u, v, distance } = closestOnSurface(surfaces.get(id), target);
      // The list holds exactly one pair, even where several places are equally near.
      return [point, [[u, v]], distance];
    },
  };
}
