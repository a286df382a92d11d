/*
 * Regroups keyframes into one track per coordinate, maps the requested time into the duration by
 * the loop mode, and interpolates each track there. Tracks are built at the first sampling and
 * kept by animation object, so a later change to the same object would go unnoticed.
 */
import { setOwn } from '@zorlen/core';
import type { MechanismAnimation } from '@zorlen/types';

type AnimationTrack = { readonly time: number; readonly value: number }[];

const animationTracks = new WeakMap<MechanismAnimation, ReadonlyMap<string, AnimationTrack>>();

/**
 * Gives the driver coordinates at a time in seconds: straight between keyframes, and held before the first and
 * after the last. The animation belongs to an admitted mechanism, which never changes.
 */
export function sampleAnimation({
  animation,
  time,
}: {
  readonly animation: MechanismAnimation;
  readonly time: number;
}): Record<string, number> {
  const local = loopTime(animation, time);
  const coordinates: Record<string, number> = {};
  for (const [id, track] of prepareAnimationTracks(animation)) {
    setOwn(coordinates, id, sampleTrack(track, local));
  }
  return coordinates;
}

function loopTime({ loop, duration }: MechanismAnimation, time: number): number {
  if (loop === 'repeat') return positiveRemainder(time, duration);
  if (loop !== 'pingPong') return time;
  // One period runs there and back. With a duration of 2, time 2.5 is past the turn and becomes 4
  // − 2.5 = 1.5.
  const phase = positiveRemainder(time, 2 * duration);
  return phase > duration ? 2 * duration - phase : phase;
}

function positiveRemainder(time: number, period: number): number {
  // `%` keeps the sign of the time: −0.5 % 2 is −0.5, and adding the period gives 1.5.
  return ((time % period) + period) % period;
}

function prepareAnimationTracks(
  animation: MechanismAnimation,
): ReadonlyMap<string, AnimationTrack> {
  const known = animationTracks.get(animation);
  if (known) return known;
  const tracks = new Map<string, AnimationTrack>();
  for (const { time, coordinates } of animation.keyframes) {
    for (const [id, value] of Object.entries(coordinates)) {
      const track = tracks.get(id);
      if (track) track.push({ time, value });
      else tracks.set(id, [{ time, value }]);
    }
  }
  animationTracks.set(animation, tracks);
  return tracks;
}

function sampleTrack(track: AnimationTrack, time: number): number {
  let low = 0;
  let high = track.length;
  // Finds the first keyframe after the time, which needs sorted times. Of equal times the last
  // becomes `before`, and `after` is strictly later, so the division below never meets 0.
  while (low < high) {
    const middle = Math.floor((low + high) / 2);
    if (track[middle]!.time > time) high = middle;
    else low = middle + 1;
  }
  const before = track[low - 1];
  const after = track[low];
  // A track starts with one entry, so at least one neighbour exists.
  if (!before) return after!.value;
  if (!after) return before.value;
  const rise = (after.value - before.value) * (time - before.time);
  return before.value + rise / (after.time - before.time);
}
