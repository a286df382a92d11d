/*
 * Plays kernel hosts to check when useDocument closes a document, ends its host or begins anew on
 * another one. Each played host has a single document, a terminate function and, if blocked, an
 * evaluation that settles only when the host is ended. The tests tell apart a host given up
 * because of somebody's model, which is replaced, and one ended by its owner, which isn't.
 */
import { RuntimeTerminatedError, type RuntimeClient } from '@zorlen/runtime/client';
import { expect, test, vi } from 'vitest';
import { useDocument } from './use-document.ts';
import { giveUpHost } from './with-runtime.ts';

const use = (signal: AbortSignal) => ({ path: 'a', parameters: undefined, signal });

/** A host that never comes back from a model named so, and builds nothing else meanwhile. */
function openHost({ isBlocked }: { readonly isBlocked: boolean }) {
  const ended = Promise.withResolvers<never>();
  // Without a handler of its own, the rejection would count as unhandled whenever no evaluation is
  // waiting for it.
  ended.promise.catch(() => undefined);
  const document = {
    close: vi.fn(),
    evaluation: () => (isBlocked ? ended.promise : Promise.resolve('built')),
  };
  // Ending the host is what makes blocked evaluations fail, with the error that withRuntime looks
  // for.
  const terminate = vi.fn(async () => ended.reject(new RuntimeTerminatedError()));
  const client = { open: () => document, terminate } as unknown as RuntimeClient;
  return { client, document, terminate };
}

test.for([
  ['comes back', false],
  ['never comes back', true],
] as const)('a model that nobody waits for and that %s', async ([, hangs], { onTestFinished }) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { client, document, terminate } = openHost({ isBlocked: hangs });
  const next = openHost({ isBlocked: false });
  // The next host is handed out only once the first was told to end, as an owner that replaces its
  // host would do.
  const runtime = async () => (terminate.mock.calls.length > 0 ? next.client : client);
  const controller = new AbortController();
  const { signal } = controller;
  const stopped = useDocument({ runtime }, use(signal), async () => {
    // The abort comes while the work runs, so the clean-up finds an aborted signal and waits for
    // the evaluation instead of closing at once.
    controller.abort(new Error('stopped'));
    signal.throwIfAborted();
  });
  const other = useDocument({ runtime }, use(new AbortController().signal), (opened) =>
    opened.evaluation(),
  );
  await expect(stopped).rejects.toThrow('stopped');
  // Runs through the wait for the model to return, 5000 milliseconds, without really waiting.
  await vi.runAllTimersAsync();
  // The model's host would never build anything again, and who waited for it gets another one.
  expect(terminate).toHaveBeenCalledTimes(hangs ? 1 : 0);
  // Both uses share this document. If the host comes back, each closes it; if it hangs, only the
  // other use does, when its first try fails, and the abandoned one ends the host instead.
  expect(document.close).toHaveBeenCalledTimes(hangs ? 1 : 2);
  expect(await other).toBe('built');
  expect(next.document.close).toHaveBeenCalledTimes(hangs ? 1 : 0);
});

test('a model is built however often its host is ended because of others', async () => {
  const hosts = [true, true, false].map((isBlocked) => openHost({ isBlocked }));
  const left = hosts.map(({ client }) => client);
  const runtime = vi.fn(async () => left[0]!);
  const used = useDocument({ runtime }, use(new AbortController().signal), (opened) =>
    opened.evaluation(),
  );
  for (const times of [1, 2]) {
    // The use must have taken the host before it is given up, or the error would not reach a
    // running evaluation.
    await vi.waitFor(() => expect(runtime).toHaveBeenCalledTimes(times));
    // The shift takes the host off the list before it ends, so the next request gets the one after
    // it.
    await giveUpHost(left.shift()!);
  }
  expect(await used).toBe('built');
});

test('a host that its owner ends is not replaced', async () => {
  const { client, terminate } = openHost({ isBlocked: true });
  const runtime = vi.fn(async () => client);
  const used = useDocument({ runtime }, use(new AbortController().signal), (opened) =>
    opened.evaluation(),
  );
  await vi.waitFor(() => expect(runtime).toHaveBeenCalled());
  // Ended directly and not through giveUpHost, so the host isn't marked as given up and the error
  // goes to the caller after a single request.
  await terminate();
  await expect(used).rejects.toThrow('terminated');
  expect(runtime).toHaveBeenCalledOnce();
});

test('an agent hears that its model was too large for the memory', async () => {
  const exit = { cause: 'host-exit', phase: 'session', stderrTail: 'heap out of memory' } as const;
  const { client } = openHost({ isBlocked: false });
  const used = useDocument({ runtime: client }, use(new AbortController().signal), () =>
    Promise.reject(new RuntimeTerminatedError(exit)),
  );
  await expect(used).rejects.toThrow(/more memory than there is.*Make the model smaller/);
});
