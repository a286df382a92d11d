/*
 * Answers a capture request with pictures of a document's view, or with a refusal that says why
 * there are none. The document is evaluated first and its view read after that. A drawing goes
 * straight to the exporter, while a GLB is checked, posed, compared with the section and only then
 * rendered. Expected obstacles come back as refusal values. Thrown errors leave through the catch
 * around useDocument, which gives them to mapRuntimeError.
 */
import type { CaptureRequest, ImagesClient, RpcAnswer, RpcRefusal, RpcSuccess } from '@zorlen/chat';
import { assertRootedPath } from '@zorlen/core';
import { readGlbChunks } from '@zorlen/gltf';
import type { ExportFile } from '@zorlen/runtime';
import type { RuntimeClient, RuntimeDocument } from '@zorlen/runtime/client';
import { namedDirections } from '@zorlen/workbench';
import { glbBounds, isEmpty } from '../container/model-bounds.ts';
import { refusalOf, refusalOfEmpty } from '../issues.ts';
import { evaluatePoseRequest, type Pose } from '../mechanism/evaluate-pose-request.ts';
import { mechanismOfGlb, poseGlb } from '../mechanism/pose-glb.ts';
import type { RuntimeOptions } from '../runtime-options.ts';
import { useDocument } from '../use-document.ts';
import { captureMessage, withSectionGuidance } from './capture-message.ts';
import { buildOptions } from './capture-options.ts';
import { assertGlb, captureFormat, exportImage, requireImageFiles } from './export-image.ts';
import { savedCapture } from './saved-capture.ts';
import { emptySection } from './section-planes.ts';

/** Pixels of a side. A model looks at six pictures for the price of three large ones. */
const singleSize = 1024;
const angleSize = 768;

/** Takes pictures of a model without any window. */
export function createCaptureImages(options: RuntimeOptions): ImagesClient['captureImages'] {
  return async (request, { signal }) => {
    // This stands outside the try, so a path that fails the check throws its own error and never
    // reaches mapRuntimeError, which takes the checked path.
    const path = assertRootedPath(request.targetFile);
    const { parameters } = request;
    try {
      // The await matters: without it the promise would leave the try block unsettled, and a
      // rejected capture would pass by the catch below.
      return await useDocument(options, { path, parameters, signal }, (document, client) =>
        capture(client, document, request, signal),
      );
    } catch (error) {
      return options.mapRuntimeError(error, path);
    }
  };
}

async function capture(
  client: RuntimeClient,
  document: RuntimeDocument,
  request: CaptureRequest,
  signal: AbortSignal,
): Promise<RpcAnswer> {
  const rendered = await renderingOf(document, request, signal);
  // A refusal has a success field and a rendering has none, so the presence of the key tells them
  // apart, not its value.
  if ('success' in rendered) return rendered;
  const { view, artifact, sourceRevision } = rendered;
  // Holds on to the view, the instance and the source revision, so captureModel only has to supply
  // files and a message. Instance and angle are left out entirely when unset, rather than sent as
  // undefined.
  const answer = (images: readonly CapturedImage[], said: ReturnType<typeof captureMessage>) =>
    ({
      success: true,
      images: images.map(({ file, angle }) => ({
        view,
        ...(request.instance !== undefined && { instance: request.instance }),
        ...(angle !== undefined && { angle }),
        mimeType: file.mimeType,
        dataUrl: `data:${file.mimeType};base64,${Buffer.from(file.bytes).toString('base64')}`,
      })),
      ...said,
      ...(sourceRevision && { sourceRevision }),
    }) as unknown as RpcSuccess;

  if (artifact.mimeType === 'image/svg+xml') {
    // Refused instead of ignored: a plain picture would let the caller believe that the cut or the
    // pose had been applied.
    if (request.section || request.pose) {
      return refused(`The view ${view} is a drawing, which has no section and no pose.`);
    }
    const source = {
      drawing: artifact.content as string,
      options: { width: singleSize, height: singleSize },
    };
    const [file] = requireImageFiles(await exportImage(client, source, signal), 1);
    return answer([{ file: file! }], {});
  }
  // From here on the content is bytes. Whether they really are a GLB is checked at the start of
  // captureModel.
  if (!(artifact.content instanceof Uint8Array)) {
    return refused(`The view ${view} is ${artifact.mimeType}, of which no picture can be taken.`);
  }
  return captureModel(client, artifact.content, request, signal, answer);
}

interface CapturedImage {
  readonly file: ExportFile;
  readonly angle?: string | undefined;
}

async function captureModel(
  client: RuntimeClient,
  displayed: Uint8Array,
  request: CaptureRequest,
  signal: AbortSignal,
  answer: (images: CapturedImage[], said: ReturnType<typeof captureMessage>) => RpcAnswer,
): Promise<RpcAnswer> {
  assertGlb(displayed);
  const { section, mode, includeEdges, workbenchView } = request;
  const saved = workbenchView && savedCapture(workbenchView);
  // A saved view that can't be taken is refused here, before any work goes into posing and
  // rendering.
  if (saved?.status === 'refused') return refused(saved.message);
  const posed = poseOf(displayed, request.pose);
  if ('message' in posed) return refused(posed.message);

  // The bounds are those of the posed GLB, because a pose can move parts to the other side of the
  // cut. The result is undefined both without a section and when the cut leaves something.
  const emptied = section && emptySection(section, glbBounds(posed.glb));
  if (emptied !== undefined) return refused(emptied);

  // A saved view brings its own single camera, so it takes precedence over multi_angle. The size
  // and the number of expected files below follow from this same flag.
  const hasAngles = mode === 'multi_angle' && !saved;
  const source = {
    glb: posed.glb,
    options: buildOptions({
      size: hasAngles ? angleSize : singleSize,
      includeEdges,
      section,
      mode,
      workbench: saved?.workbench,
    }),
  };
  // Only the request's own section brings guidance with it. Without one, errors of the export pass
  // through unchanged.
  const files = await withSectionGuidance(section, () => exportImage(client, source, signal));
  const said = captureMessage({ section, pose: posed.pose, sentences: saved?.sentences });
  if (!hasAngles) {
    const [file] = requireImageFiles(files, 1);
    return answer([{ file: file!, angle: saved?.angle }], said);
  }
  // buildOptions makes its views from the same list in the same order. Checking the file names
  // here is what allows pairing each picture with its direction by index below.
  const names = namedDirections.map(({ id }) => `${id}.${captureFormat.id}`);
  const pictures = requireImageFiles(files, names.length, names);
  return answer(
    pictures.map((file, index) => ({ file, angle: namedDirections[index]!.id })),
    said,
  );
}

async function renderingOf(
  document: RuntimeDocument,
  { view, instance, options, includeEdges }: CaptureRequest,
  signal: AbortSignal,
) {
  const evaluated = await document.evaluation({ signal });
  // A superseded evaluation is no failure in itself: the view is still read, and that outcome
  // decides.
  if (!evaluated.superseded && !evaluated.evaluation.success) {
    return refusalOf(evaluated.evaluation.issues, 'The model could not be built.');
  }
  // Settings the request leaves open are not sent at all. Edges are mentioned only when they are
  // switched off.
  const outcome = await document
    .view({
      ...(view !== undefined && { view }),
      ...(instance !== undefined && { instance }),
      ...(options && { options: options as never }),
      ...(includeEdges === false && { content: { includeEdges } }),
    })
    .read({ signal });
  // Thrown and not returned as a refusal, so it takes the way through mapRuntimeError.
  if (outcome.superseded) throw new Error('The model was shown again meanwhile.');
  const { rendering } = outcome;
  if (!rendering.success) return refusalOf(rendering.issues, 'The model could not be shown.');
  // OpenSCAD shows what a fault has left of a model, which may be nothing.
  if (isEmpty(rendering.artifact)) {
    // Issues of the build may explain why nothing is left, so they are put before those of the
    // view. A superseded evaluation contributes none.
    const built = evaluated.superseded ? [] : evaluated.evaluation.issues;
    return refusalOfEmpty([...built, ...rendering.issues]);
  }
  return {
    view: rendering.view,
    artifact: rendering.artifact,
    sourceRevision: rendering.sourceRevision,
  };
}

/** A model without a mechanism is shown as it is. */
function poseOf(
  glb: Uint8Array,
  request: CaptureRequest['pose'],
): { readonly glb: Uint8Array; readonly pose?: Pose } | { readonly message: string } {
  // Without a requested pose the chunks stay undefined and the GLB is not parsed at all.
  const chunks = request && readGlbChunks(glb);
  const model = chunks && mechanismOfGlb(chunks);
  if (!request || !model) return { glb };
  const pose = evaluatePoseRequest(model.mechanism, request);
  // An outcome that is not posed is returned as it is. The caller recognises it by its message
  // field, which the posed result must therefore not have.
  return pose.status === 'posed' ? { glb: poseGlb(glb, chunks, model, pose), pose } : pose;
}

function refused(message: string): RpcRefusal {
  return { success: false, errorCode: 'validationError', message };
}
