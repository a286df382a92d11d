export { adaptInlineFileSystem, type InlineFileSystem } from './inline-file-system.ts';
export { MemoryFileSystem } from './memory-file-system.ts';
