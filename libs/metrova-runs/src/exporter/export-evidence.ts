/*
 * Opens a model in a kernel, waits until it is built, checks that the kernel has a fitting route,
 * and exports it with options chosen for measuring. The answer carries the bytes along with how
 * far they may lie off the model and which sources they were made from. Failed builds and exports
 * come back as answers with diagnostics, while a region that can't be cropped throws. The document
 * is closed on each of these ways out.
 */
import type { JsonObject } from '@zorlen/core';
import { metrovaCodes, type ExportAnswer, type ExportRequest } from '@zorlen/metrova';
import { messageOfIssues } from '@zorlen/model-clients';
import type { RuntimeClient } from '@zorlen/runtime/client';
import type { KernelIssue } from '@zorlen/types';
import { currentSources } from './current-sources.ts';
import { meshingOfMeshes, meshingOfSolids, testTolerances, type Meshing } from './meshing.ts';
import {
  assertRegionRoute,
  canonicalMeshIntent,
  hasOption,
  kernelBrepUnsupported,
} from './requests.ts';

/** Has a kernel build and export a model. */
export async function exportEvidence(
  client: RuntimeClient,
  request: ExportRequest,
): Promise<ExportAnswer> {
  const { file, format, parameters, inline, region } = request;
  // The sources are read first: if a file changes from here on, the export counts as one of older sources.
  const consumedSources = inline ? undefined : await currentSources(client, file);
  const source = inline ? { files: inline, entry: file } : { path: file };
  const document = client.open({
    source,
    ...(parameters && { parameters: parameters as JsonObject }),
    watch: false,
  });
  try {
    const outcome = await document.evaluation();
    if (outcome.superseded) return modelFailed(file, [], 'It was built again meanwhile.');
    const { evaluation } = outcome;
    if (!evaluation.success) return modelFailed(file, evaluation.issues);

    const { kernelId } = evaluation;
    // The kernel is known only once the model is built, so the region can't be checked earlier.
    // This throws, and the finally block still closes the document.
    if (region) assertRegionRoute(client, { file, format, region, kernelId });
    const routes = (client.capabilities?.routes ?? []).filter(
      (route) => route.kernelId === kernelId && route.targetFormat === format,
    );
    const direct = routes.find(({ transcoderId }) => transcoderId === undefined);
    // A STEP file counts as exact only if the kernel writes it directly from its BRep. One that a
    // transcoder makes is refused, and the first such route is named in the answer.
    if (format === 'step' && direct?.fidelity !== 'brep') {
      return kernelBrepUnsupported(kernelId, routes[0]);
    }
    const isMeshed = format === 'glb' && direct !== undefined && hasOption(direct, 'tessellation');
    // Routes to other formats count too: a kernel with a direct BRep route to STEP has exact
    // solids, from which its GLB can be meshed as finely as needed.
    const hasSolids = client.capabilities?.routes.some(
      (route) =>
        route.kernelId === kernelId &&
        route.transcoderId === undefined &&
        route.fidelity === 'brep',
    );
    const meshingOf = hasSolids ? meshingOfSolids : meshingOfMeshes;
    // Without meshing options nothing is asked of the kernel and the accuracy is 0. For a region
    // the view isn't read, so no size is known, and testTolerances(0) gives 0.01 mm.
    const { tessellation, accuracy, bounds }: Meshing = !isMeshed
      ? { accuracy: 0 }
      : region // of a model that may be too large to be looked at
        ? { tessellation: request.tessellation, accuracy: testTolerances(0).linearTolerance }
        : await meshingOf(document, request.tessellation);
    const options = {
      ...(tessellation && { tessellation }),
      ...(region && { region }),
    } as JsonObject;
    const exported = await document.export(format, { options });
    if (!exported.success) return modelFailed(file, exported.issues);
    const [first] = exported.files;
    const { sourceRevision } = exported;
    // An export can succeed although the kernel ignored the tessellation. Its deviation is then
    // unknown, which Infinity stands for.
    const isHeeded = exported.issues.every(({ code }) => code !== 'TESSELLATION_UNSUPPORTED');
    return {
      success: true,
      bytes: first!.bytes,
      accuracy: isHeeded ? accuracy : Infinity,
      consumedSources,
      ...(bounds && { bounds }),
      ...(sourceRevision && { sourceRevision }),
      ...(format === 'glb' && {
        provenance: canonicalMeshIntent(format, tessellation, options).provenance,
      }),
    };
  } finally {
    document.close();
  }
}

function modelFailed(
  file: string,
  issues: readonly KernelIssue[],
  fallback = 'It could not be built.',
): ExportAnswer {
  // Looked for before all else, so that wrong parameters are reported as the test's fault. An
  // issue with this code but a lower severity doesn't count.
  const refused = issues.find(
    ({ code, severity }) => code === 'PARAMETERS_INVALID' && severity === 'error',
  );
  if (refused) return parametersRefused(refused.message);
  const message = `${file} could not be loaded. ${messageOfIssues(issues, fallback)}`;
  return {
    success: false,
    diagnostics: [{ code: metrovaCodes.modelFailed, severity: 'error', message }],
  };
}

/** The test is at fault, and not the model. */
function parametersRefused(message: string): ExportAnswer {
  const diagnostic = {
    code: metrovaCodes.expectationInvalid,
    severity: 'error',
    message,
    details: { field: 'parameters' },
  } as const;
  return { success: false, diagnostics: [diagnostic] };
}
