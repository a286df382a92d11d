// What pages can load: merging texts line by line.
export { diffHunks, hunksOverlap, isSameHunk, splitLines } from './lines.ts';
export { mergeText, type TextSides } from './text.ts';
