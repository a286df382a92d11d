import { startKernel } from '@zorlen/module-vm/testing';
import { writeFileSync } from 'node:fs';
import { test } from 'vitest';
import { tscircuit } from './index.ts';
import { initialize, render } from './kernel.ts';
import type { TscircuitHandle } from './snapshot.ts';

const text = `
export const defaultParams = { resistance: '330' };
export default function Blinker({ resistance }: typeof defaultParams) {
  return (
    <board width="30mm" height="20mm">
      <schematicsheet name="Power" /><schematicsheet name="Light" />
      <resistor name="R1" resistance={resistance} footprint="0402" pcbX={-5} schSheetName="Light" />
      <led name="D1" color="red" footprint="0603" pcbX={5} schX={3} schSheetName="Light" />
      <pinheader name="J1" pinCount={2} footprint="pinrow2" pcbX={-11} schX={-4} schSheetName="Power" />
      <chip name="U1" footprint="soic8" pcbX={8} pcbY={5} layer="bottom" schSheetName="Power" schY={3}/>
      <trace from=".J1 > .pin1" to=".R1 > .pin1" />
      <trace from=".R1 > .pin2" to=".D1 > .anode" />
      <trace from=".D1 > .cathode" to=".J1 > .pin2" />
    </board>
  );
}`;
test('x', async () => {
  const k = await startKernel<TscircuitHandle>(tscircuit(), { 'a.circuit.tsx': text });
  console.log(JSON.stringify(await k.describe('a.circuit.tsx')).slice(0, 300));
  const h = await k.evaluate('a.circuit.tsx', { resistance: '330' });
  console.log(h.sheets);
  const context = await initialize({}, k.runtime);
  for (const [view, options] of [
    ['schematic', { theme: 'light' }],
    ['pcb', { palette: 'fabrication', pinNumbers: false }],
    ['board', { finish: 'enig' }],
  ] as const) {
    const t = performance.now();
    const r = await render(
      {
        handle: h,
        view,
        options,
        content: {},
        ...(view === 'schematic' && { instance: 'sheet:Light' }),
      },
      k.runtime,
      context,
    );
    console.log(view, r.content.length, r.issues, performance.now() - t);
    writeFileSync(`/tmp/out-${view}.${view === 'board' ? 'glb' : 'svg'}`, r.content);
  }
  for (const id of ['bom', 'netlist'])
    console.log(new TextDecoder().decode((await k.export(id, h)).files[0]!.bytes));
});
