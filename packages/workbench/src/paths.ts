import { assertRootedPath, fileNameOf } from '@zorlen/core';

const extension = '.json';
const views = '.qiv/views';

/** Where a project keeps its records of the workbench. */
export const workbenchPaths = {
  /** One file for each saved view. */
  views,
  view: (id: string): string => {
    const path = assertRootedPath(`${views}/${id}${extension}`);
    if (path !== `${views}/${fileNameOf(path)}`) throw new Error(`“${id}” is no name of a view.`);
    return path;
  },
  /** The id of the view that a file of that folder holds, if it holds one. */
  viewIdOf: (fileName: string): string | undefined =>
    fileName.endsWith(extension) ? fileName.slice(0, -extension.length) : undefined,
  /** Which tabs there are, and how they are arranged. */
  layout: '.qiv/layout.json',
} as const;
