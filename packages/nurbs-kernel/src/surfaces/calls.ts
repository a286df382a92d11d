import type { SurfaceCalls } from '../contract.ts';
import type { Kernel } from '../objects.ts';
import { closestOnSurface } from './closest.ts';
import { nurbsSurfaceOf } from './nurbs-form.ts';
import { surfaceRecordOf } from './record.ts';

type Calls = Pick<SurfaceCalls, 'delete_surface' | 'surface_data' | 'surface_closest_point'>;

export function surfaceCalls({ surfaces }: Kernel): Calls {
  return {
    delete_surface: (id) => void surfaces.delete(id),
    surface_data: ((id: number, nurbs = false) => {
      const surface = surfaces.get(id);
      if (!nurbs) return surfaceRecordOf(surface);
      return { kind: surface.kind, ...nurbsSurfaceOf(surface) };
    }) as SurfaceCalls['surface_data'],
    surface_closest_point(id, target) {
      const { point, u, v, distance } = closestOnSurface(surfaces.get(id), target);
      return [point, [[u, v]], distance];
    },
  };
}
