/*
 * Answers an HTTP request with one file, typed by its ending unless the caller has set a type:
 * HTML is read whole to take in a tag, the rest is streamed.
 */
import { open } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { extname } from 'node:path';
import { pipeline } from 'node:stream/promises';

const contentTypes: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.wasm': 'application/wasm', // browsers compile it while it loads only under this type
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
};

/** Answers with a file; in a document `firstTag` comes before everything else. */
export async function serveFile(
  response: ServerResponse,
  file: string,
  firstTag = '',
): Promise<void> {
  const extension = extname(file).toLowerCase();
  const handle = await open(file);
  try {
    if (!response.hasHeader('content-type')) {
      response.setHeader('content-type', contentTypes[extension] ?? 'application/octet-stream');
    }
    if (extension === '.html') response.end(withFirstTag(await handle.readFile('utf8'), firstTag));
    else await pipeline(handle.createReadStream({ autoClose: false }), response);
  } finally {
    // The stream is told not to close the handle, so it is closed here on both paths, also after a
    // failure.
    await handle.close();
  }
}

function withFirstTag(html: string, tag: string): string {
  // Each part is optional, so even an empty text matches and `exec` never gives null. After
  // `<!doctype html><head>` the tag lands inside the head.
  const start = /^\s*(<!doctype[^>]*>)?\s*(<html[^>]*>)?\s*(<head[^>]*>)?/i.exec(html)![0];
  return start + tag + html.slice(start.length);
}
