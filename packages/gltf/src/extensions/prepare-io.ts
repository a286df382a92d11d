import { Logger, VertexLayout, type PlatformIO } from '@gltf-transform/core';
import { ALL_EXTENSIONS } from '@gltf-transform/extensions';
import { registerQivGltfExtensions } from './register.ts';

/** Lets a reader and writer of glTF documents keep all that they hold, and write what every reader takes. */
export function prepareGltfIo<Io extends PlatformIO>(io: Io): Io {
  registerQivGltfExtensions(io)
    .registerExtensions(ALL_EXTENSIONS)
    .setVertexLayout(VertexLayout.SEPARATE)
    // It warns of what is no fault of the model, and what nobody could mend.
    .setLogger(new Logger(Logger.Verbosity.SILENT));
  const writeJson = io.writeJSON.bind(io);
  io.writeJSON = async (...request) => {
    const written = await writeJson(...request);
    const scenes: { nodes?: number[] }[] = written.json.scenes ?? [];
    for (const scene of scenes) {
      if (scene.nodes?.length === 0) delete scene.nodes; // glTF allows no empty list
    }
    return written;
  };
  return io;
}
