import { layOver, messageOf } from '@zorlen/core';
import type { SavedValues } from '@zorlen/parameters';
import {
  createKernelError,
  createKernelSuccess,
  defineMiddlewareV2,
  type KernelResult,
  type WorkerFileSystem,
} from '@zorlen/runtime';
import type { KernelIssue, ParameterManifest } from '@zorlen/types';

/** The package brings the tables of units, which a kernel host has no use for until it builds a model. */
const loadParameters = () => import('@zorlen/parameters');

/** Builds models with the values that their project has saved, where the caller gives no others. */
export const parameterFileResolver = defineMiddlewareV2({
  id: 'parameter-file-resolver',
  name: 'Saved parameters',

  async resolve({ entryPath }) {
    const { parameterEntryPath } = await loadParameters();
    return [{ path: parameterEntryPath(entryPath) }];
  },

  async completeParameters({ entryPath, parameters }, { filesystem, describe }) {
    const described = await describe();
    if (!described.success) return described;
    const { data: manifest } = described;
    const saved = await readSavedValues(filesystem, entryPath, manifest);
    if (!saved.success) return saved;
    const inForce = layOver(manifest.defaults, saved.data.values);
    return createKernelSuccess(layOver(inForce, parameters), saved.issues);
  },
});

/** Reads the saved values. The issues tell of those that the model no longer takes. */
async function readSavedValues(
  filesystem: WorkerFileSystem,
  entryPath: string,
  manifest: ParameterManifest,
): Promise<KernelResult<SavedValues>> {
  const {
    defaultParameterRecord,
    parameterEntryPath,
    requireParameterRecord,
    savedParameterValues,
  } = await loadParameters();
  const path = parameterEntryPath(entryPath);
  try {
    const record = (await filesystem.exists(path))
      ? requireParameterRecord(await filesystem.readFile(path))
      : defaultParameterRecord;
    const saved = savedParameterValues(manifest, record);
    const warnings = saved.misfits.map(({ instancePointer, message }) =>
      issueOf('warning', `The saved value of ${instancePointer} is not used: ${message}.`),
    );
    return createKernelSuccess(saved, warnings);
  } catch (error) {
    const reason = messageOf(error);
    const issue = issueOf('error', `The file "${path}" can't be used. ${reason}`);
    return createKernelError([{ ...issue, ...locationIn(path, reason) }]);
  }
}

/** Node.js tells the place of a fault in JSON text only in words, and of some faults not at all. */
function locationIn(fileName: string, reason: string): Pick<KernelIssue, 'location'> {
  const [, line, column] = /\(line (\d+) column (\d+)\)$/.exec(reason) ?? [];
  if (line === undefined) return {};
  return { location: { fileName, startLineNumber: Number(line), startColumn: Number(column) } };
}

function issueOf(severity: KernelIssue['severity'], message: string): KernelIssue {
  return { message, code: 'RUNTIME', type: 'runtime', severity };
}
