import { Vector3 } from 'three';
import type { Finding } from './findings.ts';

/** What the geometry host answers; `points` are in millimetres. */
interface Reply {
  readonly result:
    | {
        readonly status: 'complete';
        readonly fact: {
          readonly distance: number;
          readonly points: readonly [Triple, Triple];
        };
      }
    | { readonly status: 'refused' | 'interrupted'; readonly message: string };
}
type Triple = readonly [number, number, number];

/**
 * Measures the smallest distance between two parts, on their exact surfaces. The parts are found by their names in a STEP
 * file of the model, in which z points upwards.
 */
export async function measureExactly(
  step: Uint8Array,
  names: readonly [string, string],
  signal: AbortSignal,
): Promise<Finding> {
  const port = await qivPage.connectService('exactMeasurement');
  const endJob = () => port.close();
  signal.addEventListener('abort', endJob);
  try {
    signal.throwIfAborted();
    const { result } = await answerOf(port, {
      id: 0,
      source: { format: 'ap242', coordinateSystem: 'y-up', bytes: step },
      occurrences: names.map((name) => ({ name })),
    });
    if (result.status !== 'complete') throw new Error(result.message);
    const { distance, points } = result.fact;
    return {
      kind: 'clearance',
      value: distance / 1000,
      points: [turnedBack(points[0]), turnedBack(points[1])],
    };
  } finally {
    signal.removeEventListener('abort', endJob);
    port.close();
  }
}

function answerOf(port: MessagePort, request: unknown): Promise<Reply> {
  return new Promise((resolve, reject) => {
    port.addEventListener('message', ({ data }) => resolve(data as Reply));
    port.addEventListener('close', () => reject(new Error('The measurement was broken off.')));
    port.start();
    port.postMessage(request);
  });
}

/** The host takes every file for one with y upwards, and has turned the points of ours. */
function turnedBack([x, y, z]: Triple): Vector3 {
  return new Vector3(x, z, -y).divideScalar(1000);
}
