import { assertRootedPath, isEqual, isPlainRecord } from '@zorlen/core';
import { parameterEntryPath } from '@zorlen/parameters';
import type { RpcAnswer } from '../../contract/index.ts';
import { refusal } from '../../contract/refusals.ts';
import type { EvaluateModelInput, ModelClients, RpcContext } from '../model-clients.ts';
import type { ModelParameters, ParametersClient } from './handle-parameters.ts';

interface EvaluateClients extends Pick<ModelClients, 'kernelClient'> {
  readonly parameters?: ParametersClient | undefined;
}

/** Builds a model. Tells also of saved values, since whoever edits the defaults in their place sees no change. */
export async function handleEvaluateModel(
  args: EvaluateModelInput,
  { kernelClient, parameters }: EvaluateClients,
  context: RpcContext,
): Promise<RpcAnswer> {
  if (!kernelClient) return refusal('unknown', 'Models cannot be evaluated here.');
  const report = await kernelClient.evaluateModel(args, context);
  const entry = assertRootedPath(args.targetFile);
  if (!parameters || args.parameters || !hasSavedValues(report, entry)) return report;
  try {
    const { parameters: rows, unusedValues = {} } = await parameters.read(entry, context.signal);
    const savedValues = [...tellSavedValues(rows), ...tellUnusedValues(unusedValues, entry)];
    return { ...report, ...(savedValues.length > 0 && { savedValues: savedValues.join(' ') }) };
  } catch {
    return report; // a model that can't be built tells more by its issues
  }
}

function hasSavedValues(report: object, entry: string): boolean {
  const { status, sourceRevision } = report as Readonly<Record<string, unknown>>;
  const files = isPlainRecord(sourceRevision) ? sourceRevision.files : undefined;
  const record = isPlainRecord(files) ? files[parameterEntryPath(entry)] : undefined;
  return status === 'ready' && record !== undefined && record !== 'missing';
}

function tellSavedValues(rows: ModelParameters['parameters']): string[] {
  const chosen = Object.entries(rows).flatMap(([pointer, { value, default: fallback }]) =>
    value === undefined || fallback === undefined || isEqual(value, fallback)
      ? []
      : `${pointer} is ${JSON.stringify(value)} (default ${JSON.stringify(fallback)})`,
  );
  if (chosen.length === 0) return [];
  return [
    `${chosen.join(', ')}. These hold in place of the defaults in the source: ` +
      'change them with apply_parameter_operation.',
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
