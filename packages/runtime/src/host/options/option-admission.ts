/*
 * Chooses the options schema that the bound kernel declares for a view, an export or the
 * evaluation, and checks a caller's options against it. The three exported resolvers hand that
 * schema to one admission step, which answers with the parsed options or with a failure that holds
 * one issue per problem. Parsing comes first; only input that parses is then walked beside the
 * schema for keys that the parse would have dropped. That walk carries a list of schemas, since
 * both sides of an intersection may describe the same value.
 */
import { getOwn, isPlainRecord, layOver, type JsonObject, type PlainRecord } from '@zorlen/core';
import type { KernelIssueCode } from '@zorlen/types';
import { z } from 'zod';
import type { KernelRegistration } from '../../contracts/registrations.ts';
import { createKernelError, type KernelFailure } from '../../contracts/results.ts';
import { definitionOf } from '../../plugins/kernel-declarations.ts';
import type { OperationOwner } from '../plugins/kernel-binding.ts';

export type AdmittedOptions =
  | { readonly success: true; readonly options: Readonly<PlainRecord> }
  | KernelFailure;

/** Checks options by the schema of the selected view. */
export function validateRenderOptions(
  options: JsonObject | undefined = {},
  { binding }: OperationOwner,
  view: string,
): AdmittedOptions {
  const kernel = binding?.kernel.entry;
  const schema = kernel && getOwn(kernel.views, view)?.optionsSchema;
  // A view without a schema lets the options through as they came. An export without one goes on
  // to admission, where a single key is enough for a refusal.
  if (!schema) return { success: true, options };
  return admitKernelOptions(schema, options, `Kernel ${kernel.id} view`, 'VIEW_OPTIONS_INVALID');
}

export function validateExportOptions(
  options: JsonObject | undefined = {},
  { binding }: OperationOwner,
  exportId: string,
): AdmittedOptions {
  const kernel = binding?.kernel.entry;
  if (!kernel) return { success: true, options };
  // An export id that the kernel doesn't have gives no schema either, so `{}` passes and `{ a: 1
  // }` is refused.
  const schema = getOwn(kernel.exports, exportId)?.optionsSchema;
  const label = `Kernel ${kernel.id} export`;
  return admitKernelOptions(schema, options, label, 'EXPORT_OPTIONS_INVALID');
}

/** What of the options shapes the geometry; `input` is empty when the kernel declares no such options. */
export function resolveCreateOptions(
  renderOptions: JsonObject | undefined = {},
  exportOptions: JsonObject | undefined = {},
  { binding }: OperationOwner,
):
  | { readonly success: true; readonly input: { readonly options?: Readonly<PlainRecord> } }
  | KernelFailure {
  const kernel = binding?.kernel.entry;
  const schema = kernel?.createOptionsSchema;
  if (!schema) return { success: true, input: {} };
  // Views and exports have options of their own. Left in, those would reach admission as keys that
  // this schema would strip, and fail the evaluation.
  const declared = (options: Readonly<PlainRecord>) =>
    Object.fromEntries(Object.entries(options).filter(([key]) => Object.hasOwn(schema.shape, key)));

  // Values that a caller gives for the view replace the view defaults, and the export's options
  // are laid over both.
  const rendered = { ...declared(viewDefaults(kernel)), ...declared(renderOptions) };
  const options = layOver(rendered, declared(exportOptions));
  const label = `Kernel ${kernel.id} evaluate`;
  const admitted = admitKernelOptions(schema, options, label, 'EVALUATE_OPTIONS_INVALID');
  return admitted.success ? { success: true, input: { options: admitted.options } } : admitted;
}

/** What views are shown with when nobody chooses; where they differ, the first one's. */
function viewDefaults({ views }: KernelRegistration): PlainRecord {
  // Parsing `{}` makes a schema fill in its defaults. A view with a required option fails here and
  // adds nothing, as its `data` is undefined.
  const defaults = Object.values(views).map(({ optionsSchema }) => optionsSchema?.safeParse({}));
  // The last one assigned wins, hence the reversal: `{ detail: 1 }` from the first view and `{
  // detail: 2, grid: true }` from the second give `{ detail: 1, grid: true }`.
  return Object.assign({}, ...defaults.toReversed().map((parsed) => parsed?.data));
}

/**
 * Reads options before a plug-in sees them. What the schema refuses is reported, and so is a key that it
 * would drop without a word: it is mostly a misspelt one.
 */
export function admitKernelOptions(
  schema: z.ZodType | undefined,
  input: Readonly<PlainRecord>,
  label: string,
  code: KernelIssueCode,
): AdmittedOptions {
  const { options, problems } = schema ? readOptions(schema, input) : refuseOptions(input);
  if (problems.length === 0) return { success: true, options };
  return createKernelError(
    problems.map((problem) => ({
      message: `${label} option ${problem}`,
      code,
      type: code === 'TRANSCODER_OPTIONS_INVALID' ? 'runtime' : 'kernel',
      severity: 'error',
    })),
  );
}

/**
 * `options` counts only while `problems` is empty; beside a problem it is `{}`.
 */
interface ReadOptions {
  readonly options: PlainRecord;
  readonly problems: readonly string[];
}

function refuseOptions(input: Readonly<PlainRecord>): ReadOptions {
  // One key is enough to refuse the input, so the others aren't listed. Without a key there is
  // nothing to refuse.
  const [key] = Object.keys(input);
  return {
    options: {},
    problems: key === undefined ? [] : [`${key}: no options schema is declared`],
  };
}

function readOptions(schema: z.ZodType, input: Readonly<PlainRecord>): ReadOptions {
  const parsed = schema.safeParse(input);
  if (!parsed.success) return { options: {}, problems: issueMessages(parsed.error.issues) };
  // The raw input is walked, because the dropped key is already gone from `parsed.data`.
  const stripped = findStrippedKey([schema], input);
  if (stripped !== undefined) {
    return { options: {}, problems: [`${stripped}: option would be stripped by the schema`] };
  }
  // A schema may transform its input, so even a record can parse to something else.
  if (!isPlainRecord(parsed.data)) {
    return { options: {}, problems: ['<root>: options must resolve to an object'] };
  }
  return { options: parsed.data, problems: [] };
}

/** Where no branch of a union takes a value, each branch tells why. */
function issueMessages(issues: readonly z.core.$ZodIssue[], prefix: string[] = []): string[] {
  // A branch's place becomes the prefix of its own issues: `digits` missing in the second branch
  // at `size` is told as `size branch 2.digits`.
  return issues.flatMap((issue) => {
    const location = [...prefix, ...issue.path.map(String)].join('.') || '<root>';
    // A union issue without branch errors must speak for itself. Flattening its empty list would
    // leave no problem at all, and admission takes that for success.
    if (issue.code !== 'invalid_union' || issue.errors.length === 0) {
      return `${location}: ${issue.message}`;
    }
    return issue.errors.flatMap((branch, index) =>
      issueMessages(branch, [`${location} branch ${index + 1}`]),
    );
  });
}

type Schema = z.core.$ZodType;

/** The first key, depth first, that none of the schemas of its record describes. */
function findStrippedKey(
  schemas: readonly Schema[],
  input: unknown,
  path: readonly string[] = [],
): string | undefined {
  // Other values have no members to look at, which ends the recursion.
  if (!isPlainRecord(input) && !Array.isArray(input)) return undefined;
  for (const [key, member] of Object.entries(input)) {
    const place = [...path, key];
    const described = memberSchemas(schemas, input, key);
    // Undefined means that the schemas can't tell, so neither this member nor anything below it is
    // reported. An empty list means that they can tell, and don't know the key.
    if (!described) continue;
    const stripped =
      described.length === 0 ? place.join('.') : findStrippedKey(described, member, place);
    if (stripped !== undefined) return stripped;
  }
  return undefined;
}

/** The schemas that describe a member of the value together, or nothing when that can't be told. */
function memberSchemas(
  schemas: readonly Schema[],
  value: object,
  key: string,
): readonly Schema[] | undefined {
  const members = schemas.map((schema) => fieldSchemas(schema, value, key));
  // One schema that can't tell makes the whole answer unknown. Otherwise the lists are joined, so
  // a key that only the left side of an intersection knows still counts as described.
  return members.every((some) => some !== undefined) ? members.flat() : undefined;
}

function fieldSchemas(schema: Schema, value: object, key: string): readonly Schema[] | undefined {
  const def = definitionOf(schema);
  switch (def.type) {
    case 'pipe':
      // The walk follows what the caller wrote, and that is what the input side of a pipe
      // describes.
      return fieldSchemas(def.in, value, key);
    case 'optional':
    case 'nullable':
    case 'default':
    case 'prefault':
    case 'readonly':
    case 'catch':
    case 'nonoptional':
      return fieldSchemas(def.innerType, value, key);
    case 'lazy':
      return fieldSchemas(def.getter(), value, key);
    case 'union': {
      // Zod unions take the first option that accepts the value, so the keys are judged by that
      // same option.
      const accepting = def.options.find((option) => z.core.safeParse(option, value).success);
      return accepting && fieldSchemas(accepting, value, key);
    }
    case 'intersection':
      return memberSchemas([def.left, def.right], value, key);
    case 'record':
      return [def.valueType];
    case 'array':
      return [def.element];
    case 'object': {
      // A key outside the shape falls to the catchall. A strict object has `never` there, which
      // describes nothing, just as no catchall does.
      const field = getOwn(def.shape, key) ?? def.catchall;
      return field && definitionOf(field).type !== 'never' ? [field] : [];
    }
    default:
      // Types such as `any` or a transform name no keys, so nothing is held against the input.
      return undefined;
  }
}
