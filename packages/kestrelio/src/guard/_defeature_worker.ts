// Runs kernel steps that may crash or never end, in a kernel of its own. The supervisor ends it where they do.
import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '@zorlen/core';
import { forgoThreads } from '@zorlen/runtime/kernel-services';
import { kernelOptions } from '../kernel/module-options.ts';
import type { ProbeAnswer, ProbeRequest } from './requests.ts';
import type { StepResult } from './steps.ts';

forgoThreads(); // the kernel's code comes from the caller
// Has to be set before the kernel modules load, which is why they are imported dynamically below:
// static imports would be evaluated before this line.
kernelOptions.wasmModule = (workerData as { wasmModule?: WebAssembly.Module }).wasmModule;
const { ext } = await import('../kernel/module.ts');
const { isTrap } = await import('../kernel/native-failures.ts');
const { _encoded, _putMark, _readBody } = await import('./bundle.ts');
const { steps } = await import('./steps.ts');

parentPort!.on('message', (request: ProbeRequest) => {
  const answer = run(request);
  parentPort!.postMessage(answer, answer.type === 'done' ? [answer.bundle.buffer] : []);
});
// Must be the first message sent, since the supervisor takes the first as the sign of readiness
// and starts the step's time only after it.
parentPort!.postMessage('ready', []);

function run(request: ProbeRequest): ProbeAnswer {
  // A set, because a step may hand back a body it was given, which must be deleted just once.
  // Bodies join it as soon as they are read, so a later failure still frees them.
  const owned = new Set<number>();
  try {
    const bodies = request.bodies.map((file, at) => {
      const body = _readBody(file);
      owned.add(body);
      _putMark(body, request.tags[at]!);
      return body;
    });
    const step = steps[request.op] as (bodies: number[], request: ProbeRequest) => StepResult;
    const made = step(bodies, request);
    for (const body of made.bodies) owned.add(body);
    return { type: 'done', bundle: _encoded(made.value, made.bodies) };
  } catch (error) {
    // A fault makes the supervisor end this thread, whereas after a refusal it goes on to serve
    // further steps.
    if (isTrap(error)) return { type: 'fault', reason: `the kernel crashed (${error.message})` };
    const name = error instanceof Error ? error.name : 'Error';
    return { type: 'refused', name, message: messageOf(error) };
  } finally {
    for (const body of owned) ext.delete_brep(body);
  }
}
