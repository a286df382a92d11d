/*
 * How the glyf table tells a point.
 */

export const _ON_CURVE = 0x01;
/** The step along an axis is one byte without a sign. */
export const _X_SHORT = 0x02;
export const _Y_SHORT = 0x04;
/** The next byte tells how many more points have these flags. */
export const _REPEAT = 0x08;
/** There is no step; with a short one: it is positive. */
export const _X_SAME = 0x10;
export const _Y_SAME = 0x20;
/** On the first point: the glyph's contours overlap. */
export const OVERLAP = 0x40;
