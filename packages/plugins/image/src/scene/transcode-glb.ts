/*
 * Turns one GLB into a picture for each view that the settings ask for. The declared sizes in the
 * file's JSON are checked before the document is read; then the scene is built once, in the frame
 * of the settings' world, and cut where there are section planes. The views share that scene and
 * the rasterizer and are rendered and encoded one after another. Errors from these steps end up in
 * a failure result, so callers look at the result.
 */
import type { GLTF } from '@gltf-transform/core';
import { imageFormats } from '@zorlen/core/images';
import { readGlbJson } from '@zorlen/gltf';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import {
  createKernelSuccess,
  type ExportFile,
  type RenderImageSettings,
  type TranscodeRequest,
  type TranscodeResult,
  type TranscoderImplementation,
} from '@zorlen/runtime';
import { encodePicture, type PictureFormat } from '../encode-picture.ts';
import type { RasterCodecs } from '../raster/codecs.ts';
import { loadRasterizer } from '../rasterizer.ts';
import { RenderError, renderFailure } from '../render-error.ts';
import { readScene } from './read-scene.ts';
import { metresIn, renderView, viewsOf } from './render-views.ts';
import { cutScene } from './sections.ts';

type Services = Parameters<TranscoderImplementation['transcode']>[1];

/** Whatever is wrong with the model is a result, not a throw. */
export async function transcodeGlb(
  { to, files, options }: TranscodeRequest,
  { logger, signal }: Pick<Services, 'logger' | 'signal'>,
  codecs: Pick<RasterCodecs, 'encodePng' | 'encodeWebp'>,
): Promise<TranscodeResult> {
  // Both an empty list and a second file end here, before any work: two files give "received 2".
  const [file, ...others] = files;
  if (!file || others.length > 0) {
    const message = `GLB transcoding expected exactly one source artifact, received ${files.length}`;
    return renderFailure(new RenderError('parse', message));
  }
  logger.log(`Rendering GLB → ${to}`);
  try {
    const format = to as PictureFormat;
    const settings = options as unknown as RenderImageSettings;
    const scene = await loadScene(file.bytes, settings);
    const rasterizer = await loadRasterizer();
    const pictures: ExportFile[] = [];
    for (const view of viewsOf(settings)) {
      // Stands inside the loop, so an abort during one view's encoding stops the work before the
      // next view is rendered. It throws into the catch below like any other error, and the
      // pictures made so far are dropped.
      signal.throwIfAborted();
      const image = renderView(scene, view, settings, rasterizer);
      pictures.push({
        name: `${view.id}.${format}`,
        mimeType: imageFormats[format].mediaType,
        // Waiting for the codecs lets the host hear that nobody wants the other views any more.
        bytes: await encodePicture(codecs, image, format, settings.quality),
      });
    }
    return createKernelSuccess(pictures);
  } catch (error) {
    return renderFailure(error);
  }
}

async function loadScene(bytes: Uint8Array, settings: RenderImageSettings) {
  // Has to come before readGltfDocument, which allocates what the accessors declare.
  assertReadable(readGlbJson(bytes));
  const { world, sections } = settings;
  const frame = { ...world, metersPerUnit: metresIn[world.unit] };
  const scene = readScene(await readGltfDocument(bytes), frame, settings);
  // Missing sections and an empty list of planes both leave the scene whole.
  return sections && sections.planes.length > 0 ? cutScene(scene, sections.planes) : scene;
}

const MAX_ACCESSOR_COUNT = 64_000_000; // 21 million triangles
const MAX_ACCESSOR_VALUES = 256_000_000; // a gigabyte

/** A few bytes can declare arrays of any length, which the reader would allocate. */
function assertReadable({ accessors = [] }: GLTF.IGLTF): void {
  // The sum is needed beside the limit for each accessor: a single MAT4 accessor with the allowed
  // count of 64,000,000 declares 1,024,000,000 values, four times the total limit.
  let values = 0;
  for (const [index, { count, type }] of accessors.entries()) {
    if (count > MAX_ACCESSOR_COUNT) {
      const message = `GLB accessor ${index} has a count of ${count}, above the limit of ${MAX_ACCESSOR_COUNT}`;
      throw new RenderError('parse', message);
    }
    // A VEC3 accessor with a count of 1,000 adds 3,000, whatever the width of its numbers in
    // bytes.
    values += count * componentsOf[type];
  }
  if (values > MAX_ACCESSOR_VALUES) {
    const message = `GLB accessors declare ${values} values, above the limit of ${MAX_ACCESSOR_VALUES}`;
    throw new RenderError('parse', message);
  }
}

const componentsOf = { SCALAR: 1, VEC2: 2, VEC3: 3, VEC4: 4, MAT2: 4, MAT3: 9, MAT4: 16 } as const;
