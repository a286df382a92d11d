/*
 * Projects the three axes of the world onto a plate and draws each with its letter. The eye's own
 * axes do the projection: a component of `right` and `up` tells where that world axis runs on the
 * picture, and the one of `direction` how far it comes towards the eye.
 */
import type { Vector } from '@zorlen/kinematics/vectors';
import { chip, textMarkup } from './chip.ts';
import { axisColors } from './drawing-axes.ts';
import type { AnnotationSlots } from './slots.ts';

/** Shows in the bottom right corner how the axes of the world lie before the eye. */
export function sceneAxesMarkup(
  {
    right,
    up,
    direction,
  }: { readonly right: Vector; readonly up: Vector; readonly direction: Vector },
  slots: AnnotationSlots,
): string {
  const { width, height, inset, fontSize, axesSide: side } = slots;
  if (side === 0) return '';
  const [left, top] = [width - inset - side, height - inset - side];
  const [x, y] = [left + side / 2, top + side / 2];
  const length = 0.3 * side;
  const stroke = Math.max(2, 0.13 * fontSize);
  const axes = (['x', 'y', 'z'] as const).map((name, axis) => {
    const [across, upwards] = [right[axis]!, -up[axis]!];
    const [endX, endY] = [x + across * length, y + upwards * length];
    const reach = Math.hypot(across, upwards);
    // Within about 8.6° of the line of sight an axis is too short to show where it leads, and
    // dividing by a `reach` of 0 would give no direction, so a dot stands for it.
    const isSeenEndOn = reach < 0.15;
    // The letter stands beyond the end of its axis, where no other one runs
    const away = isSeenEndOn ? [-0.7, 0.7] : [across / reach, upwards / reach];
    const line = isSeenEndOn
      ? `<circle cx="${x}" cy="${y}" r="${1.5 * stroke}" fill="${axisColors[name]}"/>`
      : `<path d="M${x} ${y}L${endX} ${endY}" stroke="${axisColors[name]}" stroke-width="${stroke}" stroke-linecap="round"/>`;
    const label = textMarkup(name.toUpperCase(), {
      x: endX + away[0]! * 0.7 * fontSize,
      y: endY + (away[1]! * 0.7 + 0.35) * fontSize,
      fontSize,
      color: axisColors[name],
    });
    return { markup: line + label, towardsEye: direction[axis]! };
  });
  // Axes that point away are drawn first, so that nearer ones cover them.
  axes.sort((first, second) => first.towardsEye - second.towardsEye);
  return chip(left, top, side, side, fontSize) + axes.map(({ markup }) => markup).join('');
}
