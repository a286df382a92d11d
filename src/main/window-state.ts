import { readFile } from 'node:fs/promises';
import { isPlainRecord } from '@zorlen/core';
import type { Rectangle, WindowState } from '@zorlen/desktop-shell';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';

// In pixels: a larger window only moves code and model apart.
const MOST_WIDTH = 1920;
const MOST_HEIGHT = 1200;
const MARGIN = 40; // for the title bar and the borders, which aren't counted in a window's bounds

/** How the main window was left, fitted to the displays of today; nothing opens it at its default place. */
export async function readWindowState(
  storePath: string,
  workAreas: readonly Rectangle[],
): Promise<WindowState | undefined> {
  const stored = await readJson(storePath);
  if (!isPlainRecord(stored) || !isRectangle(stored['bounds'])) return undefined;
  const bounds = fitToDisplays(stored['bounds'], workAreas);
  return (
    bounds && {
      bounds,
      maximized: stored['maximized'] === true,
      fullScreen: stored['fullScreen'] === true,
    }
  );
}

export async function writeWindowState(storePath: string, state: WindowState): Promise<void> {
  await writeFileAtomic(storePath, JSON.stringify(state));
}

/**
 * Moves and shrinks a window into the display that shows the middle of its top edge, where a person grabs
 * it. Without such a display nobody could reach the window.
 */
export function fitToDisplays(
  bounds: Rectangle,
  workAreas: readonly Rectangle[],
): Rectangle | undefined {
  const grabX = bounds.x + bounds.width / 2;
  const area = workAreas.find(
    ({ x, y, width, height }) =>
      grabX >= x && grabX < x + width && bounds.y >= y && bounds.y < y + height,
  );
  if (!area) return undefined;
  const width = Math.min(bounds.width, area.width);
  const height = Math.min(bounds.height, area.height);
  return {
    x: Math.min(Math.max(bounds.x, area.x), area.x + area.width - width),
    y: Math.min(Math.max(bounds.y, area.y), area.y + area.height - height),
    width,
    height,
  };
}

/**
 * The default place: code, model and parameters have room side by side there. The browser itself would take half of a wide
 * display.
 */
export function defaultWindowState([area]: readonly Rectangle[]): WindowState | undefined {
  if (!area) return undefined;
  const width = Math.min(area.width, MOST_WIDTH);
  const height = Math.min(area.height, MOST_HEIGHT);
  const x = area.x + Math.round((area.width - width) / 2);
  const y = area.y + Math.round((area.height - height) / 2);
  const state = { bounds: { x, y, width, height }, maximized: false, fullScreen: false };
  return leaveRoomForTitle(state, [area]);
}

/**
 * A window as high as its display has its title bar or its lowest lines outside of it. If it is as wide, too, all of the
 * display is wanted: then it is maximized, and smaller afterwards.
 */
export function leaveRoomForTitle(
  state: WindowState,
  workAreas: readonly Rectangle[],
): WindowState {
  const { bounds, maximized } = state;
  const area = workAreas.find(
    ({ x, y, width, height }) =>
      bounds.y === y && bounds.height === height && bounds.x >= x && bounds.x < x + width,
  );
  if (!area) return state;
  const isAsWide = bounds.width === area.width;
  const marginX = isAsWide ? MARGIN : 0;
  return {
    ...state,
    bounds: {
      x: bounds.x + marginX,
      y: bounds.y + MARGIN,
      width: bounds.width - 2 * marginX,
      height: bounds.height - 2 * MARGIN,
    },
    maximized: maximized || isAsWide,
  };
}

async function readJson(path: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(path, 'utf8'));
  } catch {
    return undefined; // never saved, reset or broken
  }
}

function isRectangle(value: unknown): value is Rectangle {
  if (!isPlainRecord(value)) return false;
  const { x, y, width, height } = value;
  return [x, y, width, height].every(Number.isFinite) && Number(width) > 0 && Number(height) > 0;
}
