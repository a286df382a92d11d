// What pages can load: merging texts line by line.
export {
  applyHunks,
  changesBeside,
  diffHunks,
  hunksOverlap,
  isSameHunk,
  splitLines,
  type LineHunk,
} from './lines.ts';
export { mergeText, type TextSides } from './text.ts';
