import type { OperationFacts } from '../contracts/operation-facts.ts';

/** What is known about the memory of the process and of its kernel. */
export interface HeapInput {
  /** The kernel's own samplers. */
  readonly observedHeapBytes?: (() => number | undefined) | undefined;
  readonly heapBytes?: (() => number | undefined) | undefined;
  /** The kernel works in a child process, whose size is sampled later. */
  readonly observesChild: boolean;
  readonly realm: string;
  /** The latest resident size of this process. */
  readonly resident: () => number | undefined;
}

type HeapFacts = Pick<OperationFacts, 'heapBytes' | 'heapSource' | 'realm'>;

/** Realms that have a process of their own, so that its size tells about the kernel. */
const processRealms = ['utility', 'process'];

export function heapFacts(input: HeapInput): HeapFacts {
  const { observesChild, realm } = input;
  const kernelBytes = figureOf(input.observedHeapBytes) ?? figureOf(input.heapBytes);
  if (isSize(kernelBytes)) return { heapBytes: kernelBytes, heapSource: 'kernel', realm };
  const resident = !observesChild && processRealms.includes(realm) ? input.resident() : undefined;
  if (resident === undefined) return { heapSource: 'none', realm };
  return { heapBytes: resident, heapSource: 'resident', realm };
}

export function isSize(bytes: unknown): bytes is number {
  return typeof bytes === 'number' && Number.isFinite(bytes) && bytes >= 0;
}

function figureOf(sample: HeapInput['heapBytes']): number | undefined {
  try {
    return sample?.();
  } catch {
    return undefined;
  }
}
