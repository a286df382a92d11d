/*
 * Stops the kernel at one step, changes or closes something while it waits, lets it go on and
 * compares what the host told of evaluations and renders. A row gives the step, the change with
 * its name, the intents told as evaluated and the contents told as rendered. A change at `render`
 * comes too late to hide intent 1, which is told before the render is done, but it still decides
 * which picture is told.
 */
import { expect, test } from 'vitest';
import type { RuntimeDocumentView } from '../../client/documents/runtime-document-view.ts';
import type { RuntimeDocument } from '../../client/documents/runtime-document.ts';
import { startHost } from '../fixtures/start-host.ts';

// Handlers return before their work runs, so anything may have changed when a kernel is done with a step.

interface Open {
  readonly document: RuntimeDocument;
  readonly view: RuntimeDocumentView;
}

const updateDocument = ({ document }: Open) => void document.update({ parameters: { scale: 2 } });
const closeDocument = ({ document }: Open) => document.close();
const updateView = ({ view }: Open) => void view.update({ options: { colour: 'red' } });
const closeView = ({ view }: Open) => view.close();

/**
 * The file holds 3, so scale 2 makes the width 3 * 2 = 6; the option of the view changes the fill
 * alone.
 */
const first = '<svg width="3" fill="black"/>';
const scaled = '<svg width="6" fill="black"/>';
const red = '<svg width="3" fill="red"/>';

test.each([
  ['resolve', 'update', updateDocument, [2], [scaled]],
  ['evaluate', 'update', updateDocument, [2], [scaled]],
  ['render', 'update', updateDocument, [1, 2], [scaled]],
  ['resolve', 'close', closeDocument, [], []],
  ['evaluate', 'close', closeDocument, [], []],
  ['render', 'close', closeDocument, [1], []],
  ['evaluate', 'update of the view', updateView, [1], [red]],
  ['render', 'update of the view', updateView, [1], [red]],
  ['evaluate', 'close of the view', closeView, [1], []],
  ['render', 'close of the view', closeView, [1], []],
  ['render', 'nothing', () => undefined, [1], [first]],
] as const)(
  'of what a kernel works on at "%s", %s leaves only what is still wanted',
  async (step, event, change, intents, contents) => {
    const { client, kernel, told, delivered } = await startHost({ files: { 'a.box': '3' } });
    const source = { path: 'a.box' };
    const held = kernel.hold(step);
    const document = client.open({ source });
    const view = document.view();
    // Not awaited, as the kernel is held. The handler keeps a rejection from going unhandled,
    // which would fail the run.
    document.evaluation().catch(() => undefined);
    await held.reached;
    change({ document, view });
    await delivered();
    held.release();
    await client.describe({ source }); // the host is done with all before

    expect(told('evaluated').map((event) => (event as { intent: number }).intent)).toEqual(intents);
    const rendered = told('rendered') as { artifact: { content: string } }[];
    expect(rendered.map(({ artifact }) => artifact.content)).toEqual(contents);
    // Closing a view leaves its document open, so one box remains; after an update the older box
    // has to be gone.
    expect(kernel.boxes.size).toBe(event === 'close' ? 0 : 1);
  },
);
