import { assertRootedPath, isEqual, isPlainRecord } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import { parameterEntryPath } from '@zorlen/parameters';
import type { RpcAnswer, RpcSuccess } from '../../contract/index.ts';
import { refusal } from '../../contract/refusals.ts';
import type { EvaluateModelInput, ModelClients, RpcContext } from '../model-clients.ts';
import type { ModelParameters, ParametersClient } from './handle-parameters.ts';

interface EvaluateClients extends Pick<ModelClients, 'kernelClient'> {
  readonly parameters?: ParametersClient | undefined;
  readonly fileSystemFor: (signal: AbortSignal) => Pick<ToolFileSystem, 'exists'>;
}

/**
 * Builds a model. Tells also of saved values: whoever edits the defaults in their place sees no change, and other models that
 * import the defaults don't follow them.
 */
export async function handleEvaluateModel(
  args: EvaluateModelInput,
  { kernelClient, parameters, fileSystemFor }: EvaluateClients,
  context: RpcContext,
): Promise<RpcAnswer> {
  if (!kernelClient) return refusal('unknown', 'Models cannot be evaluated here.');
  const report = await kernelClient.evaluateModel(args, context);
  if (!parameters || !report.success || report['status'] !== 'ready') return report;
  const entry = assertRootedPath(args.targetFile);
  const { signal } = context;
  const files = fileSystemFor(signal);
  const tellOf = async (path: string): Promise<string[]> => {
    if (path === entry && args.parameters) return [];
    try {
      if (!(await files.exists(parameterEntryPath(path)))) return [];
      const { parameters: rows, unusedValues = {} } = await parameters.read(path, signal);
      if (path !== entry) return tellSavedValues(rows, path);
      return [...tellSavedValues(rows), ...tellUnusedValues(unusedValues, entry)];
    } catch {
      return []; // what can be told of the others still helps
    }
  };
  const paths = new Set([entry, ...sourcesOf(report)]);
  const savedValues = (await Promise.all(Array.from(paths, tellOf))).flat();
  return { ...report, ...(savedValues.length > 0 && { savedValues: savedValues.join(' ') }) };
}

function sourcesOf({ sourceRevision }: RpcSuccess): string[] {
  const files = isPlainRecord(sourceRevision) ? sourceRevision.files : undefined;
  return isPlainRecord(files) ? Object.keys(files) : [];
}

function tellSavedValues(rows: ModelParameters['parameters'], part?: string): string[] {
  const chosen = Object.entries(rows).flatMap(([pointer, { value, default: fallback }]) =>
    value === undefined || fallback === undefined || isEqual(value, fallback)
      ? []
      : `${pointer} is ${JSON.stringify(value)} (default ${JSON.stringify(fallback)})`,
  );
  if (chosen.length === 0) return [];
  const told = chosen.join(', ');
  return [
    part === undefined
      ? `${told}. These hold in place of the defaults in the source: change them with apply_parameter_operation.`
      : // Whoever resets them in its place takes back all that the person has set there.
        `In ${part}, ${told}. That holds there alone, not here. For both, edit the default in the source.`,
  ];
}

/** Whoever renames a parameter, or puts it into another group, changes the model without a word otherwise. */
function tellUnusedValues(
  values: NonNullable<ModelParameters['unusedValues']>,
  entry: string,
): string[] {
  const left = Object.entries(values).map(
    ([pointer, value]) => `${pointer} is ${JSON.stringify(value)}`,
  );
  if (left.length === 0) return [];
  return [
    `${left.join(', ')}. The model has no parameters of these names, so these saved values have no effect. ` +
      `If you gave one another name or group, do the same in "${parameterEntryPath(entry)}", or the model gets other sizes.`,
  ];
}
