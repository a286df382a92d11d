/*
 * Checks how the animations of a document are built, before anything is known about the ids in
 * their keyframes. Each animation is checked in turn against the ids used so far, then its
 * keyframes against its duration. Problems are collected rather than thrown, and a check ends
 * early where the rest can't be judged without the broken part.
 */
import { isPlainRecord } from '@zorlen/core';
import type { MechanismIssue } from '@zorlen/types';
import { checkId, issue, show, unknownKeys, type IssuePath } from '../issues.ts';
import { checkCoordinates } from './check-coordinates.ts';
import { isPositive } from './numbers.ts';

/**
 * Holding undefined lets one lookup accept a loop that is left out; null isn't in the list and is
 * refused.
 */
const loops: readonly unknown[] = [undefined, 'none', 'repeat', 'pingPong'];

export function checkAnimationShapes(animations: unknown): MechanismIssue[] {
  if (animations === undefined) return [];
  if (!Array.isArray(animations)) {
    const recovery = 'List the animations, or leave the member out.';
    return [issue('INVALID_SHAPE', ['animations'], 'Animations must be an array.', recovery)];
  }
  const ids = new Set<string>();
  // Array.from visits the holes of a sparse array as undefined, where map would skip them, so a
  // hole is reported as a bad animation.
  return Array.from(animations, (animation: unknown, index) =>
    checkAnimation(animation, ['animations', index], ids),
  ).flat();
}

function checkAnimation(animation: unknown, path: IssuePath, ids: Set<string>): MechanismIssue[] {
  if (!isPlainRecord(animation) || typeof animation['id'] !== 'string') {
    const message = 'An animation must be an object with a string id.';
    return [issue('INVALID_SHAPE', path, message, 'Give it an id to be played by.')];
  }
  const { id, name, duration, loop, keyframes } = animation;
  const issues = [
    ...unknownKeys(animation, ['id', 'name', 'duration', 'loop', 'keyframes'], path),
    ...checkId(id, [...path, 'id']),
  ];
  if (ids.has(id)) {
    const message = `Animation id "${id}" is already used.`;
    issues.push(issue('DUPLICATE_ID', [...path, 'id'], message, 'Give each its own id.'));
  }
  // The id is recorded even if it was refused or is a repeat, so a third animation with it is
  // reported too.
  ids.add(id);
  if (name !== undefined && typeof name !== 'string') {
    const message = 'An animation name must be a string.';
    issues.push(issue('INVALID_SHAPE', [...path, 'name'], message, 'Give a text or leave it out.'));
  }
  if (!loops.includes(loop)) {
    const message = `Loop ${show(loop)} is not none, repeat or pingPong.`;
    const recovery = 'Use one of the three, or leave it out to play once.';
    issues.push(issue('INVALID_ANIMATION', [...path, 'loop'], message, recovery));
  }
  if (!isPositive(duration)) {
    const message = `Duration must be positive seconds; got ${show(duration)}.`;
    const recovery = 'Say how many seconds the animation takes.';
    // Keyframe times are measured against the duration, so without a valid one the keyframes are
    // left unchecked.
    return [...issues, issue('INVALID_ANIMATION', [...path, 'duration'], message, recovery)];
  }
  return [...issues, ...checkKeyframes(keyframes, duration, [...path, 'keyframes'])];
}

function checkKeyframes(keyframes: unknown, duration: number, path: IssuePath): MechanismIssue[] {
  if (!Array.isArray(keyframes) || keyframes.length === 0) {
    const message = 'An animation needs a non-empty keyframes array.';
    const recovery = 'Give at least one { time, coordinates }.';
    return [issue('INVALID_ANIMATION', path, message, recovery)];
  }
  // Starting at 0 makes the sorting test refuse negative times as well.
  let earliest = 0;
  return Array.from(keyframes, (keyframe: unknown, index) => {
    const keyframePath = [...path, index];
    if (!isPlainRecord(keyframe) || !isPlainRecord(keyframe['coordinates'])) {
      const message = 'A keyframe must be an object { time, coordinates }.';
      const recovery = 'Map ids of degrees of freedom to numbers in its coordinates.';
      return [issue('INVALID_SHAPE', keyframePath, message, recovery)];
    }
    const { time, coordinates } = keyframe;
    const issues = unknownKeys(keyframe, ['time', 'coordinates'], keyframePath);
    // Equal times pass. A refused time doesn't move the mark: with duration 2 and times 0, 5, 1
    // only the 5 is reported, while with 0, 1.5, 1, 1.2 both 1 and 1.2 are, as each is still
    // compared with 1.5. NaN fails every comparison and ends up in the other branch.
    if (typeof time === 'number' && time >= earliest && time <= duration) {
      earliest = time;
    } else {
      const message = `Keyframe time ${show(time)} must be sorted and within [0, ${duration}].`;
      const recovery = 'Order the keyframes by time, and lengthen the duration if they need it.';
      issues.push(issue('INVALID_ANIMATION', [...keyframePath, 'time'], message, recovery));
    }
    // This covers the values alone; whether the ids exist and may be animated is checked with the
    // couplings.
    return [...issues, ...checkCoordinates(coordinates, [...keyframePath, 'coordinates'])];
  }).flat();
}
