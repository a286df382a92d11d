import { buffer } from 'node:stream/consumers';
import { pack, type Header } from 'tar-stream';

export { zipOf, type ZipFile } from './zip.ts';

export interface TarMember
  extends Pick<Header, 'name'>, Partial<Pick<Header, 'type' | 'mode' | 'linkname'>> {
  readonly text?: string;
}

/** A tar archive, also of members that no sound archive has. */
export async function tarOf(...members: readonly TarMember[]): Promise<Uint8Array> {
  const archive = pack();
  const mtime = new Date(0); // the same members make the same archive
  for (const { text = '', ...header } of members) archive.entry({ ...header, mtime }, text);
  archive.finalize();
  return buffer(archive);
}
