import type { ShellRecord } from '@zorlen/nurbs-kernel';
import type { _Body } from './body.ts';
import { ext, k } from '../kernel/module.ts';

/** The shells that bound a body, and for each of its faces the cells that it bounds. */
export type BodyShells = readonly [
  shells: readonly ShellRecord[],
  cellsOfFaces: readonly (readonly number[])[],
];

export function _shellsOf(body: _Body): BodyShells {
  const handle = body._h;
  if (!handle.shells) {
    const shells = ext.brep_shells(handle.brep);
    const cells = Array.from({ length: k.brep_face_count(handle.brep) }, () => new Set<number>());
    for (const shell of shells) {
      if (shell.kind !== 'cell') continue;
      for (const face of shell.faces) cells[face]!.add(shell.cell);
    }
    handle.shells = [shells, cells.map((numbers) => [...numbers].toSorted((a, b) => a - b))];
  }
  return handle.shells;
}
