/*
 * Drives the whole app against a small local web server and follows one page from opening to
 * closing. The page writes what happens in it into its address, so the test reads the address
 * field to learn whether text and clicks have arrived. The steps build on each other: the text
 * typed first is still part of the address when the list is used later.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

/** A page that tells by its address what happens in it. */
const shop = `<!doctype html><body style="margin: 0">
  <select id="size" style="display: block; width: 200px; height: 50px"><option>M3<option>M4</select>
  <input id="count" autofocus>
  <script>
    size.onchange = count.oninput = () => { location.hash = size.value + '-' + count.value };
  </script>`;

test('a page of the web is drawn in a tab, and does what the person does there', async () => {
  const server = createServer((_request, response) => {
    response.setHeader('content-type', 'text/html');
    response.end(shop);
  });
  // Port 0 lets the system pick a free one, which is read back below.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const home = createHomeFolder();
  // Vitest runs these callbacks in reverse order, so the app quits before its home folder is
  // removed, and the server closes last.
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(folder);
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.click('#open-folder');
  await app.until(`document.querySelector('.dock #files')`);
  await app.inPage(`Array.from(document.querySelectorAll('.menu button'))
    .find(({ textContent }) => textContent === 'Web').click()`);

  const address = `document.querySelector('#browser [aria-label=Address]')`;
  await app.until(address);
  await app.inPage(`${address}.value = '${site}'; ${address}.form.requestSubmit()`);
  // A canvas is 300 pixels wide until something sets its width, so more than that means a picture
  // has been drawn.
  await app.until(`document.querySelector('#browser canvas')?.width > 300`);
  await app.until(`!document.querySelector('#browser progress')`);

  // The hidden text field of the panel passes the text on, and autofocus has put the page's own
  // focus into its input.
  await app.inPage(`document.querySelector('#browser textarea').focus()`);
  await app.inPage(`document.execCommand('insertText', false, '20 Stück')`);
  // The address holds the space and the ü percent-encoded, hence decodeURI.
  await app.until(`decodeURI(${address}.value) === '${site}#M3-20 Stück'`);

  // The page's list fills 200 by 50 pixels from the top left corner, so the point 50, 20 lies on
  // it.
  await app.inPage(`{
    const page = document.querySelector('#browser .page');
    const { left, top } = page.getBoundingClientRect();
    const press = { clientX: left + 50, clientY: top + 20, detail: 1, buttons: 1, bubbles: true };
    page.dispatchEvent(new MouseEvent('mousedown', press));
    page.dispatchEvent(new MouseEvent('mouseup', { ...press, buttons: 0 }));
  }`);
  // The panel's own list appears only once the page has told of it. Its values are indexes, so '1'
  // chooses M4. The last expression is the result that is waited for.
  await app.until(`{
    const list = document.querySelector('#browser select');
    if (list) list.value = '1';
    list?.dispatchEvent(new Event('change', { bubbles: true }));
    list !== null;
  }`);
  await app.until(`decodeURI(${address}.value) === '${site}#M4-20 Stück'`);

  // Only keyCode 87 points to W here, as the key itself is a Cyrillic letter.
  await app.inPage(`document.querySelector('#browser textarea').dispatchEvent(
    new KeyboardEvent('keydown', { key: 'ц', keyCode: 87, ctrlKey: true, bubbles: true }))`); // a Russian Ctrl+W
  // With its only tab closed, the panel has no page to draw.
  await app.until(`!document.querySelector('#browser canvas')`);
});
