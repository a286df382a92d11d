import type { KernelIssue } from '@zorlen/types';
import type { TriangleModel } from './triangle-model.ts';

/** Tells the person that their colours are lost in the print, and why. */
export function mergedColors(
  { parts, color }: Pick<TriangleModel, 'color'> & { parts: readonly { color?: string }[] },
  reason: string,
  engine: string,
  wayOut = '',
): KernelIssue {
  const colors = new Set(parts.map((part) => part.color ?? 'uncoloured')); // many parts may share one
  const inColor = color === undefined ? '' : `, in ${color}`;
  return {
    severity: 'warning',
    code: 'REPRESENTATION_UNSUPPORTED',
    type: 'kernel',
    message: `${reason}, so the model's ${colors.size} colours (${[...colors].join(', ')}) print as one${inColor}.${wayOut}`,
    details: {
      operation: 'transcode',
      engine,
      colors: parts.flatMap((part) => part.color ?? []),
    },
  };
}
