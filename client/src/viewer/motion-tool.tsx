/*
 * Shows a slider for each drive that can move and a button for each animation. Both write to
 * `options.coordinates`: a slider changes one entry, a playing animation replaces them all. What
 * the sliders show is read back through `reachedCoordinates`, so it can differ from what was
 * chosen. `started` says which animation runs and since when, and clearing it ends the frames.
 */
import { sampleAnimation } from '@zorlen/kinematics';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Sphere } from 'three';
import type { ToolProps } from './cut-tool.tsx';
import { showAngle, showLength } from './lengths.ts';
import { motionOf, reachedCoordinates, type Drive } from './motion.ts';

/** Moves the joints of a mechanism, and plays its animations. */
export function MotionTool({ state, solids }: ToolProps) {
  const { options } = state;
  const { value: coordinates } = options.coordinates;
  // A slider's change puts a new object in place, so keeping the old reference is enough to go
  // back to it.
  const before = useRef(coordinates);
  const [started, play] = useState<{ readonly id: string; readonly at: number }>();
  const unit = options.settings.value['grid.unit'];
  const { drives = [], animations = [] } =
    motionOf(solids.mechanism, 2 * solids.bounds.getBoundingSphere(new Sphere()).radius) ?? {};
  // Looked up by id at each render, so playing ends when a new mechanism no longer has that
  // animation.
  const playing = animations.find(({ id }) => id === started?.id);
  // An effect would end after one more frame, which moves the joints again that were just put back.
  useLayoutEffect(() => {
    if (!playing || !started) return undefined;
    let frame = requestAnimationFrame(function show(now) {
      // A frame's timestamp can be a little earlier than the click that started it, which would
      // give a negative time.
      const time = Math.max(0, now - started.at) / 1000;
      options.coordinates.value = sampleAnimation({ animation: playing, time });
      // Asked after the sample is written, so the joints stay at the animation's end. One that
      // loops goes on until it is stopped.
      const isOver = (playing.loop ?? 'none') === 'none' && time >= playing.duration;
      if (isOver) play(undefined);
      else frame = requestAnimationFrame(show);
    });
    // `frame` is replaced with each request, so this cancels the one still waiting.
    return () => cancelAnimationFrame(frame);
  }, [playing, started, options]);

  const reached = reachedCoordinates(solids.mechanism, coordinates);
  const show = ({ measure, scale }: Drive, value: number) =>
    measure === 'angle' ? showAngle(value * scale) : showLength(unit, value * scale);
  return (
    <>
      {drives.map((drive) => {
        const { id, title, lower, upper, standstill } = drive;
        if (standstill) return <p key={id}>{standstill}</p>;
        const value = reached[id] ?? 0;
        return (
          <label key={id} class="drive">
            <span>{title}</span>
            <span>{show(drive, value)}</span>
            <input
              type="range"
              aria-label={title}
              aria-valuetext={show(drive, value)}
              min={lower}
              max={upper}
              step="any" // of steps that a range is divided into, rounding can lose the last one
              value={value}
              onPointerDown={() => (before.current = coordinates)}
              // A finger that scrolls the joints from here has moved one before the browser knows what it does.
              onPointerCancel={() => (options.coordinates.value = before.current)}
              onInput={({ currentTarget }) => {
                // Without this, the next frame would overwrite what the slider has just set.
                play(undefined);
                // Spreads what was chosen, not what was reached: another joint held back by its
                // limit keeps its wish.
                options.coordinates.value = { ...coordinates, [id]: currentTarget.valueAsNumber };
              }}
            />
          </label>
        );
      })}
      <div class="buttons">
        {animations.map((animation) => (
          <button
            key={animation.id}
            type="button"
            aria-pressed={animation === playing}
            onClick={() => {
              const isStopped = animation === playing;
              // `performance.now()` runs on the same clock as the timestamps of the frames, so the
              // two can be subtracted.
              play(isStopped ? undefined : { id: animation.id, at: performance.now() });
            }}
          >
            {animation === playing ? 'Stop' : 'Play'} {animation.name ?? animation.id}
          </button>
        ))}
        <button
          type="button"
          onClick={() => {
            play(undefined);
            options.coordinates.value = {};
          }}
        >
          Put back
        </button>
      </div>
    </>
  );
}
