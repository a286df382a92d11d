/*
 * Sorts stack frames by file name into the person's code, framework code and the runtime's own, so
 * that later steps can pick the frame to point at.
 */
import type { FrameContext } from '@zorlen/types';
import { normalizeEntryName } from './source-names.ts';

export type FrameClassifier = (fileName: string) => FrameContext;

export function defaultClassifyFrame(fileName: string): FrameContext {
  if (fileName.startsWith('blob:')) return 'user';
  if (/^(?:node:|<|wasm:)/.test(fileName)) return 'runtime';
  if (/^data:|\/(?:node_modules|kernel|runtime)\//.test(fileName)) return 'framework';
  return 'user';
}

/**
 * Ends in a slash, so a sibling folder whose name merely begins alike doesn't match.
 */
const applicationFolder = normalizeEntryName(new URL('../../../../', import.meta.url).href);

/** What kernels classify frames with: code that the application brings is never the person's own. */
export function createFrameClassifier(): FrameClassifier {
  return (fileName) =>
    normalizeEntryName(fileName).startsWith(applicationFolder)
      ? 'framework'
      : defaultClassifyFrame(fileName);
}
