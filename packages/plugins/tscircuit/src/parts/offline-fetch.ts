import { AsyncLocalStorage } from 'node:async_hooks';
import { lentNetwork } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { kernelId } from '../identity.ts';
import { withQuietConsole } from '../quiet-console.ts';
import { hostFetch } from './host-fetch.ts';
import { isOnlinePartUrl } from './part-addresses.ts';

/** What a task gave, and a warning for each address that it asked for in vain. */
export interface OfflineResult<Value> {
  readonly value: Value;
  readonly issues: readonly KernelIssue[];
}

interface OfflineCall {
  readonly online: boolean;
  /** Addresses that were refused, in the order in which they were first asked for. */
  readonly urls: Set<string>;
}

/** Follows a call through everything that it starts, so that calls that overlap are told apart. */
const callAround = new AsyncLocalStorage<OfflineCall>();
let running = 0;

let replacedFetch: typeof fetch | undefined;

/**
 * Runs a task of the circuit libraries, which fetch part models and footprints by themselves. They get those that the
 * application brings, and nothing from the network unless `online` is set, and then only parts. They also print a lot,
 * which nobody sees.
 */
export async function withOfflineFetch<Value>(
  task: () => Value | Promise<Value>,
  { online = false }: { readonly online?: boolean } = {},
): Promise<OfflineResult<Value>> {
  const call: OfflineCall = { online, urls: new Set() };
  if (running === 0 && globalThis.fetch !== guardedFetch) {
    replacedFetch = globalThis.fetch;
    globalThis.fetch = guardedFetch;
  }
  running += 1;
  try {
    const value = await callAround.run(call, () => withQuietConsole(task));
    return { value, issues: Array.from(call.urls, networkIssue) };
  } finally {
    running -= 1;
    // Somebody else may have put another one there meanwhile.
    if (running === 0 && globalThis.fetch === guardedFetch) restoreFetch();
  }
}

function restoreFetch(): void {
  if (replacedFetch) globalThis.fetch = replacedFetch;
  else Reflect.deleteProperty(globalThis, 'fetch');
}

/** Requests from outside of any call pass, also when a library has kept this function. */
export async function guardedFetch(...request: Parameters<typeof fetch>): Promise<Response> {
  const call = callAround.getStore();
  if (call) {
    const [input] = request;
    const url = input instanceof Request ? input.url : String(input);
    const model = await loadQivModel(url);
    if (model) return new Response(model, { headers: { 'content-type': 'model/gltf-binary' } });
    if (url.startsWith('data:')) return hostFetch(...request); // the address is the content
    if (!replacedFetch || !call.online || !isOnlinePartUrl(url)) {
      call.urls.add(url);
      throw new TypeError(
        `Qiv renders tscircuit boards offline; network access to ${url} is not available`,
      );
    }
    const lent = lentNetwork();
    if (lent) return lent.fetch(...request);
  }
  return (replacedFetch ?? hostFetch)(...request);
}

async function loadQivModel(url: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
  if (!url.startsWith('qiv-models:')) return undefined;
  const { loadKicadPack, loadPackModel } = await import('./kicad-pack.ts');
  const entry = loadKicadPack().ofModelUrl(url);
  if (entry?.model) return loadPackModel(entry, hostFetch);
  const { buildGenericBodyGlb, parseGenericBodyUrl } = await import('./generic-bodies.ts');
  const body = parseGenericBodyUrl(url);
  return body && buildGenericBodyGlb(body);
}

function networkIssue(url: string): KernelIssue {
  return {
    message: `The circuit asks for ${url}, but circuits are built without a network.`,
    code: 'RUNTIME',
    type: 'runtime',
    severity: 'warning',
    details: { producer: kernelId, url },
  };
}
