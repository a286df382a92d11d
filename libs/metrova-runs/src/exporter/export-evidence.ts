import type { JsonObject } from '@zorlen/core';
import { metrovaCodes, type ExportAnswer, type ExportRequest } from '@zorlen/metrova';
import { messageOfIssues } from '@zorlen/model-clients';
import type { RuntimeClient } from '@zorlen/runtime/client';
import type { KernelIssue } from '@zorlen/types';
import { currentSources } from './current-sources.ts';
import {
  assertRegionRoute,
  canonicalMeshIntent,
  hasOption,
  kernelBrepUnsupported,
} from './requests.ts';

/** Fine enough for the usual tolerance of a claim. */
const LINEAR_TOLERANCE = 0.01; // mm

/** How finely exact solids are meshed for tests. The angle is the one with which their kernels export by themselves. */
export const testTolerances = { linearTolerance: LINEAR_TOLERANCE, angularTolerance: 10 };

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
    if (region) assertRegionRoute(client, { file, format, region, kernelId });
    const routes = (client.capabilities?.routes ?? []).filter(
      (route) => route.kernelId === kernelId && route.targetFormat === format,
    );
    const direct = routes.find(({ transcoderId }) => transcoderId === undefined);
    if (format === 'step' && direct?.fidelity !== 'brep') {
      return kernelBrepUnsupported(kernelId, routes[0]);
    }
    const isMeshed = format === 'glb' && direct !== undefined && hasOption(direct, 'tessellation');
    const tessellation = isMeshed
      ? { linearTolerance: LINEAR_TOLERANCE, ...request.tessellation }
      : undefined;
    const options = {
      ...(tessellation && { tessellation }),
      ...(region && { region }),
    } as JsonObject;
    const exported = await document.export(format, { options });
    if (!exported.success) return modelFailed(file, exported.issues);
    const [first] = exported.files;
    const { sourceRevision } = exported;
    return {
      success: true,
      bytes: first!.bytes,
      accuracy: tessellation?.linearTolerance ?? 0,
      consumedSources,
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
