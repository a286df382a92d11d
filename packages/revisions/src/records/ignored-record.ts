import { isPlainRecord } from '@zorlen/core';

/** What was left out of a checkout, and by which rules. */
export interface IgnoredRecord {
  /** Folders end in "/". */
  readonly ignored: readonly string[];
  /** The texts of its ignore files by their paths. */
  readonly ignoreFiles: Readonly<Record<string, string>>;
  /** All other rules. */
  readonly context: string;
  readonly head?: string | undefined;
  /** How far the list of all heads that were checked out went then. */
  readonly position: number;
  /** Files that are in the history although rules leave them out, as the person wants it. */
  readonly wanted: readonly string[];
}

const format = 'qiv-ignored';
const version = 1;

export function formatIgnoredRecord(record: IgnoredRecord): string {
  return `${JSON.stringify({ format, version, ...record })}\n`;
}

/** Returns nothing for what another version wrote, or for a damaged file. */
export function parseIgnoredRecord(text: string): IgnoredRecord | undefined {
  let json: unknown;
  try {
    json = JSON.parse(text);
  } catch {
    return undefined;
  }
  if (!isPlainRecord(json) || json['format'] !== format || json['version'] !== version) return;
  const { ignored, ignoreFiles, context, head, position, wanted } = json;
  const isText = (value: unknown) => typeof value === 'string';
  const areTexts = (value: unknown) => Array.isArray(value) && value.every(isText);
  const isValid =
    areTexts(ignored) &&
    areTexts(wanted) &&
    isText(context) &&
    typeof position === 'number' &&
    (head === undefined || isText(head)) &&
    isPlainRecord(ignoreFiles) &&
    Object.values(ignoreFiles).every(isText);
  return isValid
    ? ({ ignored, ignoreFiles, context, head, position, wanted } as IgnoredRecord)
    : undefined;
}
