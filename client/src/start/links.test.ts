/*
 * Checks the links between the Markdown pages at the root and under docs against the files
 * themselves, so that a renamed page or heading is noticed. The guides that the window shows have
 * a narrower rule as well: their links must stay among those guides.
 */
import { existsSync, globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { guides } from '../../../src/main/interface/build-interface.ts';
import { isWebAddress } from '../chat/markdown.tsx';
import { anchorOf } from './guides.ts';

const root = join(import.meta.dirname, '../../..');
const pages = globSync(['*.md', 'docs/**/*.md'], { cwd: root });

test.each(pages)('each link of %s leads to a page, and to a heading that it has', (page) => {
  const address = pathToFileURL(join(root, page));
  const lost = linksOf(address).filter((target) => !isThere(new URL(target, address)));
  expect(lost).toEqual([]);
});

test('what the window shows of the guides leads to nothing that it lacks', () => {
  const shown = guides.map((path) => pathToFileURL(path));
  const lost = shown.flatMap((address) =>
    linksOf(address).filter((target) => {
      // The guides' addresses have no hash, so it is cut off before they are compared. A link such
      // as `#sign-in` becomes empty and resolves to its own page.
      const { href } = new URL(target.replace(/#.*/, ''), address);
      return !shown.some((guide) => guide.href === href);
    }),
  );
  expect(lost).toEqual([]);
});

function linksOf(page: URL): string[] {
  // Images match too, as they end in the same way. Web addresses are dropped, as nothing on the
  // disk answers for them.
  const links = readFileSync(page, 'utf8').matchAll(/\]\(([^()\s]+)\)/g);
  return Array.from(links, ([, target]) => target!).filter((target) => !isWebAddress(target));
}

function isThere(target: URL): boolean {
  if (!existsSync(target)) return false;
  if (!target.hash) return true;
  const headings = readFileSync(target, 'utf8').matchAll(/^#+ (.+)$/gm);
  // Uses the same `anchorOf` as the guide window, so both agree that `## Sign in` is reached by
  // `#sign-in`.
  return Array.from(headings, ([, heading]) => `#${anchorOf(heading!)}`).includes(target.hash);
}
