/*
 * Runs 300 random actions on a growing number of documents that share one model, then checks what
 * each of them shows. The test keeps its own account: `update` notes the scale that is looked at,
 * and the lasting one unless the edit is transient, as it sends the request. Exports carry their
 * own check and are gathered, to be awaited before the documents are read and closed. Boxes are
 * counted last, since an open document may still hold some.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import type { RuntimeDocument } from '../../client/documents/runtime-document.ts';
import type { RuntimeDocumentView } from '../../client/documents/runtime-document-view.ts';
import { BoxKernel } from '../fixtures/box-kernel.ts';
import { startHost } from '../fixtures/start-host.ts';

// Edits, exports and closings in any order and at any moment. Whatever was asked for last is shown, exports
// have the values of their moment, and the kernel gets its memory back.

interface Opened {
  readonly document: RuntimeDocument;
  readonly view: RuntimeDocumentView;
  /** The latest lasting scale, and the one that was looked at since. */
  scale: number;
  looked: number;
}

test.each(trialSeeds(3, 14, 159, 2653))(
  'edits in any order end as they should (%i)',
  async (seed) => {
    const random = createRandom(seed);
    // Of the seeds written here only 14 is even, so the odd ones run without snapshots.
    const kernel = new BoxKernel({ snapshots: seed % 2 === 0 });
    const { client } = await startHost({ files: { 'a.box': '1' }, kernel });
    const source = { path: 'a.box' };
    const opened: Opened[] = [];
    const exported: Promise<void>[] = [];

    const open = () => {
      const document = client.open({ source });
      opened.push({ document, view: document.view(), scale: 1, looked: 1 });
    };
    const update = (one: Opened, transient: boolean) => {
      one.looked = 1 + random(9);
      if (!transient) one.scale = one.looked;
      void one.document.update({ parameters: { scale: one.looked }, transient });
    };
    // The scale is taken from the record at the call, so an edit made while the export runs
    // doesn't change what is expected. A transient look doesn't count for it.
    const exportText = async ({ document, scale }: Opened) => {
      const result = await document.export('txt');
      const bytes = new TextEncoder().encode(`width ${scale}`);
      expect(result).toMatchObject({ success: true, files: [{ bytes }] });
    };
    const actions: ((one: Opened) => unknown)[] = [
      open,
      (one) => update(one, true),
      (one) => update(one, true),
      (one) => update(one, false),
      ({ view }) => void view.update({ options: { lid: random(2) === 0 } }),
      (one) => exported.push(exportText(one)),
      () => nextTurn(),
    ];
    // The loop picks from `opened`, which must not be empty.
    open();
    for (let step = 0; step < 300; step += 1) {
      // Only `nextTurn` gives the event loop a turn. The other actions start their work and
      // return, so requests pile up.
      await actions[random(actions.length)]!(opened[random(opened.length)]!);
    }
    await Promise.all(exported);

    for (const { document, view, scale, looked } of opened) {
      // An evaluation that was overtaken says nothing of the end state, so it is asked for again
      // until one stands.
      while ((await document.evaluation()).superseded);
      const widths = [scale, looked].map((width) => `<svg width="${width}" fill="black"/>`);
      const shown = await view.read();
      // An export may have brought the lasting values back.
      expect(widths).toContain(
        !shown.superseded && shown.rendering.success && shown.rendering.artifact.content,
      );
      document.close();
    }
    await client.describe({ source });
    expect(kernel.boxes.size).toBe(0);
  },
);
