/*
 * Builds the text of the report: a header from the summary, then the last lines of the log. The
 * log is read from its end within a limit of bytes and then cut to a limit of lines, so a huge log
 * costs no more than a middling one. A log that can't be read leaves a note in its place, since
 * the facts are of use without it.
 */
import { open } from 'node:fs/promises';
import type { LaunchMode, LaunchOutcome, LaunchEnd, BootStage } from '../health/launch-record.ts';
import { errnoOf } from '../diagnostics/errno.ts';
import { scrubHomePaths } from '../diagnostics/private-text.ts';

export interface DiagnosticsSummary {
  readonly version: string;
  readonly channel: string;
  readonly platform: string;
  readonly arch: string;
  readonly packaged: boolean;
  /** The Node.js that the main process runs on. */
  readonly nodeVersion?: string;
  readonly grantedFolders: number;
  readonly bootHealth?: BootHealthSummary;
}

export interface BootHealthSummary {
  readonly mode: LaunchMode;
  readonly unhealthyCount: number;
  readonly stage: BootStage;
  readonly previous?: {
    readonly outcome: LaunchOutcome;
    readonly stage: BootStage;
    readonly ended?: LaunchEnd | undefined;
  };
}

/**
 * This limit comes before that of the lines: when lines average more than about 524 bytes, fewer
 * than 500 fit, and the first of them may be cut.
 */
const diagnosticsTailBytes = 256 * 1024;
const MAX_LOG_LINES = 500;

/** What a person copies for the support: facts about this copy of Qiv and the end of its log. */
export async function diagnosticsReport(
  summary: DiagnosticsSummary,
  logFilePath: string,
  homeFolder: string,
): Promise<string> {
  const header = [
    'Qiv diagnostics',
    `Version: ${summary.version}`,
    `Channel: ${summary.channel}`,
    `Platform: ${summary.platform}-${summary.arch}`,
    `Packaged: ${summary.packaged}`,
    `Node.js: ${summary.nodeVersion ?? 'unknown'}`,
    `Granted folders: ${summary.grantedFolders}`,
    ...(summary.bootHealth ? bootHealthLines(summary.bootHealth) : []),
  ].join('\n');
  const log = await lastLogLines(logFilePath);
  const report = `${header}\n\nLast ${MAX_LOG_LINES} log lines:\n${log}\n`;
  // Runs over the finished text, so that the header and an error note pass through it as well as
  // the log.
  return scrubHomePaths(report, homeFolder);
}

function bootHealthLines({
  mode,
  unhealthyCount,
  stage,
  previous,
}: BootHealthSummary): readonly string[] {
  return [
    `Launch: ${mode}, reached ${stage}`,
    `Unhealthy launches: ${unhealthyCount}`,
    ...(previous
      ? [
          `Previous launch: ${previous.outcome}, reached ${previous.stage}, ended ${previous.ended ?? 'unexpectedly'}`,
        ]
      : []),
  ];
}

async function lastLogLines(path: string): Promise<string> {
  try {
    const lines = (await readTail(path, diagnosticsTailBytes)).split('\n');
    // A final line break leaves an empty string that would take the place of one of the 500 lines.
    if (lines.at(-1) === '') lines.pop();
    return lines.slice(-MAX_LOG_LINES).join('\n');
  } catch (error) {
    return `(log unavailable: ${errnoOf(error) ?? 'unknown'})`;
  }
}

/** The end of a file; a character that the first byte splits reads as a replacement character. */
export async function readTail(path: string, byteCount: number): Promise<string> {
  // `await using` closes the file also when a step below throws.
  await using file = await open(path);
  const { size } = await file.stat();
  // With 1,000 bytes and a `byteCount` of 256 the read starts at 744; a shorter file is read whole
  // from 0.
  const length = Math.min(size, byteCount);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length);
  // Decodes only what was read: if the file shrank after `stat`, the rest of the buffer is zeros.
  return buffer.toString('utf8', 0, bytesRead);
}
