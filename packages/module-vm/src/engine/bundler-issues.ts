/*
 * Turns what the engine and the package lookup report into issues that an editor can show.
 * Failures of a build are split into their messages, and any other error becomes a single issue
 * without a place. On the way, repeated messages are dropped, the engine's internal names are
 * taken out of the texts, and byte columns become editor columns.
 */
import { messageOf, type JsonObject } from '@zorlen/core';
import { instanceMark, resolveSourcePath } from '@zorlen/runtime/bundling';
import type { ErrorLocation, KernelIssue } from '@zorlen/types';
import type { BuildFailure, Location, Message } from 'esbuild';
import type { PackageIssue } from '../packages/package-issue.ts';
import { isInRunner } from './runner-plugin.ts';
import { patternRefusal } from './source-plugin.ts';

type Severity = KernelIssue['severity'];

/** Whether the engine did its work and found faults in the sources. */
export function isBuildFailure(error: unknown): error is BuildFailure {
  // Told by its shape, not its class, because buildBundle() also throws such errors that it puts
  // together itself. There, an error that fails this check restarts the engine.
  return error instanceof Error && 'errors' in error && 'warnings' in error;
}

export function issuesFromError(error: unknown): KernelIssue[] {
  return isBuildFailure(error)
    ? [...issuesFromMessages(error.errors, 'error'), ...issuesFromWarnings(error.warnings)]
    : [bundlerIssue('error', messageOf(error))];
}

/** The person can mend their own files only. */
export function issuesFromWarnings(warnings: readonly Message[]): KernelIssue[] {
  // Warnings without a place are kept, since they can't be assigned to a package.
  const own = warnings.filter(({ location }) => !location || location.file.startsWith('project:'));
  return issuesFromMessages(own, 'warning');
}

export function issueFromPackage(issue: PackageIssue): KernelIssue {
  return { ...bundlerIssue('warning', issue.message), details: { package: issue } };
}

function issuesFromMessages(messages: readonly Message[], severity: Severity): KernelIssue[] {
  const places = new Set<string>();
  // Each of many files that one pattern finds has the same message.
  const different = messages.filter(({ text, location }) => {
    const place = JSON.stringify([text, location]);
    // `add` gives the set, which is truthy, so the first of equal messages stays.
    return !places.has(place) && places.add(place);
  });
  return different.map(({ text, location, detail }) => ({
    ...bundlerIssue(severity, faultBehindNumber(text, location) ?? nameAsWritten(text)),
    ...(location && !isInRunner(location) && { location: toErrorLocation(location) }),
    ...(detail && { details: detail as JsonObject }),
  }));
}

/** The engine says only 'Syntax error "t"' of "(size / 2.translate(1, 0)", where a bracket is missing. */
function faultBehindNumber(text: string, location: Location | null): string | undefined {
  // In that example the column is 10, and the text before it ends in "2.", which is a number.
  // After a name such as "x2" the lookbehind finds none, and the engine's message stays.
  const [, letter] = /^Syntax error "([\p{L}_$])"$/u.exec(text) ?? [];
  if (letter === undefined || !location) return undefined;
  const before = new TextEncoder().encode(location.lineText).subarray(0, location.column);
  return /(?<![\w$])\.?\d[\w.]*$/.test(new TextDecoder().decode(before))
    ? `A number can't go on with "${letter}". There may be a bracket or a comma missing, or a unit too much.`
    : undefined;
}

function nameAsWritten(text: string): string {
  if (/^Could not resolve \w+\(".*\*.*"\)$/.test(text)) return patternRefusal;
  return text.replaceAll('"project:', '"').replaceAll(instanceMark, '');
}

function bundlerIssue(severity: Severity, message: string): KernelIssue {
  return { message, code: 'BUNDLER_FAILED', type: 'compilation', severity };
}

function toErrorLocation({ file, line, column, length, lineText }: Location): ErrorLocation {
  // The engine counts bytes, editors count UTF-16 units.
  const bytes = new TextEncoder().encode(lineText);
  // With "ä = 1" and byte column 3, the two characters "ä " come before, which gives column 3,
  // counted from 1.
  const columnAt = (end: number) => new TextDecoder().decode(bytes.subarray(0, end)).length + 1;
  return {
    fileName: resolveSourcePath(file),
    startLineNumber: line,
    startColumn: columnAt(column),
    endLineNumber: line,
    endColumn: columnAt(column + length),
  };
}
