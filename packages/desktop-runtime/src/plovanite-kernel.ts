import { openDiagnosticsLog } from '@zorlen/diagnostics-log';
import {
  createPlovaniteKernel,
  plovaniteIdentity,
  type PlovaniteEngineBackend,
} from '@zorlen/plovanite-plugin';

/** The kernel of OpenSCAD models, with the engine that the desktop runs. */
export const desktopPlovaniteKernel = createPlovaniteKernel(loadBackend);

async function loadBackend(): Promise<PlovaniteEngineBackend> {
  const { OpenScadEngine } = await import('@zorlen/openscad');
  const engine = new OpenScadEngine({
    '3mf': async () => (await import('@zorlen/assimp-plugin/3mf-solids')).read3mfSolids,
  });
  await recordEngine(engine);
  return engine;
}

let isRecorded = false;

/** Writes once for each process which engine it runs, for whoever reads the log of a failure. */
async function recordEngine({ backend }: PlovaniteEngineBackend): Promise<void> {
  const directory = process.env['QIV_DESKTOP_LOG_DIR'];
  if (!directory || isRecorded) return;
  isRecorded = true; // a log that can't be written isn't tried again
  try {
    const log = openDiagnosticsLog({ directory, producer: 'kernel' });
    const { id: kernelId, version } = plovaniteIdentity;
    log?.log('info', 'kernel.engine', { kernelId, version, backend, versions: process.versions });
    await log?.flush();
  } catch (error) {
    console.error('[kernel] engine diagnostics failed', error);
  }
}
