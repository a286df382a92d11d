import type { TessellationRequest } from '@zorlen/runtime';
import type { OfflineEngine } from '../offline-engine.ts';
import { exportScene } from '../export/export-scene.ts';
import type { Answer, Command, CommandHandlers } from './command-types.ts';

/** The command has no field of its own for how finely it meshes. */
export type MeshedExport = Command<'export'> & { readonly tessellation?: TessellationRequest };

/** Writes files of what is visible. */
export function exportCommands({ oc, scene }: OfflineEngine): CommandHandlers {
  const files = (_id: string, command: MeshedExport | Command<'export3d'>) => {
    const { format, tessellation } = command as MeshedExport;
    // The command's declared answer holds texts. The library reads bytes, as its session sends them.
    const solids = scene.visibleSolids().map((solid) => ({
      id: scene.knownIdOf(solid),
      shape: solid.shape,
      ...(solid.look && { look: solid.look }),
    }));
    const exported: unknown = { files: exportScene(oc, solids, format, tessellation) };
    return exported as Answer<'export'>;
  };
  return { export: files, export3d: files };
}
