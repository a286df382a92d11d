import type { SceneSettings } from '../../wire/engine-connection.ts';
import type { OfflineEngine } from '../offline-engine.ts';
import { exportScene } from '../export/export-scene.ts';
import type { Answer, Command, CommandHandlers } from './command-types.ts';

/** The command as the kernel gives it, and not the language library. */
export type LocalExport = Command<'export'> & { readonly settings?: SceneSettings };

/** Writes files of what is visible. */
export function exportCommands({ oc, scene }: OfflineEngine): CommandHandlers {
  const files = (_id: string, command: LocalExport | Command<'export3d'>) => {
    const { format, settings } = command as LocalExport;
    // The command's declared answer holds texts. The library reads bytes, as its session sends them.
    const solids = scene.visibleSolids().map((solid) => ({
      id: scene.knownIdOf(solid),
      shape: solid.shape,
      ...(solid.look && { look: solid.look }),
    }));
    const exported: unknown = { files: exportScene(oc, solids, format, settings) };
    return exported as Answer<'export'>;
  };
  return { export: files, export3d: files };
}
