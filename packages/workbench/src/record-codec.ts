import type { ZodType } from 'zod';

export type RecordRead<Current> =
  | { readonly status: 'current'; readonly record: Current }
  /** The stored bytes stay as they are, for the person to repair. */
  | {
      readonly status: 'invalid-preserved';
      readonly code: 'INVALID_RECORD' | 'NEWER_RECORD';
      readonly message: string;
    };

/** Reads and writes the small JSON records of one kind. Bad input is a result, never thrown. */
export interface RecordCodec<Current> {
  read(bytes: Uint8Array): RecordRead<Current>;
  write(record: Current): Uint8Array<ArrayBuffer>;
}

export interface RecordKind<Current> {
  /** The name that people know the records by, such as "workbench view". */
  readonly name: string;
  readonly schema: ZodType<Current>;
  /** Turns records of older versions into the current shape. */
  upgrade?(value: unknown): unknown;
}

/** A record that is larger isn't one that the application wrote. */
export const maximumRecordBytes = 64 * 1024;

const CURRENT_VERSION = 1;
const MAX_NESTING = 100; // real records stay below 10

export function createRecordCodec<Current>({
  name,
  schema,
  upgrade = (value) => value,
}: RecordKind<Current>): RecordCodec<Current> {
  const invalid = (detail: string) =>
    ({
      status: 'invalid-preserved',
      code: 'INVALID_RECORD',
      message: `The ${name} record is invalid: ${detail}`,
    }) as const;

  return {
    read(bytes) {
      if (bytes.length > maximumRecordBytes) return invalid('it exceeds 64 KiB.');
      let value: unknown;
      try {
        value = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
      } catch {
        return invalid('it is not UTF-8 JSON.');
      }
      const danger = dangerIn(value);
      if (danger) return invalid(danger);
      if (versionOf(value) > CURRENT_VERSION) {
        const message = `The ${name} record was written by a newer Qiv. Update Qiv to use it.`;
        return { status: 'invalid-preserved', code: 'NEWER_RECORD', message };
      }
      try {
        const { data, error } = schema.safeParse(upgrade(value));
        return error ? invalid(issuesOf(error)) : { status: 'current', record: data };
      } catch {
        return invalid(tooDeep);
      }
    },
    write: (record) => new TextEncoder().encode(`${JSON.stringify(record, null, 2)}\n`),
  };
}

const tooDeep = 'its structure is too deeply nested.';

/** What no schema may be asked about. */
function dangerIn(value: unknown, depth = 0): string | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  if (depth > MAX_NESTING) return tooDeep;
  if (Object.hasOwn(value, '__proto__')) return 'it contains __proto__.';
  for (const member of Object.values(value)) {
    const danger = dangerIn(member, depth + 1);
    if (danger) return danger;
  }
  return undefined;
}

function versionOf(value: unknown): number {
  const version = (value as { readonly version?: unknown } | null)?.version;
  return typeof version === 'number' ? version : CURRENT_VERSION;
}

function issuesOf({ issues }: { issues: { path: PropertyKey[]; message: string }[] }): string {
  return issues
    .map(({ path, message }) => `${path.map(String).join('.') || 'record'}: ${message}`)
    .join('; ');
}
