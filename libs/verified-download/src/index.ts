export { ArchiveError, type ArchiveErrorCode, type ArchiveErrorReason } from './archive-error.ts';
export { readBoundedStream } from './bounded-stream.ts';
export { downloadVerified, type DownloadVerifiedInput } from './download-verified.ts';
export { fetchVerified, type FetchVerifiedInput, type RedirectPolicy } from './fetch-verified.ts';
export { integrityMatches, integrityToHex } from './integrity.ts';
export { resolveLinkTarget } from './link-target.ts';
export { readTarEntries, readTarGzipEntries, type TarEntry, type TarOptions } from './tar.ts';
export { readZipEntries, type ZipEntry, type ZipOptions } from './zip/entries.ts';
export { readWheel, type WheelContent } from './zip/wheel.ts';
