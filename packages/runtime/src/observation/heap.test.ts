/*
 * Covers how memory figures are chosen, how a child's size joins the facts, and when the resident
 * size is sampled. The last two run on fake timers, so seconds pass at once and reads can be
 * counted exactly.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { childSampleBound, postWithChildSample, type PostedFacts } from './child-sample.ts';
import { heapFacts, type HeapInput } from './heap-facts.ts';
import { ResidentSampler } from './resident-sampler.ts';

// Also runs after a failed test, so that fake timers don't leak into the next one.
afterEach(() => void vi.useRealTimers());

const broken = () => {
  throw new Error('the engine is gone');
};

test.each<[name: string, input: Partial<HeapInput>, facts: ReturnType<typeof heapFacts>]>([
  ['what the kernel observed', { observedHeapBytes: () => 1, heapBytes: () => 2 }, kernel(1)],
  ['its heap now', { observedHeapBytes: () => undefined, heapBytes: () => 0 }, kernel(0)],
  [
    'its heap, when it fails to tell the first',
    { observedHeapBytes: broken, heapBytes: () => 2 },
    kernel(2),
  ],
  [
    'the process',
    { heapBytes: () => Number.NaN },
    { heapBytes: 500, heapSource: 'resident', realm: 'utility' },
  ],
  ['nothing yet of a child', { observesChild: true }, { heapSource: 'none', realm: 'utility' }],
  [
    'nothing before the first sample',
    { resident: () => undefined },
    { heapSource: 'none', realm: 'utility' },
  ],
  [
    'nothing of a process that others share',
    { realm: 'worker' },
    { heapSource: 'none', realm: 'worker' },
  ],
])('memory is told by %s', (_, input, facts) => {
  // By default the resident size counts, so 500 shows up once the kernel gives no usable figure,
  // as with NaN. Each case overrides only what it is about.
  const others = { observesChild: false, realm: 'utility', resident: () => 500 };
  expect(heapFacts({ ...others, ...input })).toEqual(facts);
});

/**
 * A declaration, because the table above calls it before this line is reached.
 */
function kernel(heapBytes: number) {
  return { heapBytes, heapSource: 'kernel', realm: 'utility' } as const;
}

test.each<[name: string, sample: () => Promise<number | undefined>, added: object]>([
  ['arrives', async () => 0, { heapBytes: 0, heapSource: 'child' }],
  ['fails', async () => broken(), {}],
  ['is too late', () => new Promise((resolve) => setTimeout(resolve, childSampleBound + 1, 7)), {}],
])("facts are sent once when the size of a kernel's child %s", async (_, sample, added) => {
  vi.useFakeTimers();
  const facts = { queue: 1, execution: 2, cold: false, reuse: 'off', heapSource: 'none' } as const;
  const posts: PostedFacts[] = [];
  const posting = postWithChildSample({ operationId: 'a', facts }, sample, (post) =>
    posts.push(post),
  );
  // Goes past both the bound at 1000 ms and the late answer at 1001 ms, so a second post would be
  // seen.
  await vi.advanceTimersByTimeAsync(childSampleBound + 10);
  await posting;
  expect(posts).toEqual([{ operationId: 'a', facts: { ...facts, ...added } }]);
});

test('the process is looked at while it works, and for a minute after', () => {
  vi.useFakeTimers();
  let reads = 0;
  const sampler = new ResidentSampler(() => (reads += 1));
  const readsIn = (seconds: number) => {
    const before = reads;
    vi.advanceTimersByTime(seconds * 1000);
    return reads - before;
  };
  // Without a start before it, this sets no timer.
  sampler.idle();
  expect([readsIn(60), sampler.latest]).toEqual([0, undefined]);
  sampler.start();
  // A second start while sampling adds no timers; otherwise the reads below would double.
  sampler.start();
  // Reads come at 0, 5 and 10 seconds.
  expect(readsIn(11)).toBe(3); // at once, and every five seconds
  sampler.idle();
  readsIn(50);
  // Cancels the stop that was due 10 seconds later. The old rhythm goes on: from second 61 to 161,
  // reads at 65, 70 and so on up to 160 make 20.
  sampler.start();
  expect(readsIn(100)).toBe(20);
  sampler.idle();
  readsIn(61);
  expect(readsIn(60)).toBe(0);
  // The reader returns its own count, so the latest sample equals the number of reads.
  expect(sampler.latest).toBe(reads);
  expect(vi.getTimerCount()).toBe(0);
});
