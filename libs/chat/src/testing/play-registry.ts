/*
 * Serves packages over HTTP on the loopback address, in the form in which npm clients ask for
 * them. Publishing packs an archive, enters it in the document of its package and stores both as
 * ready bytes under their paths. The server does nothing but record a request and look its path up
 * in that map, so later publishing shows at the next request. Whoever starts a registry has to
 * close it.
 */
import { createHash } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';
import { tarOf, type TarMember } from '@zorlen/verified-download/testing';

export interface PlayedPackage {
  readonly name: string;
  readonly version: string;
  /** What else its manifest holds, such as its dependencies. */
  readonly manifest?: object;
  /** Its other files by path. */
  readonly files?: Readonly<Record<string, string>>;
  /** What the archive holds in place of its files. */
  readonly members?: readonly TarMember[];
  /**
   * Stands in the document in place of the archive's real digest, so a test can announce one that
   * does not match.
   */
  readonly integrity?: string;
}

export interface PlayedRegistry {
  readonly url: string;
  /** The paths that were asked for. */
  readonly requests: readonly string[];
  /** Publishes more versions. The last one of a package is its latest. */
  publish(...packages: readonly PlayedPackage[]): Promise<void>;
  close(): Promise<void>;
}

/** A package registry on this computer. */
export async function playRegistry(...packages: readonly PlayedPackage[]): Promise<PlayedRegistry> {
  const requests: string[] = [];
  const answers = new Map<string, Buffer>();
  const documents = new Map<string, { versions: Record<string, object>; 'dist-tags': object }>();
  // The path has to match exactly, query included. Anything else gets a 404 without a body.
  const server = createServer(({ url = '' }, response) => {
    requests.push(url);
    const answer = answers.get(url);
    response.writeHead(answer ? 200 : 404).end(answer);
  });
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

  const publish = async (published: PlayedPackage) => {
    const { name, version, manifest, files = {}, members, integrity } = published;
    // `manifest` may replace the name and version inside the package, while the paths below keep
    // using the published ones.
    const about = { name, version, ...manifest };
    const texts = { 'package.json': JSON.stringify(about), ...files };
    const contents = Object.entries(texts).map(([path, text]) => ({
      name: `package/${path}`,
      text,
    }));
    const archive = gzipSync(await tarOf(...(members ?? contents)));
    const path = `/${name}/-/${version}.tgz`;
    answers.set(path, archive);
    const digest = `sha512-${createHash('sha512').update(archive).digest('base64')}`;
    const dist = { tarball: new URL(path, url).href, integrity: integrity ?? digest };
    // The document is kept between calls, so a further version joins the earlier ones, and
    // `latest` moves to it.
    const document = documents.getOrInsertComputed(name, () => ({ versions: {}, 'dist-tags': {} }));
    document.versions[version] = { ...about, dist };
    document['dist-tags'] = { latest: version };
    answers.set(`/${name.replace('/', '%2f')}`, Buffer.from(JSON.stringify(document)));
  };
  const registry: PlayedRegistry = {
    url,
    requests,
    async publish(...more) {
      // One after the other, because the last to finish becomes `latest`.
      for (const one of more) await publish(one);
    },
    async close() {
      // `close` first stops new connections but calls back only when the open ones have ended, so
      // those are cut before waiting.
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
  await registry.publish(...packages);
  return registry;
}
