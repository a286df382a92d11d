/*
 * Checks what code that calls fetch by itself meets while withOfflineFetch runs it, and where
 * KiCad footprints come from. The tests put a played network into globalThis.fetch first, because
 * the guard takes over whatever function it finds there and passes permitted requests on to it. A
 * refusal shows twice, as a rejection inside the task and as an issue in the result, and the
 * global must be back as it was once no call runs.
 */
import { isGlb } from '@zorlen/gltf';
import { expect, onTestFinished, test } from 'vitest';
import { resolveKicadFootprint } from './footprints.ts';
import { guardedFetch, withOfflineFetch } from './offline-fetch.ts';

/**
 * One of the two origins that isOnlinePartUrl accepts, so a request to it is refused offline but
 * passes with `online`.
 */
const online = 'https://kicad-mod-cache.tscircuit.com';

/** Puts a network in the place of the process's own: it answers each address with the value that belongs to it. */
function playNetwork(answers: Readonly<Record<string, unknown>>): void {
  const { fetch } = globalThis;
  // The global outlives a test, so without this the next one would find these answers.
  onTestFinished(() => void (globalThis.fetch = fetch));
  globalThis.fetch = async (input) => {
    const answer = answers[String(input)];
    return answer === undefined ? new Response('', { status: 404 }) : Response.json(answer);
  };
}

const ask = async (url: string) => (await fetch(url)).json() as Promise<unknown>;

test('a circuit gets the models that the application brings, and no network', async () => {
  playNetwork({ 'https://example.com/a': 1, [`${online}/a`]: 2 });
  const before = globalThis.fetch;
  const resistor = 'qiv-models:kicad/Resistor_SMD/R_0402_1005Metric';
  // The first lacks ".glb", so ofModelUrl doesn't match it; the last is on a parts server, refused
  // because this call isn't online.
  const refused = [
    resistor,
    'qiv-models:kicad/Resistor_SMD/Other.glb',
    'qiv-models:generic/package-1_0_1_0_0.glb',
    'qiv-models:generic/package-1_1_Infinity_0_0.glb',
    'qiv-models:generic/wooden-1_1_1_0_0.glb',
    'https://example.com/a',
    `${online}/a`,
  ];
  const { value, issues } = await withOfflineFetch(async () => {
    // Each address is asked for twice, yet the Set behind the issues keeps one of each, in the
    // order of the first requests.
    for (const url of [...refused, ...refused]) {
      await expect(fetch(new URL(url))).rejects.toThrow(
        `Qiv renders tscircuit boards offline; network access to ${url} is not available`,
      );
    }
    const urls = [`${resistor}.glb`, 'qiv-models:generic/package-1_1_1_0_0.glb'];
    return Promise.all(urls.map((url) => fetch(new Request(url))));
  });
  expect(issues.map(({ details }) => details!['url'])).toEqual(refused);
  for (const response of value) {
    expect(response.headers.get('content-type')).toBe('model/gltf-binary');
    expect(isGlb(await response.bytes())).toBe(true);
  }
  expect(globalThis.fetch).toBe(before);
});

test('calls that overlap are told apart, and requests of others pass', async () => {
  playNetwork({ 'https://example.com/a': 1, [`${online}/a`]: 2 });
  // Holds both tasks open until both calls have started, so that one guard serves an offline and
  // an online call at once.
  const both = Promise.withResolvers<void>();
  const offlineCall = withOfflineFetch(async () => {
    await both.promise;
    return ask(`${online}/a`).catch(() => 'refused');
  });
  const onlineCall = withOfflineFetch(
    async () => {
      await both.promise;
      return [await ask(`${online}/a`), await ask('https://example.com/a').catch(() => 'refused')];
    },
    { online: true },
  );
  // Runs while the guard is installed but outside of both calls, so it finds no store and goes on
  // to the played network.
  expect(await ask('https://example.com/a')).toBe(1);
  both.resolve();
  expect(await offlineCall).toMatchObject({ value: 'refused', issues: [{}] });
  expect(await onlineCall).toMatchObject({ value: [2, 'refused'], issues: [{}] });
  // A library may have kept the function that it found.
  expect(await (await guardedFetch('https://example.com/a')).json()).toBe(1);
});

test('a process without a fetch has none again, also after a failure', async () => {
  playNetwork({});
  // Deleted after playNetwork, whose cleanup has already noted the real function and puts it back.
  Reflect.deleteProperty(globalThis, 'fetch');
  const failing = withOfflineFetch(async () => {
    await fetch('https://example.com').catch(() => undefined);
    throw new Error('Mine');
  });
  await expect(failing).rejects.toThrow('Mine');
  expect('fetch' in globalThis).toBe(false);
});

test('footprints come from the pack, and others only from the network', async () => {
  const [pack, same] = await Promise.all(
    ['Resistor_SMD:R_0402_1005Metric', 'Resistor_SMD/R_0402_1005Metric'].map((name) =>
      resolveKicadFootprint(name, false),
    ),
  );
  expect(pack).toEqual(same);
  // The model's address names the online cache even offline; nameOfStepUrl leads it back to the
  // entry in the pack.
  expect(pack!.cadModel.stepUrl).toBe(`${online}/Resistor_SMD/R_0402_1005Metric.step`);
  const pads = pack!.footprintCircuitJson.filter(({ type }) => type === 'pcb_smtpad');
  expect(pads).toMatchObject([
    { port_hints: ['1'], x: -0.51, y: 0, width: 0.54, height: 0.64, corner_radius: 0.135 },
    { port_hints: ['2'], x: 0.51 },
  ]);
  await expect(resolveKicadFootprint('A/B', false)).rejects.toThrow(
    `KiCad footprint "A/B" is not in Qiv's local KiCad pack; set the tscircuit kernel's parts option to 'online' to fetch it.`,
  );

  const pad = { type: 'pcb_smtpad' };
  const reference = { type: 'pcb_silkscreen_text', text: 'REF**' };
  const notes = [{ type: 'pcb_silkscreen_text', text: 'B' }, { type: 'pcb_fabrication_note_path' }];
  playNetwork({
    [`${online}/A/B.circuit.json`]: [pad, reference, ...notes],
    [`${online}/A/C.circuit.json`]: pad,
  });
  const resolve = (name: string) => resolveKicadFootprint(name, true);
  const { value } = await withOfflineFetch(() => Promise.all(['A:B', 'A:C'].map(resolve)), {
    online: true,
  });
  expect(value.map(({ footprintCircuitJson }) => footprintCircuitJson)).toEqual([
    [pad, reference],
    [pad],
  ]);
  await expect(resolve('A:D')).rejects.toThrow(
    `Failed to load KiCad footprint "A/D" from ${online}/A/D.circuit.json (HTTP 404).`,
  );
});
